// Web pages that list realms and users, and change accounts (web/users). Whom they serve is the
// access realms' business.
#pragma once

// Adds "useradmin.cgi", "pwdchange.cgi", "realmdetails.cgi" and "userdetails.cgi".
void useradmin_init();
