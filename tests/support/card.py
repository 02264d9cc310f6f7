"""Files on a unit's card, as a person with a card reader puts them there."""
import os
import subprocess
import tempfile


def write_files(unit, files):
    """`files`: texts by their paths. The unit is off, and has prepared its card before."""
    image = unit.path("sd0.img")
    table = subprocess.run(["fdisk", "--list", "--output", "Start", image], check=True,
                           capture_output=True, text=True).stdout
    volume = f"{image}@@{int(table.split()[-1]) * 512}"
    with tempfile.TemporaryDirectory() as folder:
        for path, text in files.items():
            full = os.path.join(folder, path)
            os.makedirs(os.path.dirname(full), exist_ok=True)
            with open(full, "w") as file:
                file.write(text)
        names = [os.path.join(folder, name) for name in os.listdir(folder)]
        subprocess.run(["mcopy", "-s", "-o", "-i", volume, *names, "::/"], check=True)
