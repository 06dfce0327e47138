#!/usr/bin/env python3
"""How fast figures come from a workbook and a database, and go back.

Makes a workbook and an SQLite table of 100,000 rows (or the number given). bench/links.cpp reads and writes one column
of numbers and one of names; then models do the same, whose seconds don't count karnd18's start. Needs a build of the release preset and the packages of scripts/test_packages.txt.

    /usr/bin/python3 bench/links.py [--build build/release] [ROWS]
"""
import argparse
import os
import pathlib
import sqlite3
import subprocess
import tempfile

import openpyxl

from data_files import seconds

HERE = pathlib.Path(__file__).resolve().parent

# name, statements of a calculation section
WAYS = [
    ("model, workbook to figures", "X = @OLE('data.xlsx', 'B:B');"),
    ("model, workbook to set", "N = @OLE('data.xlsx', 'A:A');"),
    ("model, figures to workbook", "@OLE('data.xlsx', 'D:D') = X;"),
    ("model, database to figures", "X = @ODBC('data', 'data', 'value');"),
    ("model, database to both", "N, Y = @ODBC('data', 'data', 'name', 'value');"),
    ("model, figures to database", "@ODBC('data', 'data', 'value') = X;"),
]


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--build", type=pathlib.Path, default=HERE.parent / "build/release")
    parser.add_argument("rows", nargs="?", type=int, default=100_000)
    options = parser.parse_args()
    rows = [(f"member {i}", i / 7) for i in range(options.rows)]
    with tempfile.TemporaryDirectory() as name:
        folder = pathlib.Path(name)
        workbook = openpyxl.Workbook(write_only=True)
        sheet = workbook.create_sheet("Data")
        for row in rows:
            sheet.append(row)
        workbook.save(folder / "data.xlsx")
        with sqlite3.connect(folder / "data.db") as database:
            database.execute("CREATE TABLE data (name TEXT, value REAL)")
            database.executemany("INSERT INTO data VALUES (?, ?)", rows)
        (folder / "odbc.ini").write_text(f"[data]\nDriver=SQLite3\nDatabase={folder}/data.db\n")

        libraries = [options.build / "links" / path for path in ("spreadsheet/libspreadsheet.a", "odbc/libodbc_link.a")]
        subprocess.run(["g++", "-O3", "-std=c++20", f"-I{HERE.parent}", HERE / "links.cpp", *libraries, "-lzip",
                        "-lpugixml", "-lodbc", "-o", folder / "links"], check=True)
        (folder / "KARST.CNF").write_text("MXMEMB= 2048\nTERSEO= 1\n")
        os.environ["ODBCINI"] = str(folder / "odbc.ini")
        subprocess.run([folder / "links", folder / "data.xlsx", str(options.rows)], check=True)

        host = (options.build / "bin/karnd18").resolve()
        start = min(seconds(host, folder, options.rows, "") for _ in range(3))
        for way, statements in WAYS:
            print(f"{way:28} {seconds(host, folder, options.rows, statements) - start:6.3f} s")


if __name__ == "__main__":
    main()
