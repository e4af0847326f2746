#!/usr/bin/env python3
"""Says what is in a CSV or TSV file, column by column, without changing it."""
import collections
import csv
import re
import sys


def decode(data):
    if data.startswith((b"\xff\xfe", b"\xfe\xff")):
        return "utf-16", data.decode("utf-16")
    for name in ("utf-8-sig", "cp1252"):
        try:
            return name, data.decode(name)
        except UnicodeDecodeError:
            continue
    return "latin-1", data.decode("latin-1")


def form(value):
    """"12.04.2024" becomes "9.9.9", "Emden" becomes "A"."""
    return re.sub(r"[^\W\d_]+", "A", re.sub(r"\d+", "9", value.strip()))[:24]


def main():
    if len(sys.argv) != 2:
        sys.exit("Usage: profile_table.py <file>")
    with open(sys.argv[1], "rb") as file:
        encoding, text = decode(file.read())
    first = text.split("\n", 1)[0]
    separator = max(",;\t|", key=first.count)
    csv.field_size_limit(sys.maxsize)
    rows = [row for row in csv.reader(text.splitlines(keepends=True), delimiter=separator) if row]
    if not rows:
        sys.exit("The file is empty.")
    header, body = rows[0], rows[1:]
    copies = len(body) - len({tuple(row) for row in body})
    uneven = [number for number, row in enumerate(body, 2) if len(row) != len(header)]
    print(f"{len(body)} rows, {len(header)} columns, {encoding}, separator {separator!r}")
    print(f"{copies} rows are exact copies, {len(uneven)} have another number of cells {uneven[:5] or ''}")
    for place, name in enumerate(header):
        values = [row[place] for row in body if place < len(row)]
        filled = [value for value in values if value.strip()]
        spaced = sum(value != value.strip() for value in filled)
        counts = collections.Counter(filled)
        forms = collections.Counter(form(value) for value in filled)
        print(f"\n{name!r}: {len(values) - len(filled)} empty, {len(counts)} different, {spaced} with spaces at the ends")
        print("  forms: " + ", ".join(f"{key!r} {count}" for key, count in forms.most_common(5)))
        print("  values: " + ", ".join(f"{key[:40]!r} {count}" for key, count in counts.most_common(5)))


if __name__ == "__main__":
    main()
