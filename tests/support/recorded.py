"""What a unit has recorded, as its web server lists it."""


def partitions(unit):
    """Each partition file by its name, with its records: camera, from 0, time in milliseconds and
    place in the file."""
    for line in unit.get("vparts.cgi?format=csv").decode().splitlines():
        if not line:
            continue
        name = line.split(", ")[2]
        index = unit.get(f"vindex.cgi?realm=0&fileno={int(name[-9:-4])}&format=csv").decode()
        rows = [row.split(", ") for row in index.splitlines() if row]
        yield (name.replace("\\", "/"),
               [(int(row[1]), int(row[3]) * 1000 + int(row[4]), int(row[5])) for row in rows])
