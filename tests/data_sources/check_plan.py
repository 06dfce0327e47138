#!/usr/bin/env python3
"""check_plan.py HOST: a model reads its sets and figures from a workbook, from SQLite, from PostgreSQL and from R, and
writes its answers back to each. Whatever doesn't fit is a message, and then nothing is written."""

import os
import pathlib
import re
import sqlite3
import subprocess
import sys
import tempfile
import time
import unittest

import openpyxl
from openpyxl.styles import Font
from openpyxl.workbook.defined_name import DefinedName

HOST = sys.argv.pop(1)
WITH_R = b"libasan" not in subprocess.check_output(["ldd", HOST])  # beside which R doesn't start
SERVER = pathlib.Path(__file__).resolve().parent.parent / "odbc/postgresql.sh"

PLAN = """
SETS:
  PLANTS / @OLE('plan.xlsx', 'PLANTS') /: SUPPLY, USED;
  CITIES: DEMAND, PRICE;
  LANES(PLANTS, CITIES): COST, AMOUNT;
ENDSETS
DATA:
  SUPPLY = @OLE('plan.xlsx');
  CITIES, DEMAND = @ODBC('orders', 'CITIES', 'NAME', 'DEMAND');
  LANES, COST = @ODBC('roads', 'LANES', 'ORIGIN', 'DESTINATION', 'COST');
ENDDATA
CALC:
  @R('demand') = DEMAND;
  @RCMD('price <- rev(demand) / 10');
  PRICE = @R('price');
ENDCALC
MAX = @SUM(LANES(I, J): (PRICE(J) - COST(I, J)) * AMOUNT(I, J));
@FOR(PLANTS(I): [CAPACITY] USED(I) = @SUM(LANES(I, J): AMOUNT(I, J)); @BND(0, USED(I), SUPPLY(I)));
@FOR(CITIES(J): [ORDERS] @SUM(LANES(I, J): AMOUNT(I, J)) <= DEMAND(J));
DATA:
  @OLE('plan.xlsx') = USED;
  @OLE('plan.xlsx', 'CORNER') = @WRITEFOR(LANES(I, J): PLANTS(I), AMOUNT(I, J));
  @ODBC('orders', 'CITIES', 'SHADOW') = @DUAL(ORDERS);
  @ODBC('roads', 'LANES', 'AMOUNT') = AMOUNT;
ENDDATA
CALC:
  @SOLVE();
  @R('amount') = AMOUNT;
  @R('lanes') = LANES;
  @RCMD('writeLines(c(lanes[amount > 0, 2], sum(amount)), "r.txt")');
ENDCALC
"""

# What two of its outputs report.
SUMMARIES = ["""
  Export Summary Report
  ---------------------
  Transfer Method:       OLE BASED
  Workbook:              plan.xlsx
  Ranges Specified:               1
     CORNER
  Ranges Found:                   1
  Range Size Mismatches:          0
  Values Transferred:             6
""", """
  Export Summary Report
  ---------------------
  Transfer Method:       ODBC BASED
  ODBC Data Source:      orders
  Data Table Name:       CITIES
  Columns Specified:              1
     SHADOW
  KARST Column Length:            2
  Database Column Length:         2
"""]

# What goes wrong, beside a model whose set ROWS has the three members of LANES. The message tells both counts.
START = """
SETS:
  ROWS / 1..3 /: X, Y, Z;
  PAIR / @OLE('plan.xlsx', 'PLANTS') /: P;
ENDSETS
"""
MISTAKES = [
    ("DATA: X, Y, Z = @OLE('plan.xlsx', 'BOTH'); ENDDATA", 227, "BOTH", "imported/exported: 3"),
    ("DATA: X, Y, Z = @OLE('plan.xlsx', 'A', 'B'); ENDDATA", 33),
    ("DATA: X = @OLE('plan.xlsx', 'SUPPLY'); ENDDATA", 163, "X", "found: 2", "expected: 3"),
    ("DATA: X = @OLE('plan.xlsx', 'GAPS'); ENDDATA", 163, "X, no number in A1", "found: 1", "expected: 3"),
    ("DATA: X = @OLE('plan.xlsx', 'FREE'); ENDDATA", 53, "FREE", "DATA: X ="),
    ("DATA: X = @OLE('none.xlsx', 'X'); ENDDATA", 48, "none.xlsx"),
    ("DATA: X = @OLE(); ENDDATA", 53, "Unable to locate range name: X"),  # in the workbook opened last
    ("SETS: N: V; ENDSETS DATA: N, V = @OLE('plan.xlsx', 'GAPS', 'GAPS'); ENDDATA", 163, "N", "found: 2",
     "expected: 3"),
    ("DATA: X = @ODBC('orders', 'CITIES', 'DEMAND'); ENDDATA", 163, "X", "found: 2", "expected: 3"),
    ("DATA: P = @ODBC('orders', 'CITIES', 'SHADOW'); ENDDATA", 38, "no number in column SHADOW, row 1"),
    ("DATA: X = @ODBC('orders', 'CITIES', '1; DROP TABLE CITIES'); ENDDATA", 38, "DROP TABLE"),
    ("DATA: X, Y = @ODBC('orders', 'CITIES', 'DEMAND'); ENDDATA", 45),
    ("DATA: X, P = @ODBC('orders', 'CITIES'); ENDDATA", 16),
    ("CALC: @OLE('plan.xlsx', 'PLANTS', 'USED') = PAIR, X; ENDCALC", 224, "USED", "Cells in range: 2", "required: 3"),
    ("CALC: @OLE('plan.xlsx', 'A', 'B') = X, Y, Z; ENDCALC", 167, "specified: 2", "required: 3"),
    ("CALC: @OLE('plan.xlsx', 'USED', 'NONE') = P, P; ENDCALC", 53, "NONE"),
    ("CALC: @ODBC('orders', 'CITIES', 'SHADOW') = X; ENDCALC", 105, "Rows in table: 2", "3"),
    ("CALC: @ODBC('orders', 'CITIES', 'SHADOW', 'DEMAND') = X, P; ENDCALC", 166, "X: 3", "P: 2"),
    ("CALC: @RCMD('a <- 1:2'); X = @R('a'); ENDCALC", 163, "X", "found: 2", "expected: 3"),
    ("SETS: GRID(ROWS, PAIR): V; ENDSETS CALC: @RCMD('a <- matrix(1:6, 2)'); V = @R('a'); ENDCALC", 163, "V",
     "found: 2", "expected: 3"),
    ("CALC: @RCMD('a <- c(1, NA, 3)'); X = @R('a'); ENDCALC", 163, "X, no number in element 2", "found: 2"),
    ("CALC: X(2) = @OLE('plan.xlsx', 'SUPPLY'); ENDCALC", 163, "X( 2)", "found: 2", "expected: 1"),
    ("CALC: @RCMD('a <- b'); ENDCALC", 380, "object 'b' not found"),
    ("CALC: @RCMD('a <- \"text\"'); X = @R('a'); ENDCALC", 384),
    ("CALC: @SET('TIMLIM', 1); @RCMD('repeat {}'); ENDCALC", 90),
    ("CALC: @R('a') = X, Y; ENDCALC", 383),
    ("DATA: P = 1; @OLE('plan.xlsx', 'USED') = P; ENDDATA MAX = P(9);", 0),  # nothing is solved, nothing written
]

# Columns A and B of a sheet, the statements that read them, and the cell that a warning names, or the message that
# refuses them.
ITEMS = "ITEM = @OLE('cells.xlsx', 'A1:A4'); PRICE = @OLE('cells.xlsx', 'B1:B6');"
PLACES = [
    ("A 1 B 2 C 3", ITEMS, ""),
    ("A 1 - - B 2 C 3", ITEMS, ""),
    ("A - B 2 C 3 - 5", ITEMS, "see cell B1."),
    ("A 1 B - C 3 - 4", ITEMS, "see cell B2."),
    ("A 1 B n/a C 3 - 4", ITEMS, "see cell B2."),
    ("A 1 B 2 C 3 - 6", ITEMS, "from cell B4 on"),
    ("A 1 B - C 3 - 4 - 5", ITEMS, "163"),
    ("- Price - 1 - - - 2 - 3", "ITEM = A B C; PRICE = @OLE('cells.xlsx', 'B1:B6');", ""),
    ("- 1 - n/a - 2 - 3", "ITEM = A B C; PRICE = @OLE('cells.xlsx', 'B1:B6');", "see cell B2."),
    ("1 2 3 4 5 6", "COST = @OLE('cells.xlsx', 'A1:B3');", "other rows and columns"),
    ("1 2 3 4 5 6", "FLAT = @OLE('cells.xlsx', 'A1:B3');", ""),
    ("1 2 3 4 5 6", "FEE = @OLE('cells.xlsx', 'A1:B3');", ""),
    ("1 2 3 4 5 6 9 12", "FEE = @OLE('cells.xlsx', 'A1:B4');", "from cell A4 on"),
    ("1 2 3 4 5 6 9 12", "ENDDATA CALC: @FOR(SIX: FEE = @OLE('cells.xlsx', 'A1:B4')); ENDCALC DATA:", "from cell A4 on"),
]


class Plan(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.temporary = tempfile.TemporaryDirectory()
        cls.folder = pathlib.Path(cls.temporary.name)
        os.chmod(cls.folder, 0o755)
        (cls.folder / "odbc.ini").write_text(
            f"[orders]\nDriver=SQLite3\nDatabase={cls.folder}/orders.db\n"
            f"[roads]\nDriver=PostgreSQL Unicode\nDatabase=postgres\nServername={cls.folder}/server\n"
        )
        cls.environment = {**os.environ, "ODBCINI": str(cls.folder / "odbc.ini"), "HOME": str(cls.folder)}
        cls.server = subprocess.Popen([SERVER, cls.folder / "server"], stdin=subprocess.PIPE)
        while cls.server.poll() is None and not (cls.folder / "server/ready").exists():
            time.sleep(0.1)

    @classmethod
    def tearDownClass(cls):
        cls.server.communicate()
        cls.temporary.cleanup()

    def setUp(self):
        workbook = openpyxl.Workbook()
        sheet = workbook.active
        sheet.title = "Plan"
        for row in [("Plant", "Supply", "Used", "Free"), ("New York", 30, None, "=B2-C2"),
                    ("Oslo", 25, None, "=B3-C3")]:
            sheet.append(row)
        sheet["C2"].font = Font(bold=True)
        notes = workbook.create_sheet("Notes")
        notes["A1"], notes["A3"] = "stays", 2
        for name, cells in {"PLANTS": "Plan!$A$2:$A$3", "SUPPLY": "Plan!$B$2:$B$3", "USED": "Plan!$C$2:$C$3",
                            "CORNER": "Plan!$F$2", "BOTH": "Plan!$A$2:$B$3", "GAPS": "Notes!$A$1:$A$9"}.items():
            defined = DefinedName(name, attr_text=cells)
            try:
                workbook.defined_names[name] = defined
            except (AttributeError, TypeError):  # older versions
                workbook.defined_names.append(defined)
        workbook.save(self.folder / "plan.xlsx")

        (self.folder / "orders.db").unlink(missing_ok=True)
        with sqlite3.connect(self.folder / "orders.db") as orders:
            orders.execute("CREATE TABLE CITIES (NAME TEXT, DEMAND REAL, SHADOW REAL, NOTE TEXT)")
            orders.executemany("INSERT INTO CITIES VALUES (?, ?, ?, 'stays')",
                               [("Rome", 20, None), ("san josé", 40, None)])
        self.sql("DROP TABLE IF EXISTS LANES",
                 "CREATE TABLE LANES (ORIGIN TEXT, DESTINATION TEXT, COST REAL, AMOUNT REAL)",
                 "INSERT INTO LANES VALUES ('Oslo', 'Rome', 1), ('New York', 'San José', 0.5),"
                 " ('Oslo', 'San José', 1.5)")

    def sql(self, *commands):
        return subprocess.run(["psql", "-h", self.folder / "server", "-U", "planner", "-d", "postgres", "-qtA",
                               *(part for command in commands for part in ("-c", command))],
                              check=True, capture_output=True, text=True).stdout.splitlines()

    def solve(self, model):
        (self.folder / "plan.kst").write_text(f"MODEL:\n{model}\nEND\n")
        run = subprocess.run([HOST], cwd=self.folder, env=self.environment, capture_output=True, text=True,
                             errors="replace", input="DBUID planner\nDBPWD secret\nTAKE plan.kst\nGO\nQUIT\n")
        self.assertNotIn("secret", run.stdout + run.stderr)
        return run.stdout

    def contents(self):
        """All that the sources hold."""
        found = {"lanes": self.sql("SELECT * FROM LANES")}
        with sqlite3.connect(self.folder / "orders.db") as orders:
            found["cities"] = [*orders.execute("SELECT * FROM CITIES")]
        for sheet in openpyxl.load_workbook(self.folder / "plan.xlsx"):
            found[sheet.title] = [[value for value in row if value is not None] for row in sheet.values]
        return found

    @unittest.skipUnless(WITH_R, "the address sanitizer keeps R from starting")
    def test_round_trip(self):
        expected = self.contents()
        output = self.solve(PLAN)
        expected["Plan"][1:] = [["New York", 30, 30, "=B2-C2", "OSLO", 20],
                                ["Oslo", 25, 25, "=B3-C3", "NEW_YORK", 30],
                                ["OSLO", 5]]
        expected["cities"] = [("Rome", 20, 2.5, "stays"), ("san josé", 40, 0, "stays")]
        expected["lanes"] = ["Oslo|Rome|1|20", "New York|San José|0.5|30", "Oslo|San José|1.5|5"]
        self.assertEqual(self.contents(), expected, output)
        for summary in SUMMARIES:
            self.assertIn(summary, output)
        self.assertTrue(openpyxl.load_workbook(self.folder / "plan.xlsx")["Plan"]["C2"].font.bold)
        self.assertEqual((self.folder / "r.txt").read_text().split(), ["ROME", "SAN_JOS__", "SAN_JOS__", "55"], output)

    @unittest.skipUnless(WITH_R, "the address sanitizer keeps R from starting")
    def test_arrays_of_r(self):
        output = self.solve("""
SETS: I / 1..2 /; J / 1..3 /; GRID(I, J): V; NAMES; ENDSETS
CALC:
  @RCMD('v <- matrix(1:6, 2); names <- c("New York", "2nd"); print(v[1, ]); cat("half")');
  V = @R('v');
  NAMES = @R('names');
  @WRITEFOR(GRID(A, B): V(A, B), ' ');
  @WRITEFOR(NAMES(A): NAMES(A), ' ');
ENDCALC""")
        self.assertIn("1 3 5 2 4 6 NEW_YORK _2ND", output)
        self.assertIn("[1] 1 3 5\nhalf\n", output)

    @unittest.skipUnless(WITH_R, "the address sanitizer keeps R from starting")
    def test_settings_of_r_that_others_can_write(self):
        settings = self.folder / ".Renviron"
        settings.write_text("SETTING=read")
        for mode, is_read in ((0o644, True), (0o666, False)):
            settings.chmod(mode)
            output = self.solve("CALC: @RCMD('cat(Sys.getenv(\"SETTING\", \"none\"))'); ENDCALC")
            self.assertEqual("\nread" in output, is_read, output)
            self.assertEqual(".Renviron is left alone" in output, not is_read, output)

    def test_mistakes(self):
        before = self.contents()
        for statements, number, *texts in MISTAKES:
            if "@R" in statements and not WITH_R:
                continue
            with self.subTest(statements):
                output = self.solve(START + statements)
                self.assertRegex(output, rf"\[Error Code: +{number}\]" if number else "Error Code")
                for text in texts:
                    self.assertIn(text, " ".join(output.split()))
                self.assertEqual(self.contents(), before)

    def test_cells_belong_to_their_places(self):
        sets = "SETS: ITEM: PRICE; R /1..2/; C /1..3/; RC(R, C): COST; CR(C, R): FEE; SIX /1..6/: FLAT; ENDSETS DATA: "
        for cells, statements, told in PLACES:
            with self.subTest(cells):
                workbook = openpyxl.Workbook()
                values = [None if text == "-" else int(text) if text.isdigit() else text for text in cells.split()]
                for row in zip(values[::2], values[1::2]):
                    workbook.active.append(row)
                workbook.save(self.folder / "cells.xlsx")
                output = self.solve(sets + statements + " ENDDATA")
                self.assertEqual(output.count("Warning"), told not in ("", "163"), output)
                self.assertIn(told, output)


if __name__ == "__main__":
    unittest.main()
