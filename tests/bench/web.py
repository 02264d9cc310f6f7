#!/usr/bin/env python3
"""How many requests the web server answers, against nginx on the same machine."""
import os
import re
import shutil
import subprocess
import sys
import tempfile

sys.path.insert(0, os.path.join(os.path.dirname(__file__), ".."))
from support.bench import at_least
from support.card import write_files
from support.unit import Unit

subprocess.run([os.path.join(os.path.dirname(__file__), "../../tools/setup.sh"), "nginx-light",
                "wrk"])
missing = [tool for tool in ("nginx", "wrk") if shutil.which(tool) is None]
if missing:
    print("web_requests_against_nginx isn't measured:", *missing, "can't be installed")
    sys.exit()

TEXT = "x" * 4095 + "\n"
NGINX = """daemon off; worker_processes auto; pid {folder}/pid; error_log {folder}/error;
events {{ worker_connections 1024; }}
http {{ access_log off; keepalive_timeout 0; client_body_temp_path {folder}/body;
server {{ listen 127.0.0.1:{port}; root {folder}; }} }}
"""


def requests_a_second(port):
    """64 clients, each of which connects anew for every request."""
    done = subprocess.run(["wrk", "-t4", "-c64", "-d3", "-H", "Connection: close",
                           f"http://127.0.0.1:{port}/maps/four.txt"], capture_output=True, text=True)
    rate = re.search(r"Requests/sec: +([\d.]+)", done.stdout)
    failed = re.search(r"Socket errors|Non-2xx", done.stdout)
    unit.expect(rate and not failed, f"requests failed: {done.stdout}{done.stderr}")
    return float(rate.group(1))


unit = Unit(sys.argv[1])
unit.start()
unit.wait_for("system up")
unit.cut_power()
write_files(unit, {"maps/four.txt": TEXT})
unit.start()
unit.wait_for("system up")

with tempfile.TemporaryDirectory() as folder:
    os.chmod(folder, 0o755)
    os.mkdir(f"{folder}/maps")
    with open(f"{folder}/maps/four.txt", "w") as file:
        file.write(TEXT)
    port = 63 + unit.offset  # nobody else has it
    with open(f"{folder}/nginx.conf", "w") as file:
        file.write(NGINX.format(folder=folder, port=port))
    nginx = subprocess.Popen(["nginx", "-c", f"{folder}/nginx.conf"], stderr=subprocess.DEVNULL)
    unit.connect(63).close()
    ratio = max(requests_a_second(80 + unit.offset) / requests_a_second(port) for _ in range(3))
    nginx.terminate()
    nginx.wait()
at_least("web_requests_against_nginx", ratio, 0.5)
