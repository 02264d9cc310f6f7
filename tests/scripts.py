#!/usr/bin/env python3
"""Scripts that installers write in a hurry: they change settings, answer clients and name their
mistakes. Those that loop, or take all that they can, disturb nobody."""
import os
import re
import socket
import sys
import threading
import time

from support.recorded import partitions
from support.telnet import start_console
from support.unit import SMALL_MACHINE, Unit

# The address sanitizer keeps what was freed, and the unit's memory is measured below.
os.environ["ASAN_OPTIONS"] = os.environ.get("ASAN_OPTIONS", "") + ":quarantine_size_mb=16"

CAMERAS = 2
MACHINE = SMALL_MACHINE.replace("64M", "256M") + "[cameras]\n" + "".join(
    f"camera{number} = scene\n" for number in range(1, CAMERAS + 1))

unit = Unit(sys.argv[1], MACHINE)


def store(name, text):
    path = unit.path("nvd0/" + name)
    os.makedirs(os.path.dirname(path), exist_ok=True)
    with open(path, "w") as file:
        file.write(text)


def install(name, text):
    """On the card, which only the unit itself writes."""
    store("new", text)
    console.run(f"copy /nvd0/new /mdd0/{name}")


with open(sys.argv[1], "rb") as program:
    KEEPS_NOTES = b"libtsan" in program.read()  # of every access, for as long as the unit runs


def memory():
    if KEEPS_NOTES:
        return 0
    with open(f"/proc/{unit.process.pid}/status") as file:
        return int(re.search(r"RssAnon:\s*(\d+) kB", file.read())[1]) << 10


# ---------------------------------------------------------------- in the console
console = start_console(unit)
console.run("md /mdd0/qnc")
store("hello.c", """#include <stdio.h>
int main(int argc, char **argv)
{
    printf("Hello %s\\n", argc > 0 ? argv[0] : "world");
    return 0;
}
""")
unit.expect("Hello gate" in console.run("qnc /nvd0/hello.c gate"), "no greeting")
store("part.h", "int part(void)\n{\n    return 1\n}\n")
store("wrong.c", '#include "part.h"\nint main(void) { return part(); }\n')
unit.expect("missing ';' /nvd0/part.h Line 4" in console.run("qnc /nvd0/wrong.c"), "no error")
unit.wait_for("STATUS_LINE: Lumetra: error 23 : missing ';' (/nvd0/part.h:4)")

# ---------------------------------------------------------------- a picture that was kept becomes a recorded one
store("keep.c", """int main(void)
{
    while (record_pic(1, "/mdd0/door.jpg", "Door") != 0) sleep(10);
    while (record_stored_pic(1, "/mdd0/door.jpg", "Kept by hand") != 1) sleep(10);
    return 0;
}
""")
unit.expect_soon(lambda: any(records for _, records in partitions(unit)), "nothing is recorded")
console.run("qnc /nvd0/keep.c")
unit.expect_soon(lambda: any(b"Kept by hand" in unit.get("mdd0/video/" + name) for name, _ in partitions(unit)),
                 "the picture isn't recorded")

# ---------------------------------------------------------------- a month of polling, once a minute
store("site.xml", '<site><gate name="north"><open>07:00</open></gate></site>\n')
store("month.c", """#include <stdio.h>
int main(void)
{
    char title[80];
    int minute, opened = 0;
    void *site, *gate;
    for (minute = 0; minute < 30 * 24 * 60; ++minute) {
        sense_multiple(1);
        getsysvar("c_title[0]", title);
        site = xml_doc_parse("/nvd0/site.xml");
        gate = xml_doc_get_child(site, "gate");
        if (strcmp(xml_doc_get_text(xml_doc_get_child(gate, "open")), "07:00") == 0 &&
            strcmp(xml_doc_get_attr(gate, "name"), "north") == 0) ++opened;
        xml_doc_delete(site);
    }
    printf("opened %d times", opened);
    return 0;
}
""")
console.socket.settimeout(120)
console.run("qnc /nvd0/month.c")
before = memory()
unit.expect("opened 43200 times" in console.run("qnc /nvd0/month.c"), "the file isn't read")
unit.expect(memory() - before < 4 << 20, "each minute takes memory")

# ---------------------------------------------------------------- at the start
install("qnc/startup.c", 'int main(void)\n{\n    setsysvar("user_data", "chosen");\n    for (;;) ;\n}\n')
install("qnc/default.c", """#include <stdio.h>
int main(void)
{
    char text[80];
    getsysvar("user_data", text);
    printf("default.c: %s\\n", text);
    return 0;
}
""")
install("etc/daemons.ini", "[Greeter]\nport=9200\ncscript=greet.c\nblocking=1\n"
                           "[Talker]\nport=9201\ncscript=talk.c\n")
install("qnc/greet.c", """#include <stdio.h>
int main(int argc, char **argv)
{
    char name[80];
    while (gets(name) != NULL) printf("%s greets %s\\r\\n", argv[0], name);
    return 0;
}
""")
install("qnc/talk.c", """#include <stdio.h>
int main(void)
{
    char name[80];
    for (;;) { gets(name); printf("Who is there?\\r\\n"); }
}
""")
unit.cut_power()
console = start_console(unit, 40)
waited = unit.text.index("Timed out waiting for startup.c")
unit.expect(unit.text.index("MAIN: -- recordings") > waited, "recording began before startup.c had ended")
unit.expect("chosen" in console.run("svars"), "startup.c changed nothing")

# ---------------------------------------------------------------- clients
with unit.connect(9200) as client:
    client.sendall(b"Ann\nBob\n")
    heard = b""
    while heard.count(b"\n") < 2:
        heard += client.recv(100)
    unit.expect(heard == b"Greeter greets Ann\r\nGreeter greets Bob\r\n", f"heard {heard}")


def files():
    return len(os.listdir(f"/proc/{unit.process.pid}/fd"))


def vanishing_clients(count):
    """They leave in the middle of a word, and nobody tells their scripts to look."""
    for number in range(count):
        client = socket.create_connection(("127.0.0.1", unit.offset + 9200 + number % 2))
        client.sendall(b"Carl")
        if number % 3 == 0:
            client.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, b"\1\0\0\0\0\0\0\0")
        client.close()
    unit.expect_soon(lambda: "srv920" not in console.run("threads"),
                     lambda: "still there: " + console.run("threads"), 60)


vanishing_clients(300)
for _ in range(5):  # the more of them a busy machine has at once, the more it keeps for the next ones: that ends
    before = memory(), files()
    vanishing_clients(300)
    after = memory(), files()
    if after[0] - before[0] < 32 << 20:
        break
unit.expect(after[0] - before[0] < 32 << 20 and after[1] <= before[1] + 2,
            f"memory and open files grew from {before} to {after}")

# ---------------------------------------------------------------- a server that stops answering
store("upload.c", """int main(int argc, char **argv)
{
    int server;
    server = ftpcli_create();
    return argc > 0 ? ftpcli_connect(server, "127.0.0.1", atoi(argv[0]), "unit", "secret") : 0;
}
""")
leaves = threading.Event()
places, goodbye_takes = threading.Semaphore(100), 0


def serve(client):
    own = places
    with client, client.makefile("rw", newline="\r\n") as line:
        if not own.acquire(blocking=False):
            print("421 too many sessions", file=line, flush=True)
            return
        print("220 ready", file=line, flush=True)
        for command in line:
            if command.startswith("QUIT"):
                leaves.set()
                gate_is_open.wait(20)
                time.sleep(goodbye_takes)
                own.release()
            answers = {"USER": "331 and the password?", "PASS": "230 welcome", "PWD": '257 "/"'}
            print(answers.get(command.split()[0], "200 done"), file=line, flush=True)


def accept():
    while True:
        threading.Thread(target=serve, args=(server.accept()[0],), daemon=True).start()


# Scripts forget their sessions there. The end of one holds up neither the next script nor any other program.
gate_is_open = threading.Event()
server = socket.create_server(("127.0.0.1", 0))
threading.Thread(target=accept, daemon=True).start()
for _ in range(20):
    console.run(f"qnc /nvd0/upload.c {server.getsockname()[1]}")
begin = time.monotonic()
console.run("qnc /nvd0/upload.c")
unit.expect(leaves.wait(10), "the sessions stay for ever")
unit.expect(time.monotonic() - begin < 10, "programs wait for a server that doesn't answer another one")
gate_is_open.set()

# ---------------------------------------------------------------- a server that allows one session
store("twice.c", """int main(int argc, char **argv)
{
    int session, i;
    for (i = 0; i < 2; ++i) {
        session = ftpcli_create();
        printf("connected: %d\\r\\n", ftpcli_connect(session, "127.0.0.1", atoi(argv[0]), "unit", "secret"));
        ftpcli_destroy(session);
    }
    return 0;
}
""")
places, goodbye_takes = threading.Semaphore(), 0.5
told = console.run(f"qnc /nvd0/twice.c {server.getsockname()[1]}")
unit.expect(told.count("connected: 0") == 2, f"the second upload found no server: {told}")

# ---------------------------------------------------------------- all that goes wrong at once
MAD = {
    "loop": "for (;;) ;",
    "recursion": "for (;;) main();",
    "memory": "for (;;) malloc(100000);",
    "pointer": "int *p; for (p = 0x10000000; ; ++p) *p = 1;",
    "flood": 'for (;;) printf("flood\\n");',
    "twice": 'exec("/mdd0/qnc/twice.c", 0, 0, 0); exec("/mdd0/qnc/twice.c", 0, 0, 0); for (;;) ;',
}
for name, body in MAD.items():
    install(f"qnc/{name}.c", f"#include <stdio.h>\nint main(void) {{ {body} }}\n")


def recorded(seconds):
    """Pictures of each camera within the next seconds."""
    time.sleep(1)
    begin = time.time() * 1000
    time.sleep(seconds + 3)  # the last ones have to get to the drive
    return [sum(begin <= when < begin + seconds * 1000 and of == camera
                for _, records in partitions(unit) for of, when, _ in records)
            for camera in range(CAMERAS)]


calm = recorded(8)
for name in MAD:
    console.run(f"qncexec /mdd0/qnc/{name}.c")
mad = recorded(8)
unit.expect(all(m >= 0.9 * c > 0 for c, m in zip(calm, mad)), f"recorded {mad} pictures, before {calm}")
begin = time.monotonic()
console.run("svars user_data")
unit.expect(time.monotonic() - begin < 2, "the console is slow")
