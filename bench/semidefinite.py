#!/usr/bin/env python3
"""How long semidefinite matrices take, beside csdp (coinor-csdp): the cut of a random graph, whose matrix has ones on
the diagonal; the theta number of another, with a 0 for each edge; a matrix inequality for the stability of a random
system; and one for a weighted sum of random matrices. Prints seconds, steps and optimum of both.

    bench/semidefinite.py [--host build/release/bin/karnd18] [--family cut|theta|stability|sum] [ORDER ...]
"""
import argparse
import os
import pathlib
import random
import re
import subprocess
import tempfile
import time

SHARE = 0.3  # of the pairs that are joined


def solve(command, text, folder, optimum, steps):
    """Seconds, steps and optimum; csdp waits for itself where its threads find no free core."""
    start = time.perf_counter()
    output = subprocess.run(command, input=text, stdout=subprocess.PIPE, text=True, cwd=folder, timeout=300,
                            env={**os.environ, "OMP_NUM_THREADS": "1"}).stdout
    seconds = time.perf_counter() - start
    return seconds, *((re.findall(pattern, output) or ["-"])[-1] for pattern in (steps, optimum))


def edges(order):
    choose = random.Random(order)
    return [(i, j) for i in range(2, order + 1) for j in range(1, i) if choose.random() < SHARE]


def session(sets, text):
    return f"SET TERSEO 1\nMODEL:\nSETS: {sets} ENDSETS\n{text}\nEND\nGO\nQUIT\n"


def sparse_problem(values, orders, entries):
    """What csdp reads: least sum of values * x where the entries (condition, matrix, row, column, value), 0 for what
    is taken away, add up to semidefinite matrices."""
    lines = [str(len(values)), str(len(orders)), " ".join(map(str, orders)), " ".join(map(str, values))]
    return "\n".join(lines + [" ".join(map(str, entry)) for entry in entries]) + "\n"


def cut(order):
    pairs = edges(order)
    cost = " + ".join(f"X({i},{j})" for i, j in pairs)
    model = session(f"S/1..{order}/; M(S,S) | &2 #LE# &1: X;",
                    f"MIN = {cost};\n@FOR(S(I): X(I,I) = 1); @FOR(M: @FREE(X)); @POSD(X);")
    entries = [(0, 1, j, i, -0.5) for i, j in pairs] + [(i, 1, i, i, 1) for i in range(1, order + 1)]
    return model, sparse_problem([1] * order, [order], entries)


def theta(order):
    pairs = edges(order)
    members = " ".join(f"{i},{j}" for i, j in pairs)
    model = session(f"S/1..{order}/; M(S,S) | &2 #LE# &1: X; E(M)/\n{members}/;".replace(" ", "\n"),
                    "MAX = @SUM(M(I,J): @IF(I #EQ# J, 1, 2)*X(I,J));\n"
                    "@SUM(S(I): X(I,I)) = 1; @FOR(E: X = 0); @FOR(M: @FREE(X)); @POSD(X);")
    entries = [(0, 1, j, i, 1) for i in range(1, order + 1) for j in range(1, i + 1)]
    entries += [(1, 1, i, i, 1) for i in range(1, order + 1)]
    entries += [(k, 1, j, i, 1) for k, (i, j) in enumerate(pairs, 2)]
    return model, sparse_problem([1] + [0] * len(pairs), [order], entries)


def stability(order):
    """The P of least trace with P >= 1 and A'P + PA <= -1, where A lets everything decay."""
    choose = random.Random(order)
    members = range(order)
    a = [[-1 if i == j else choose.gauss(0, 1 / order**0.5) if i < j else 0 for j in members] for i in members]
    numbers = "\n".join(str(x) for row in a for x in row)
    model = session(f"S/1..{order}/; F(S,S): A, P; M(S,S) | &2 #LE# &1: Q, R;",
                    f"DATA: A = {numbers}; ENDDATA\nMIN = @SUM(S(I): P(I,I));\n"
                    "@FOR(M(I,J): R(I,J) = P(I,J) - (I #EQ# J); @FREE(R(I,J)); @FREE(Q(I,J));\n"
                    "  Q(I,J) + (I #EQ# J) + @SUM(S(K): A(K,I)*P(K,J) + P(I,K)*A(K,J)) = 0);\n"
                    "@FOR(F(I,J) | I #LT# J: P(I,J) = P(J,I)); @FOR(F: @FREE(P)); @POSD(Q); @POSD(R);")
    pairs = [(i, j) for i in members for j in range(i + 1)]
    entries = [(0, matrix, i + 1, i + 1, 1) for matrix in (1, 2) for i in members]
    for k, (i, j) in enumerate(pairs, 1):
        entries.append((k, 1, j + 1, i + 1, 1))
        row = {}
        for p, q in {(i, j), (j, i)}:  # -(A'P + PA) where P has its ones there
            for other in members:
                for place, value in (((other, q), -a[p][other]), ((p, other), -a[q][other])):
                    row[place] = row.get(place, 0) + value
        entries += [(k, 2, q + 1, p + 1, value) for (p, q), value in row.items() if q <= p]
    return model, sparse_problem([int(i == j) for i, j in pairs], [order, order], entries)


def weighted_sum(order, summands=20):
    """The cheapest weights with which random matrices add up to at least -order times the unit matrix."""
    choose = random.Random(order)
    places = [(i, j) for i in range(1, order + 1) for j in range(1, i + 1)]
    numbers = {place: [round(choose.gauss(0, 1), 6) for _ in range(summands)] for place in places}
    costs = [round(sum(numbers[i, i][k] for i in range(1, order + 1)), 6) for k in range(summands)]
    lines = "\n".join(" ".join(map(str, numbers[place])) for place in places)
    model = session(f"S/1..{order}/; M(S,S) | &2 #LE# &1: X; K/1..{summands}/: W, COST; F(M,K): A;",
                    f"DATA: COST = {' '.join(map(str, costs))}; A =\n{lines}; ENDDATA\nMIN = @SUM(K: COST*W);\n"
                    f"@FOR(M(I,J): X(I,J) = {order}*(I #EQ# J) + @SUM(K(L): A(I,J,L)*W(L)); @FREE(X(I,J)));\n"
                    "@FOR(K: @FREE(W)); @POSD(X);")
    entries = [(0, 1, i, i, -order) for i in range(1, order + 1)]
    entries += [(k + 1, 1, j, i, numbers[i, j][k]) for k in range(summands) for i, j in places]
    return model, sparse_problem(costs, [order], entries)


def main():
    here = pathlib.Path(__file__).resolve().parent.parent
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--host", type=pathlib.Path, default=here / "build/release/bin/karnd18")
    parser.add_argument("--family", choices=["cut", "theta", "stability", "sum"], default="cut")
    parser.add_argument("orders", nargs="*", type=int, default=[20, 40, 80, 150, 300])
    options = parser.parse_args()
    write = {"cut": cut, "theta": theta, "stability": stability, "sum": weighted_sum}[options.family]
    print(f"{'order':<12}{'csdp':>32}{'karnd18':>32}")
    with tempfile.TemporaryDirectory() as name:
        folder = pathlib.Path(name)
        for order in options.orders:
            model, problem = write(order)
            (folder / "problem.dat-s").write_text(problem)
            runs = [solve(["csdp", "problem.dat-s"], None, folder, r"Primal objective value: +(\S+)", r"Iter: +(\d+)"),
                    solve([options.host.resolve()], model, folder, r"Objective value: +(\S+)",
                          r"Total solver iterations: +(\d+)")]
            print(f"{order:<12}" + "".join(f"{seconds:>9.2f} s {steps:>5}{optimum:>15}"
                                           for seconds, steps, optimum in runs), flush=True)


if __name__ == "__main__":
    main()
