#!/usr/bin/env python3
"""stochastic_mistakes.py HOST: which message each mistake in stochastic declarations gets; 0 = it is none."""

import re
import subprocess
import sys

SETS = """SETS: O /1..3/: P, V; R /1..2/: E, Z; Q /1..2/: W; OR(O, R): M; OQ(O, Q): MM; ENDSETS
DATA: P = 0.2 0.3 0.5; V = 1 2 3; M = 1 2 3 4 5 6; ENDDATA"""
ROWS = "[COST] MIN = X + 2*Y; [A] X + Y >= D + @SUM(R: E) + F; X <= 100; [B] X >= 2;"
STAGES = "@SPSTGVAR(0, X); @SPSTGRNDV(1, D);"
TABLE = "@SPTABLESHAPE('T', 2, 1); @SPTABLEOUTC('T', 0.5, 1, 0.5, 2); @SPTABLEINST('T', 'I');"
DRAWN = STAGES + TABLE + "@SPTABLERNDV('I', D);"
CHANCE = DRAWN + "@SPCHANCE('C', '>=', 0.9); @SPCHANCE('C', A);"
NORMAL = "@SPDISTNORM(10, 1, D); @SPDISTNORM(10, 1, E(1)); @SPDISTNORM(10, 1, F);"

CASES = [
    # stages
    (289, "@SPSTGVAR(1, X); @SPSTGRNDV(2, X);"), (288, "@SPSTGRNDV(0, D);"), (288, "@SPSTGVAR(1.5, X);"),
    (287, "@SPSTGVAR(0, 3);"), (288, STAGES + "@SPSAMPSIZE(0, 10);"), (302, STAGES + "@SPSAMPSIZE(1, 10.5);"),
    (307, "@SPSTGVAR(0, X);"), (305, "@SPSTGVAR(0, X); @SPSTGRNDV(2, D);" + TABLE + "@SPTABLERNDV('I', D);"),
    (323, STAGES), (342, "@SET('LINEAR', 1);" + DRAWN),
    # distributions
    (0, STAGES + "@SPDISTNORM(5, 0, D); @SPSAMPSIZE(1, 2);"), (293, STAGES + "@SPDISTNORM(5, -1, D);"),
    (191, STAGES + "@SPDISTNORM(1E300, 1, D); @SPSAMPSIZE(1, 2); D = 3;"), (293, STAGES + "@SPDISTUNIF(2, 1, D);"), (293, STAGES + "@SPDISTWLCX(1, D);"), (300, DRAWN + "@SPDISTWEIB(1, 2, D);"),
    (299, "@SPSTGVAR(0, X); @SPSTGVAR(1, D); @SPDISTNORM(1, 1, D);"),
    # tables of outcomes
    (0, DRAWN.lower()), (296, DRAWN + "@SPTABLEOUTC('T', 3);"), (293, STAGES + "@SPTABLESHAPE('T', 2, 1); @SPTABLEOUTC('T', 1.2);"),
    (303, DRAWN.replace("0.5, 2", "0.4, 2")), (304, DRAWN.replace("@SPTABLEOUTC('T', 0.5, 1, 0.5, 2);", "")),
    (298, DRAWN + "@SPSTGRNDV(1, F); @SPTABLERNDV('I', F);"), (292, STAGES + "@SPTABLESHAPE('X', 2, 1);"),
    (295, STAGES + "@SPTABLEINST('U', 'I');"), (291, STAGES + f"@SPTABLESHAPE('{'N' * 65}', 2, 1);"),
    (343, STAGES + "@SPTABLESHAPE('T', 1, 1); @SPTABLEOUTC('T', 1, 1); @SPTABLEINST('T', 'I'); @SPTABLERNDV('I', D);"),
    # outcomes from attributes
    (0, STAGES + "@SPDISTTABLE(V, D, P);"), (183, STAGES + "@SPDISTTABLE(V, D, W);"), (183, STAGES + "@SPDISTTABLE(V, E);"),
    (183, STAGES + "@SPDISTTABLE(MM, E);"), (183, STAGES + "@SPDISTTABLE(M, D);"), (325, STAGES + "@SPDISTTABLE(Z, D);"),
    (303, STAGES + "@SPDISTTABLE(V, D, V);"), (300, STAGES + "@SPDISTTABLE(V, D, P); @SPDISTTABLE(V, D);"),
    (324, DRAWN + "@SPSTGRNDV(1, E(1)); @SPSTGRNDV(2, E(2)); @SPDISTTABLE(M, E, P);"),
    # correlations
    (312, STAGES + "@SPCORRPEARSON(D, D, 0.5);"), (312, STAGES + "@SPCORRPEARSON(D, F, 1.5);"),
    (306, STAGES + "@SPCORRPEARSON(D, F, 0.5); @SPCORRKENDALL(D, F, 0.5);"), (311, DRAWN + "@SPCORRPEARSON(D, X, 0.5);"),
    (310, STAGES + "@SPSTGRNDV(1, E(1)); @SPSTGRNDV(1, F);" + NORMAL +
     "@SPCORRPEARSON(D, F, 0.9); @SPCORRPEARSON(F, E(1), 0.9); @SPCORRPEARSON(D, E(1), -0.9);"),
    # chance constraints
    (0, CHANCE), (338, CHANCE + "@SPCHANCE('C', '>=', 0.9);"), (335, "@SPCHANCE('C', '=', 0.9);"),
    (335, "@SPCHANCE('C', '>=', 1.01);"), (339, "@SPCHANCE('C', A);"), (337, DRAWN + "@SPCHANCE('C', '>=', 0.9);"),
    (345, CHANCE + "@SPCHANCE('S', '>=', 0.9); @SPCHANCE('S', A);"), (341, CHANCE + "@SPCHANCE('C', COST);"),
    (340, CHANCE + "@SPCHANCE('C', B);"), (344, CHANCE + "[N] X >= D - 3;"),
    (336, CHANCE + "@SPSTGRNDV(2, F); @SPDISTNORM(1, 1, F);"),
]


def main(host):
    texts = []
    for _, declarations in CASES:
        linear = declarations.startswith("@SET")
        options = ["SET LINEAR 1"] if linear else ["SET LINEAR 0"]
        rows = (ROWS + declarations.partition(";")[2] if linear else ROWS + declarations).replace(";", ";\n")
        texts += [*options, "MODEL:", SETS, rows, "END", "GO"]
    script = "\n".join(["TERS", *texts, ""])
    printed = subprocess.run([host], input=script, capture_output=True, text=True, timeout=50).stdout
    runs = printed.split("  Compiling model ...")[1:]
    found = [int((re.findall(r"Error Code: +(\d+)", run) or [0])[0]) for run in runs]
    wrong = [f"{expected}, got {got}: {text}" for (expected, text), got in zip(CASES, found) if got != expected]
    if wrong or len(found) != len(CASES):
        sys.exit("\n".join(wrong) or printed)


if __name__ == "__main__":
    main(*sys.argv[1:])
