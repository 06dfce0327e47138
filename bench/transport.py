#!/usr/bin/env python3
"""How generating a model grows with its size.

Writes a transport model for 100 x 100, 300 x 300 and 1000 x 1000 places (or the sizes given), has karnd18 generate
and solve it, and prints for each stage its seconds and the memory in use at its end. The last column is what
`glpsol --check` (Debian's glpk-utils) needs to generate the same model, for comparison.

    bench/transport.py [--host build/release/bin/karnd18] [SIZE ...]
"""
import argparse
import os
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
    ("end", "optimal solution found"),
]

MODEL = """SET TERSEO 1
MODEL:
SETS:
  PLACES /1..{n}/;
  LINKS(PLACES, PLACES): COST, SHIP;
ENDSETS
CALC:
  @FOR(LINKS(I, J): COST(I, J) = 1 + @ABS(I - J));
ENDCALC
MIN = @SUM(LINKS: COST * SHIP);
@FOR(PLACES(I): @SUM(PLACES(J): SHIP(I, J)) <= 20);
@FOR(PLACES(J): @SUM(PLACES(I): SHIP(I, J)) >= 10);
END
GO
QUIT
"""

COMPARISON = """param n := {n};
set P := 1..n;
param cost{{i in P, j in P}} := 1 + abs(i - j);
var ship{{P, P}} >= 0;
minimize total: sum{{i in P, j in P}} cost[i,j] * ship[i,j];
s.t. supply{{i in P}}: sum{{j in P}} ship[i,j] <= 20;
s.t. demand{{j in P}}: sum{{i in P}} ship[i,j] >= 10;
end;
"""


def memory(pid):
    """Megabytes that a process holds."""
    with open(f"/proc/{pid}/status") as status:
        return int(re.search(r"VmRSS:\s+(\d+)", status.read())[1]) / 1024


def run_karst(host, folder, size):
    with open(os.path.join(folder, "KARST.CNF"), "w") as settings:
        settings.write("MXMEMB= 4096\nNTHRDS= 0\n")
    environment = dict(os.environ, KARST_18_CNF_FILE=os.path.join(folder, "KARST.CNF"),
                       GLIBC_TUNABLES="glibc.malloc.hugetlb=1")  # as the command ./karst sets it
    process = subprocess.Popen(["stdbuf", "-oL", host], stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True,
                               env=environment, cwd=folder)
    process.stdin.write(MODEL.format(n=size))
    process.stdin.close()
    started = []  # stage, time, memory
    for line in process.stdout:
        for stage, text in STAGES:
            if text in line and stage not in (s[0] for s in started):
                started.append((stage, time.perf_counter(), memory(process.pid)))
    process.wait()
    return started


def run_comparison(folder, size):
    if shutil.which("glpsol") is None:
        return "-"
    name = os.path.join(folder, "model.mod")
    with open(name, "w") as model:
        model.write(COMPARISON.format(n=size))
    command = ["/usr/bin/time", "-f", "%e %M", "glpsol", "--check", "-m", name]
    done = subprocess.run(command, stdout=subprocess.DEVNULL, stderr=subprocess.PIPE, text=True)
    seconds, kilobytes = done.stderr.split()[-2:]
    return f"{float(seconds):.2f} s {int(kilobytes) / 1024:.0f} MB"


def main():
    here = os.path.dirname(os.path.dirname(os.path.abspath(__file__)))
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--host", default=os.path.join(here, "build/release/bin/karnd18"))
    parser.add_argument("sizes", nargs="*", type=int, default=[100, 300, 1000])
    options = parser.parse_args()
    print("places " + "".join(f"{stage:>18}" for stage, _ in STAGES[:-1]) + f"{'generated in':>18}{'glpsol --check':>20}")
    for size in options.sizes:
        with tempfile.TemporaryDirectory() as folder:
            started = run_karst(os.path.abspath(options.host), folder, size)
            cells = []
            for (_, begin, _), (_, end, megabytes) in zip(started, started[1:]):
                cells.append(f"{end - begin:.2f} s {megabytes:.0f} MB")
            generated = sum(end[1] - begin[1] for begin, end in zip(started, started[1:-1]))
            print(f"{size:<7}" + "".join(f"{cell:>18}" for cell in cells) + f"{generated:>16.2f} s" +
                  f"{run_comparison(folder, size):>20}", flush=True)


if __name__ == "__main__":
    main()
