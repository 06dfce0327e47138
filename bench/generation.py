#!/usr/bin/env python3
"""How generating a model grows with its size.

Writes each model for some sizes, has karnd18 generate and solve it, and prints for each stage its seconds and the
memory in use at its end. The last column is what `glpsol --check` (Debian's glpk-utils) needs to generate the same
model, for comparison; the program is given a minute.

    bench/generation.py [--host build/release/bin/karnd18] [--model NAME] [SIZE ...]
"""
import argparse
import os
import random
import re
import shutil
import subprocess
import tempfile
import time

STAGES = [
    ("compile", "Compiling model"),
    ("analyse", "Structural analysis"),
    ("scalarize", "Scalarizing model"),
    ("matrix", "Generating nonzero matrix"),
    ("solve", "Solving"),
]


def transport(size):
    """Every place ships to every place."""
    return f"""
SETS:
  PLACES /1..{size}/;
  LINKS(PLACES, PLACES): COST, SHIP;
ENDSETS
CALC:
  @FOR(LINKS(I, J): COST(I, J) = 1 + @ABS(I - J));
ENDCALC
MIN = @SUM(LINKS: COST * SHIP);
@FOR(PLACES(I): @SUM(PLACES(J): SHIP(I, J)) <= 20);
@FOR(PLACES(J): @SUM(PLACES(I): SHIP(I, J)) >= 10);
""", f"""param n := {size};
set P := 1..n;
param cost{{i in P, j in P}} := 1 + abs(i - j);
var ship{{P, P}} >= 0;
minimize total: sum{{i in P, j in P}} cost[i,j] * ship[i,j];
s.t. supply{{i in P}}: sum{{j in P}} ship[i,j] <= 20;
s.t. demand{{j in P}}: sum{{i in P}} ship[i,j] >= 10;
end;
"""


def network(size):
    """A sparse network: four arcs a node. What flows in flows out."""
    chance = random.Random(size)
    arcs = {(i, i % size + 1) for i in range(1, size + 1)}
    while len(arcs) < 4 * size:
        arcs.add((chance.randint(1, size), chance.randint(1, size)))
    rows = "\n".join(f"{i} {j} {chance.randint(1, 20)}" for i, j in sorted(arcs))
    return f"""
SETS:
  NODES /1..{size}/: GAIN;
  ARCS(NODES, NODES): COST, FLOW;
ENDSETS
DATA:
  GAIN = 0;
  ARCS, COST =
{rows};
ENDDATA
CALC:
  GAIN(1) = 10;
  GAIN({size}) = -10;
ENDCALC
MIN = @SUM(ARCS: COST * FLOW);
@FOR(NODES(I): @SUM(ARCS(I, J): FLOW(I, J)) - @SUM(ARCS(J, I): FLOW(J, I)) = GAIN(I));
""", f"""param n := {size};
set N := 1..n;
set A, dimen 2;
param cost{{A}};
param gain{{i in N}} := if i = 1 then 10 else if i = n then -10 else 0;
var flow{{A}} >= 0;
minimize total: sum{{(i,j) in A}} cost[i,j] * flow[i,j];
s.t. balance{{i in N}}: sum{{(i,j) in A}} flow[i,j] - sum{{(j,i) in A}} flow[j,i] = gain[i];
data;
param : A : cost :=
{rows};
end;
"""


def production(size):
    """Products by period: stocks carry over, machines are shared."""
    return f"""
SETS:
  PRODUCTS /1..{size}/: PRICE;
  PERIODS /1..50/;
  PLAN(PRODUCTS, PERIODS): DEMAND, MAKE, STOCK;
ENDSETS
CALC:
  @FOR(PRODUCTS(P): PRICE(P) = 1 + @MOD(P, 7));
  @FOR(PLAN(P, T): DEMAND(P, T) = @MOD(3 * P + 5 * T, 11));
ENDCALC
MIN = @SUM(PLAN(P, T): PRICE(P) * MAKE(P, T) + 0.1 * STOCK(P, T));
@FOR(PLAN(P, T) | T #GT# 1: STOCK(P, T - 1) + MAKE(P, T) >= DEMAND(P, T) + STOCK(P, T));
@FOR(PLAN(P, T) | T #EQ# 1: MAKE(P, T) >= DEMAND(P, T) + STOCK(P, T));
@FOR(PERIODS(T): @SUM(PRODUCTS(P): MAKE(P, T)) <= 6 * {size});
""", f"""param n := {size};
set P := 1..n;
set T := 1..50;
param price{{p in P}} := 1 + p mod 7;
param demand{{p in P, t in T}} := (3 * p + 5 * t) mod 11;
var make{{P, T}} >= 0;
var stock{{P, T}} >= 0;
minimize total: sum{{p in P, t in T}} (price[p] * make[p,t] + 0.1 * stock[p,t]);
s.t. later{{p in P, t in T: t > 1}}: stock[p,t-1] + make[p,t] >= demand[p,t] + stock[p,t];
s.t. first{{p in P}}: make[p,1] >= demand[p,1] + stock[p,1];
s.t. machines{{t in T}}: sum{{p in P}} make[p,t] <= 6 * n;
end;
"""


def squares(size):
    """The weights of 40 factors that miss the observations least. glpsol, which has no squares, adds up the misses."""
    return f"""
SETS:
  FACTORS /1..40/: WEIGHT;
  OBSERVATIONS /1..{size}/: SEEN;
  TABLE(OBSERVATIONS, FACTORS): PART;
ENDSETS
CALC:
  @FOR(TABLE(I, J): PART(I, J) = @MOD(I * J * J, 101) / 100);
  @FOR(OBSERVATIONS(I): SEEN(I) = @MOD(7 * I, 103));
ENDCALC
MIN = @SUM(OBSERVATIONS(I): (SEEN(I) - @SUM(FACTORS(J): PART(I, J) * WEIGHT(J)))^2);
""", f"""param n := {size};
set F := 1..40;
set O := 1..n;
param part{{i in O, j in F}} := ((i * j * j) mod 101) / 100;
param seen{{i in O}} := (7 * i) mod 103;
var weight{{F}} >= 0;
minimize total: sum{{i in O}} (seen[i] - sum{{j in F}} part[i,j] * weight[j]);
end;
"""


MODELS = {transport: [100, 300, 1000], network: [1000, 10000, 100000], production: [500, 5000],
          squares: [5000, 50000]}


def memory(pid):
    """Megabytes that a process holds; 0 when it has ended."""
    try:
        with open(f"/proc/{pid}/status") as status:
            found = re.search(r"VmRSS:\s+(\d+)", status.read())
    except OSError:
        found = None
    return int(found[1]) / 1024 if found else 0


def run_karst(host, folder, text):
    """When each stage started, with the memory in use then."""
    with open(os.path.join(folder, "KARST.CNF"), "w") as settings:
        settings.write("MXMEMB= 4096\nNTHRDS= 0\n")
    with open(os.path.join(folder, "session"), "w") as session:
        session.write(f"SET TERSEO 1\nMODEL:{text}END\nGO\nQUIT\n")
    environment = dict(os.environ, KARST_18_CNF_FILE=os.path.join(folder, "KARST.CNF"))
    started = []
    with open(session.name) as typed:
        process = subprocess.Popen(["stdbuf", "-oL", host], stdin=typed, stdout=subprocess.PIPE, text=True,
                                   env=environment, cwd=folder)
    for line in process.stdout:
        for stage, text in STAGES:
            if text in line and stage not in (s[0] for s in started):
                started.append((stage, time.perf_counter(), memory(process.pid)))
        if len(started) == len(STAGES):
            process.kill()  # the solve is another matter
            break
    process.wait()
    return started


def run_comparison(folder, text):
    if shutil.which("glpsol") is None:
        return "-"
    name = os.path.join(folder, "model.mod")
    with open(name, "w") as model:
        model.write(text)
    command = ["/usr/bin/time", "-f", "%e %M", "timeout", "60", "glpsol", "--check", "-m", name]
    done = subprocess.run(command, stdout=subprocess.DEVNULL, stderr=subprocess.PIPE, text=True)
    if done.returncode != 0:
        return "over a minute" if done.returncode == 124 else "failed"
    seconds, kilobytes = done.stderr.split()[-2:]
    return f"{float(seconds):.2f} s {int(kilobytes) / 1024:.0f} MB"


def main():
    here = os.path.dirname(os.path.dirname(os.path.abspath(__file__)))
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--host", default=os.path.join(here, "build/release/bin/karnd18"))
    parser.add_argument("--model", choices=[model.__name__ for model in MODELS])
    parser.add_argument("sizes", nargs="*", type=int)
    options = parser.parse_args()
    for model, usual in MODELS.items():
        if options.model not in (None, model.__name__):
            continue
        print(f"{model.__name__:<11}" + "".join(f"{stage:>16}" for stage, _ in STAGES[:-1]) +
              f"{'generated in':>16}{'glpsol --check':>18}")
        for size in options.sizes or usual:
            with tempfile.TemporaryDirectory() as folder:
                text, comparison = model(size)
                started = run_karst(os.path.abspath(options.host), folder, text)
                cells = []
                for (_, begin, _), (_, end, megabytes) in zip(started, started[1:]):
                    cells.append(f"{end - begin:.2f} s {megabytes:.0f} MB")
                generated = started[-1][1] - started[1][1]
                print(f"{size:<11}" + "".join(f"{cell:>16}" for cell in cells) + f"{generated:>14.2f} s" +
                      f"{run_comparison(folder, comparison):>18}", flush=True)


if __name__ == "__main__":
    main()
