"""A disk that an installer adds to the unit, and what may become of it."""
import os
import subprocess

from support.telnet import PROMPT


def format_disk(console, device):
    """What FDISK says in the end."""
    console.type("fdisk\r\n")
    for question, answer in ((b"Select a drive descriptor >> ", device), (b"Continue? ", "y"),
                             (b"Continue(C)? ", "c")):
        console.read_until(question)
        console.type(answer + "\r\n")
    return console.read_until(PROMPT)


def record_on(console, folders, options=""):
    """From the next start on."""
    sections = (f"[partition {i}]\r\npath={folder}\r\n{options}" for i, folder in enumerate(folders))
    with open(console.unit.path("nvd0/vidcfg.ini"), "w") as file:
        file.writelines(sections)
    console.run("md /mdd0/etc")
    console.run("copy /nvd0/vidcfg.ini /mdd0/etc/vidcfg.ini")


def let_disks_die(unit):
    """From its next start on, files beside the images make disks slow (slow_disk.cpp)."""
    library = unit.path("slow_disk.so")
    source = os.path.join(os.path.dirname(__file__), "slow_disk.cpp")
    subprocess.run(["c++", "-std=c++20", "-shared", "-fPIC", "-o", library, source], check=True)
    sanitizer = os.environ.get("ASAN_OPTIONS", "") + ":verify_asan_link_order=0"
    unit.environment.update(LD_PRELOAD=library, ASAN_OPTIONS=sanitizer)
