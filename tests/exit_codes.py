#!/usr/bin/env python3
"""exit_codes.py HOST: the exit code tells whether everything is there that a model writes, whatever is printed."""

import subprocess
import sys
import tempfile

HOST = sys.argv[1]
SUBMODEL = "SUBMODEL P: MAX = X; X <= 3; ENDSUBMODEL CALC: @SET('TERSEO', LEVEL); @SET('SOLVLG', 1);"
ENDLESS = "@SET('TIMLIM', 1); @WHILE(1 #EQ# 1: K = K + 1);"

# Models that write into FILE.
WRITING = [
    "CALC: @SET('TERSEO', LEVEL); ENDCALC MAX = X; X <= 3; DATA: @TEXT('FILE') = X; ENDDATA",
    SUBMODEL + "@SOLVE(P); @TEXT('FILE') = X; ENDCALC",
    SUBMODEL + "@SMPS('FILE', P); @SOLVE(P); ENDCALC",
    SUBMODEL + "@SMPI('FILE', P); @SOLVE(P); ENDCALC",
    SUBMODEL + "@DIVERT('FILE'); @WRITE(1, @NEWLINE(1)); @DIVERT(); @SOLVE(P); ENDCALC",
    SUBMODEL + "@SOLVERLOG('FILE'); @SOLVE(P); ENDCALC",
]
# Models that have no place to write to, or no time.
FAILING = [
    "CALC: @SET('TERSEO', LEVEL); ENDCALC MAX = X; X <= 3; DATA: @OLE('none.xlsx', 'A1') = X; ENDDATA",
    "CALC: @SET('TERSEO', LEVEL); ENDCALC MAX = X; X <= 3; DATA: @ODBC('none', 'T', 'X') = X; ENDDATA",
    SUBMODEL + "@SOLVE(P);" + ENDLESS + "@TEXT('plan.txt') = X; ENDCALC",
]


def main():
    cases = [(model.replace("FILE", file), int(file != "plan.txt"))
             for model in WRITING for file in ("plan.txt", "/none/plan.txt", "/dev/full")]
    cases += [(model, 1) for model in FAILING]
    good = True
    with tempfile.TemporaryDirectory() as folder:
        for model, expected in cases:
            for level in "03":
                with open(f"{folder}/plan.kst", "w") as file:
                    file.write(f"MODEL:\n{model.replace('LEVEL', level)}\nEND\n")
                for arguments, typed in ((["plan.kst"], ""), ([], "TAKE plan.kst\nGO\n")):
                    run = subprocess.run([HOST, *arguments], input=typed, cwd=folder, capture_output=True, text=True)
                    if run.returncode != expected:
                        print(f"exit code {run.returncode}, not {expected}, {typed!r}: {model.replace('LEVEL', level)}")
                        print(run.stdout)
                        good = False
    return 0 if good else 1


sys.exit(main())
