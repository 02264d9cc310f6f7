#!/usr/bin/env python3
"""A BASIC program gives browsers its page and its values, keeps records in a file, and reads what comes
on a connection. Neither strangers' requests nor a peer that doesn't read disturb it."""
import socket
import sys
import threading
import urllib.error
import urllib.request

from support.telnet import PROMPT, Telnet, start_console
from support.unit import SMALL_MACHINE, Unit

peer = socket.create_server(("127.0.0.1", 0))
deaf = socket.socket()
deaf.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 4096)
deaf.bind(("127.0.0.1", 0))
deaf.listen()
PROGRAM = f"""10 X=0: COUNT=41
20 VAREVENT 100, X, -1
30 OPEN "/nvd0/records" AS #1 LEN=8
40 FIELD #1, 5 AS A$, 3 AS B$
50 LSET A$="gate": RSET B$="7": PUT #1, 3
60 GET #1, 3: R$=A$+"/"+B$
70 OPEN "\\TELNET/127.0.0.1/ETHER/{peer.getsockname()[1]}" FOR INPUT AS #2
80 IOCTL #2, "LBUF": IOCTL #2, "WAIT"
90 LINE INPUT #2, T$
95 START 200
96 SLEEP 1: GOTO 96
100 OPEN "/tool/form/"+RTRIM$(TOSTRING$("X")) FOR OUTPUT AS #3
110 PRINT #3, "<h1>Gate";COUNT;"</h1>"
120 RESPOND #3, "/nvd0/rest.txt"
130 PRINT #3, "<p>behind"
140 CLOSE #3: X=0: STOP
200 OPEN "\\TELNET/127.0.0.1/ETHER/{deaf.getsockname()[1]}" FOR OUTPUT AS #4
210 PRINT #4, STRING$(250, "x"): GOTO 210
"""


def answer():
    link, _ = peer.accept()
    link.sendall(b"hello ")
    link.sendall(b"there\nmore")
    link.recv(1)


threading.Thread(target=answer, daemon=True).start()

unit = Unit(sys.argv[1], SMALL_MACHINE)
console = start_console(unit)
with open(unit.path("nvd0/gate.bas"), "w") as file:
    file.write(PROGRAM)
with open(unit.path("nvd0/rest.txt"), "w") as file:
    file.write("<p>from a file")


def basic(line):
    console.type(line + "\r\n")


def ask(query):
    """A text, or the status of a refusal."""
    try:
        return urllib.request.urlopen(unit.url("basic.cgi?" + query), timeout=20).read().decode()
    except urllib.error.HTTPError as error:
        return error.code


def value(expression):
    return str(ask("value=" + expression)).strip()


unit.expect(ask("value=1") == 503, "there is an answer without a program")
basic("zudadu")
console.read_until(b">>")
basic('RUN "/nvd0/gate.bas"')
unit.expect_soon(lambda: ask("value=COUNT%2B1") == "42 \n", "no value")
unit.expect_soon(lambda: value("R$") == "gate /  7", "records in a file get lost")
unit.expect_soon(lambda: value("LEFT$(T$,11)") == "hello there", "nothing is read from a connection")
operator = Telnet(unit)
operator.read_until(PROMPT)
unit.expect_soon(lambda: "Waiting: 12 Channel 4" in operator.run("procs"), "the deaf peer isn't waited for")
page = str(ask("form=X"))
unit.expect("<h1>Gate 41</h1>" in page, f"no page: {page!r}")
unit.expect(page.find("from a file") > page.find("Gate") and page.find("behind") > page.find("from a file"),
            f"the page's parts are in disorder: {page!r}")
for wrong in ("1/0", "A$%2B1", "SYSBOOT", "((((", "MCI$(%22M%22)", "VARGET$(%22sys_unit_name%22)"):
    unit.expect(ask("value=" + wrong) == "\n", f"{wrong} has an answer")
for wrong in ("form=NEW", "form=COUNT", "form=T$", "form=X%207", "form="):
    unit.expect(ask(wrong) in (503, "\n"), f"{wrong} gets a page")
unit.expect(value("COUNT=3") == "0" and value("COUNT") == "41", "a stranger has changed a variable")
unit.expect("Gate" in str(ask("form=X")), "there is no second page")
basic('PRINT MKI$(0);"be"+"hind"')
console.read_until(b"behind")
