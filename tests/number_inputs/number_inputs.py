#!/usr/bin/env python3
"""number_inputs.py HOST: what KARST takes for a figure, wherever it reads one.

Gives each text of table.txt to every way in, as the first, the middle and the last of three figures, and prints a table
of what comes of them: a value, all three where the others change too, or "refused", with the number of the message
where it isn't the one that this way has for what is no figure. Fails when that isn't table.txt. There a text has one
line for all ways that agree; each further line names the reason why it differs.
"""

import ast
import difflib
import os
import pathlib
import re
import sqlite3
import subprocess
import sys
import tempfile

import openpyxl

HOST = sys.argv[1]
TABLE = pathlib.Path(__file__).with_name("table.txt")
OTHERS = ["7", "8"]

SETS = "MODEL:\nSETS: S/A B C/: X; ENDSETS\n"
PRINT = "CALC: T = @SUM(S: X); @WRITE('<', X(1), ' ', X(2), ' ', X(3), '>', @NEWLINE(1)); @STOP(); ENDCALC\nEND\nGO\n"


def read_by(statement, apart=" ", end="\n", sets=SETS):
    """A way to read a text file."""

    def commands(folder, case, figures):
        (folder / f"f{case}").write_text(apart.join(figures) + end)
        return sets + statement.replace("FILE", f"'f{case}'") + "\n" + PRINT

    return commands


def members(folder, case, figures):
    (folder / f"f{case}").write_text("".join(f"M{k} {figure}\n" for k, figure in enumerate(figures)))
    return f"MODEL:\nSETS: S: X; ENDSETS\nDATA: S, X = @TEXT('f{case}'); ENDDATA\n" + PRINT


def answers(apart):
    return lambda folder, case, figures: SETS + "DATA: X = ? ? ?; ENDDATA\n" + PRINT + apart.join(figures) + "\n"


def cells(folder, case, figures):
    column = openpyxl.utils.get_column_letter(case + 1)
    for row, figure in enumerate(figures):
        sheet.cell(row + 1, case + 1, float(figure) if figure in OTHERS else figure)
        sheet.cell(row + 1, case + 1).data_type = "n" if figure in OTHERS else "s"  # else formulas and errors are told
    return SETS + f"DATA: X = @OLE('cells.xlsx', '{column}1:{column}3'); ENDDATA\n" + PRINT


def columns(folder, case, figures):
    database.execute(f"CREATE TABLE T{case} (X TEXT)")
    database.executemany(f"INSERT INTO T{case} VALUES (?)", [(figure,) for figure in figures])
    return SETS + f"DATA: X = @ODBC('texts', 'T{case}', 'X'); ENDDATA\n" + PRINT


# name, the message that refuses a text, what is typed for three figures; an option has only one.
WAYS = [
    ("DATA", "11", lambda folder, case, figures: f"{SETS}DATA: X = {' '.join(figures)};\nENDDATA\n{PRINT}"),
    ("@TEXT", "57", read_by("DATA: X = @TEXT(FILE); ENDDATA")),
    ("@TEXT by line", "57", read_by("DATA: X = @TEXT(FILE); ENDDATA", "\n")),
    ("@TEXT in CALC", "57", read_by("CALC: X = @TEXT(FILE); ENDCALC")),
    ("@READLN", "57", read_by("CALC: X = @READLN(FILE); ENDCALC")),
    ("@READRM", "57", read_by("CALC: X = @READRM(FILE, 'END'); ENDCALC", end="END")),
    ("members", "57", members),
    ("answers", "retry", answers("\n")),
    ("answers on a line", "retry", answers(" ")),
    ("@ODBC", "38", columns),
    ("@OLE", "163", cells),
    ("SET", "129", "SET HURDLE {}"),
    ("BIP", "61", "BIP {}"),
    ("APISET", "230", "APISET 1016 DOUBLE {}"),
]


def outcome(printed, usual, place):
    """What came of three figures, or of an option's one."""
    errors = re.findall(r"Error Code: +(\d+)", printed) + re.findall(r"please (retry)", printed)
    warned = " warned" if "Warning" in printed else ""
    if found := re.findall(r"^<(.*)>$", printed, re.M):
        values = found[0].split()
        others = values[:place] + values[place + 1 :]
        return (values[place] if others == OTHERS else found[0]) + warned
    if found := re.findall(r"^ +(?:HURDLE +\S+|1016 +double|Bound on integer solution:) +([-+.\dE]+) *$", printed, re.M):
        return f"{float(found[-1]):g}"
    errors = [number for number in errors if number not in ("117", "73")]  # of answers taken for commands
    return (f"refused {errors[0]}" if errors and usual not in errors else "refused" if errors else "asks") + warned


def run(way, usual, texts):
    """The outcomes of each text."""
    cases = []
    for text in texts:
        if isinstance(way, str):
            cases.append((way.format(text) + "\n", 0))
        else:
            for place in range(3):
                figures = [*OTHERS[:place], text, *OTHERS[place:]]
                cases.append((way(folder, len(cases), figures), place))
    if way is cells:
        workbook.save(folder / "cells.xlsx")
    database.commit()
    typed = "SET ECHOIN 1\n" + "".join(f"{commands}\nHELP Z{k}\n" for k, (commands, _) in enumerate(cases))
    environment = {**os.environ, "HOME": str(folder), "ODBCINI": str(folder / "odbc.ini")}
    rest = subprocess.run([HOST], input=typed, cwd=folder, env=environment, capture_output=True, text=True).stdout
    outcomes = []
    for k, (_, place) in enumerate(cases):
        printed, _, rest = rest.partition(f"HELP Z{k}\n")
        outcomes.append(outcome(printed, usual, place))
    each = len(cases) // len(texts)
    return [tuple(outcomes[k : k + each] * (3 // each)) for k in range(0, len(outcomes), each)]


def table(texts):
    """Text, outcomes and ways of each line."""
    by_way = {name: run(way, usual, [ast.literal_eval(text) for text in texts]) for name, usual, way in WAYS}
    alike = {name: outcomes[0] for name, outcomes in by_way.items() if len(set(outcomes)) == 1}
    for k, text in enumerate(texts):
        ways = {}
        for name in by_way.keys() - alike.keys():
            ways.setdefault(by_way[name][k], []).append(name)
        ranked = sorted(ways.items(), key=lambda item: (-len(item[1]), item))
        for outcomes, names in ranked:
            yield text, *outcomes, "others" if names is ranked[0][1] else ", ".join(sorted(names))
    for name, outcomes in alike.items():
        yield "any text", *outcomes, name


def main():
    kept = [line for line in TABLE.read_text().splitlines() if line and not line.startswith("#")]
    cells = [[cell.strip() for cell in line.split(" | ")] for line in kept]
    reasons = {tuple(line[:5]): line[5] for line in cells if len(line) > 5}
    found = []
    for line in table(list(dict.fromkeys(line[0] for line in cells if line[0] != "any text"))):
        reason = [] if line[4] == "others" else [reasons.get(line, "no reason")]
        found.append(" | ".join([f"{cell:18}" for cell in line[:4]] + [line[4], *reason]))
    print(*found, sep="\n")
    if found == kept:
        return 0
    print("\nThe table that is kept is another one:", *difflib.unified_diff(kept, found, lineterm="", n=0), sep="\n")
    return 1


with tempfile.TemporaryDirectory() as name:
    folder = pathlib.Path(name)
    (folder / "odbc.ini").write_text(f"[texts]\nDriver=SQLite3\nDatabase={folder}/texts.db\n")
    database = sqlite3.connect(folder / "texts.db")
    workbook = openpyxl.Workbook()
    sheet = workbook.active
    sys.exit(main())
