#!/usr/bin/env python3
"""How fast figures come from a workbook and a database, and go back.

Makes a workbook and an SQLite table of 100,000 rows (or the number given) and has bench/links.cpp read and write one
column of numbers and one of names. Needs a build of the release preset and the packages of scripts/test_packages.txt.

    /usr/bin/python3 bench/links.py [--build build/release] [ROWS]
"""
import argparse
import os
import pathlib
import sqlite3
import subprocess
import tempfile

import openpyxl

HERE = pathlib.Path(__file__).resolve().parent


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
        subprocess.run([folder / "links", folder / "data.xlsx", str(options.rows)], check=True,
                       env=dict(os.environ, ODBCINI=str(folder / "odbc.ini")))


if __name__ == "__main__":
    main()
