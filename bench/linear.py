#!/usr/bin/env python3
"""How fast linear models are solved, beside the bare solver on the same files.

Writes transport models, flows, staircases and best worst cases of several sizes as MPS files, or takes the files
given, and has karnd18 read and solve each, and Debian's `clp` (package coinor-clp). The runs alternate; each line has the
least processor seconds of both, their ratio, and the objective, which must be the same.

    bench/linear.py [--host build/release/bin/karnd18] [--runs 5] [FILE ...]
"""
import argparse
import os
import random
import re
import resource
import subprocess
import tempfile


def transport(sources, places, choose):
    rows = [("L", choose.randint(60, 150)) for _ in range(sources)]
    rows += [("G", choose.randint(1, 50 * sources // places)) for _ in range(places)]
    columns = [(choose.randint(1, 99), {i: 1, sources + j: 1}) for i in range(sources) for j in range(places)]
    return rows, columns


def flows(nodes, arcs, goods, choose):
    """Goods that share the arcs of a network; what doesn't fit goes another way at a high price."""
    ends = [(i, (i + 1) % nodes) for i in range(nodes)]
    ends += [tuple(choose.sample(range(nodes), 2)) for _ in range(arcs - nodes)]
    balance = [0] * (nodes * goods)
    for k in range(goods):
        start, end = choose.sample(range(nodes), 2)
        amount = choose.randint(1, 20)
        balance[k * nodes + start], balance[k * nodes + end] = amount, -amount
    rows = [("E", b) for b in balance] + [("L", choose.randint(10, 40)) for _ in ends]
    columns = []
    for e, (a, b) in enumerate(ends):
        price = choose.randint(1, 50)
        columns += [(price, {k * nodes + a: 1, k * nodes + b: -1, len(balance) + e: 1}) for k in range(goods)]
    columns += [(1000, {row: sign}) for row in range(len(balance)) for sign in (1, -1)]
    return rows, columns


def staircase(periods, rows_each, columns_each, choose):
    rows = [("L", choose.randint(100, 1000)) for _ in range(periods * rows_each)]
    columns = []
    for t in range(periods):
        for _ in range(columns_each):
            uses = {t * rows_each + i: choose.randint(10, 90) / 10 for i in choose.sample(range(rows_each), 5)}
            if t + 1 < periods:
                uses.update({(t + 1) * rows_each + i: -choose.randint(1, 30) / 10
                             for i in choose.sample(range(rows_each), 2)})
            columns.append((-choose.randint(1, 50), uses))
    return rows, columns


def network(nodes, arcs, choose):
    """One good flows from many nodes to many others."""
    balance = [choose.randint(1, 30) for _ in range(nodes // 2)]
    rows = [("E", amount) for amount in balance + [-amount for amount in balance]]
    ends = [(i, (i + 1) % nodes) for i in range(nodes)] + [choose.sample(range(nodes), 2) for _ in range(arcs - nodes)]
    return rows, [(choose.randint(1, 100), {a: 1, b: -1}) for a, b in ends]


def worst_case(cases, shares, choose):
    """The shares whose least gain in any case is largest."""
    rows = [("L", 0) for _ in range(cases)] + [("E", 1)]
    columns = [(0, {**{i: -choose.randint(-100, 300) / 10 for i in range(cases)}, cases: 1}) for _ in range(shares)]
    return rows, columns + [(sign, {i: -sign for i in range(cases)}) for sign in (1, -1)]


MODELS = {
    "transport-5": (transport, 5, 5),
    "transport-30": (transport, 30, 30),
    "transport-100": (transport, 100, 100),
    "transport-400": (transport, 200, 400),
    "flows-12": (flows, 60, 240, 12),
    "flows-30": (flows, 200, 1000, 30),
    "staircase-10": (staircase, 10, 20, 40),
    "staircase-60": (staircase, 60, 30, 70),
    "staircase-200": (staircase, 200, 40, 90),
    "network-5000": (network, 5000, 20000),
    "network-50000": (network, 50000, 200000),
    "worst-case-1000": (worst_case, 1000, 100),
    "worst-case-6000": (worst_case, 6000, 200),
}


def write(name, rows, columns):
    with open(name, "w") as file:
        print("NAME BENCH\nROWS\n N COST", *(f" {kind} R{i}" for i, (kind, _) in enumerate(rows)), "COLUMNS",
              sep="\n", file=file)
        for j, (cost, uses) in enumerate(columns):
            print(f" X{j} COST {cost}", *(f" X{j} R{i} {value}" for i, value in uses.items()), sep="\n", file=file)
        print("RHS", *(f" RHS R{i} {side}" for i, (_, side) in enumerate(rows) if side), "ENDATA", sep="\n", file=file)


def run(command, folder, text=None):
    """Processor seconds and output."""
    before = resource.getrusage(resource.RUSAGE_CHILDREN)
    output = subprocess.run(command, input=text, capture_output=True, text=True, cwd=folder).stdout
    after = resource.getrusage(resource.RUSAGE_CHILDREN)
    return after.ru_utime + after.ru_stime - before.ru_utime - before.ru_stime, output


def objective(output):
    found = re.search(r"(?:Objective value:|Optimal objective) +(\S+)", output)
    return float(found[1]) if found else None


def main():
    here = os.path.dirname(os.path.dirname(os.path.abspath(__file__)))
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--host", default=os.path.join(here, "build/release/bin/karnd18"))
    parser.add_argument("--runs", type=int, default=5)
    parser.add_argument("files", nargs="*")
    options = parser.parse_args()
    print(f"{'model':<16}{'karst':>10}{'clp':>10}{'ratio':>8}   objective")
    with tempfile.TemporaryDirectory() as folder:
        files = [os.path.abspath(name) for name in options.files]
        if not files:
            for name, (make, *sizes) in MODELS.items():
                files.append(os.path.join(folder, name + ".mps"))
                write(files[-1], *make(*sizes, random.Random(1)))
        with open(os.path.join(folder, "KARST.CNF"), "w") as settings:
            settings.write("MXMEMB= 1024\nTERSEO= 1\n")
        for file in files:
            best = [float("inf")] * 2
            for _ in range(options.runs):
                own, output = run([os.path.abspath(options.host)], folder, f"FRMPS {file}\nGO\nQUIT\n")
                other, reference = run(["clp", file], folder)
                best = [min(best[0], own), min(best[1], other)]
            values = [objective(output), objective(reference)]
            same = None not in values and abs(values[0] - values[1]) <= 1e-6 * (1 + abs(values[1]))
            print(f"{os.path.basename(file)[:-4]:<16}{best[0]:>10.3f}{best[1]:>10.3f}{best[0] / best[1]:>8.2f}   "
                  f"{values[0]}{'' if same else f' instead of {values[1]}'}", flush=True)


if __name__ == "__main__":
    main()
