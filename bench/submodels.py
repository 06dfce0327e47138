#!/usr/bin/env python3
"""What a solve of a small submodel takes inside a longer calculation, beside the bare solvers.

Prints the milliseconds that one of 300 solves of a submodel with a dozen variables takes in karnd18: alone, in a model
that holds 200,000 variables more, and with whole numbers. Beside them what Debian's clp and cbc need to read and
solve the same problem, their own start left out (packages coinor-clp, coinor-cbc).

    bench/submodels.py [--host build/release/bin/karnd18] [--solves 300]
"""
import argparse
import os
import random
import statistics
import subprocess
import tempfile
import time

ITEMS, LIMITS = 12, 3
CASES = [("alone", 1, False), ("beside 200,000 others", 200000, False), ("whole numbers", 1, True)]


def numbers():
    choose = random.Random(1)
    worth = [choose.randint(20, 99) for _ in range(ITEMS)]
    weights = [[choose.randint(10, 60) for _ in range(ITEMS)] for _ in range(LIMITS)]
    return worth, weights


def karst_model(others, whole, solves):
    worth, weights = numbers()
    rows = "".join(f" {' + '.join(f'{w}*X({i + 1})' for i, w in enumerate(row))} <= ROOM;" for row in weights)
    kind = "@BIN(X)" if whole else "@BND(0, X, 1)"
    return f"""MODEL:
SETS: S/1..{ITEMS}/: X, C; OTHERS/1..{others}/: Y; ENDSETS
DATA: C = {' '.join(map(str, worth))}; ENDDATA
SUBMODEL PACK: MAX = @SUM(S: C*X);{rows} @FOR(S: {kind}); ENDSUBMODEL
CALC:
 @SET('TERSEO', 2); K = 0;
 @WHILE(K #LT# {solves}: K = K + 1; ROOM = 150 + @MOD(K, 50); @SOLVE(PACK));
ENDCALC
END
GO
QUIT
"""


def write_lp(name, whole, room):
    worth, weights = numbers()

    def total(values):
        return " + ".join(f"{v} x{i}" for i, v in enumerate(values))

    with open(name, "w") as file:
        rows = "".join(f" r{i}: {total(row)} <= {room}\n" for i, row in enumerate(weights))
        bounds = "".join(f" x{i} <= 1\n" for i in range(ITEMS))
        integers = "Generals\n" + " ".join(f"x{i}" for i in range(ITEMS)) + "\n" if whole else ""
        file.write(f"Maximize\n obj: {total(worth)}\nSubject To\n{rows}Bounds\n{bounds}{integers}End\n")


def seconds(command, folder, text=None):
    start = time.perf_counter()
    subprocess.run(command, input=text, stdout=subprocess.DEVNULL, text=True, cwd=folder, check=True)
    return time.perf_counter() - start


def main():
    here = os.path.dirname(os.path.dirname(os.path.abspath(__file__)))
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--host", default=os.path.join(here, "build/release/bin/karnd18"))
    parser.add_argument("--solves", type=int, default=300)
    options = parser.parse_args()
    host, solves = [os.path.abspath(options.host)], options.solves
    print(f"{'':24}{'karnd18':>10}{'bare':>10}")
    with tempfile.TemporaryDirectory() as folder:
        for name, others, whole in CASES:
            own, bare = [], []
            for run in range(20):
                write_lp(os.path.join(folder, "pack.lp"), whole, 150 + run)
                solver = "cbc" if whole else "clp"
                bare.append(seconds([solver, "pack.lp", "-solve", "-quit"], folder) - seconds([solver, "-quit"], folder))
                if run < 3:
                    own.append(seconds(host, folder, karst_model(others, whole, solves + 1))
                               - seconds(host, folder, karst_model(others, whole, 1)))
            print(f"{name:24}{1000 * min(own) / solves:10.2f}{1000 * statistics.median(bare):10.2f}", flush=True)


main()
