// Settings that live on an FTP server: a unit that boots over the network fetches them into the RAM
// disk before its services read them, and takes changes back.
//
// "/nvd0/etc/servers.ini" names the server (docs/formats/servers.md). There each unit has a folder
// of its own, named after its serial number, with the folders "etc", "frm_data" and "qnc". Nothing
// is taken to the server before everything was fetched from it: what this unit made up in place of
// a lost file must not replace the good one. For threads. Results: 0 or -1.
#pragma once

#include <string>

// The file that names the server. Without it a unit boots from its own drives.
std::string netboot_servers_path();

// Adds the console's commands.
void netboot_init();
// Reads who the server is.
int netboot_parse();
// Returns once the server's name is known. After a power cut switches and name servers may come
// back much later than the unit, and with settings of its own it would be another one.
void netboot_wait_for_name();
// Fetches the settings; 0 when all that the server has is there. It may take minutes, ten at most
// after the login.
int netboot_load_config();

// Where a file lies by which others know the unit, such as its certificate, for updates as a whole:
// on the application drive. Where that is memory, and the server has no such file, the flash drive
// keeps it, for a key isn't sent away.
std::string netboot_identity_path(const char *name);

// Takes a folder of the unit, such as "/appdrive/frm_data", to the server.
int netboot_save_folder(const char *folder);
// A file that people have changed here, such as "etc/firewall.dat", goes there, too: once, so that
// it may be changed there afterwards. What the unit makes up at its start stays here. Nothing on a
// unit with its own drives.
void netboot_take_along(const char *file, const std::string &text);
int netboot_save_taken_along();
