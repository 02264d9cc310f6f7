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


def pictures_a_second(unit, begin, end):
    """Of all cameras, each from its first to its last one between two times in milliseconds: how many
    fit between fixed times is a matter of chance."""
    times = {}
    for _, records in partitions(unit):
        for camera, when, _ in records:
            if begin <= when < end:
                times.setdefault(camera, []).append(when)
    return sum(1000 * (len(own) - 1) / (max(own) - min(own)) for own in times.values() if len(own) > 1)
