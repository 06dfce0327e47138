"""Prints what differs between two workbooks as openpyxl reads them: changed cells, looks, and parts of the file."""
import sys
import zipfile

import openpyxl

old, new = (openpyxl.load_workbook(name) for name in sys.argv[1:3])
for sheet in old:
    other = new[sheet.title]
    for row in range(1, max(sheet.max_row, other.max_row) + 1):
        for column in range(1, max(sheet.max_column, other.max_column) + 1):
            a, b = sheet.cell(row, column), other.cell(row, column)
            if a.value != b.value:
                print(f"{a.coordinate}: {a.value} -> {b.value}")
            if a.has_style and a.style_id != b.style_id:
                print(f"{a.coordinate}: looks")
old, new = (zipfile.ZipFile(name) for name in sys.argv[1:3])
print(*(name for name in old.namelist() if name not in new.namelist() or old.read(name) != new.read(name)))
