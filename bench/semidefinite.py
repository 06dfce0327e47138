#!/usr/bin/env python3
"""How long semidefinite matrices take, beside csdp (coinor-csdp): the cut of a random graph, whose matrix has ones on
the diagonal. Prints seconds and optimum of both.

    bench/semidefinite.py [--host build/release/bin/karnd18] [ORDER ...]
"""
import argparse
import pathlib
import random
import tempfile

from integer import run

SHARE = 0.3  # of the pairs that are joined


def model(order, pairs):
    cost = " + ".join(f"X({i},{j})" for i, j in pairs)
    return (f"SET TERSEO 1\nMODEL:\nSETS: S/1..{order}/; M(S,S) | &2 #LE# &1: X; ENDSETS\nMIN = {cost};\n"
            "@FOR(S(I): X(I,I) = 1); @FOR(M: @FREE(X)); @POSD(X);\nEND\nGO\nQUIT\n")


def problem(order, pairs):
    lines = [str(order), "1", str(order), " ".join(["1"] * order)]
    lines += [f"0 1 {j} {i} -0.5" for i, j in pairs] + [f"{i} 1 {i} {i} 1" for i in range(1, order + 1)]
    return "\n".join(lines) + "\n"


def main():
    here = pathlib.Path(__file__).resolve().parent.parent
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--host", type=pathlib.Path, default=here / "build/release/bin/karnd18")
    parser.add_argument("orders", nargs="*", type=int, default=[20, 40, 80, 150, 300])
    options = parser.parse_args()
    print(f"{'order':<12}{'csdp':>26}{'karnd18':>26}")
    with tempfile.TemporaryDirectory() as name:
        folder = pathlib.Path(name)
        for order in options.orders:
            choose = random.Random(order)
            pairs = [(i, j) for i in range(2, order + 1) for j in range(1, i) if choose.random() < SHARE]
            (folder / "cut.dat-s").write_text(problem(order, pairs))
            runs = [run(["csdp", "cut.dat-s"], None, r"Primal objective value: +(\S+)", 300, folder),
                    run([options.host.resolve()], model(order, pairs), r"Objective value: +(\S+)", 300, folder)]
            print(f"{order:<12}" + "".join(
                f"{seconds:>9.2f} s {'-' if optimum is None else format(optimum, '.7g'):>15}"
                for seconds, optimum in runs), flush=True)


if __name__ == "__main__":
    main()
