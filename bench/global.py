#!/usr/bin/env python3
"""Solves published nonconvex problems with the global solver, and checks what it proves.

Prints for each model of bench/global/ (or those named) its variables, the objective, the bound, the published
optimum, how many parts the search looked at and its seconds. "proved" stands where the solver claims the global
optimum, "WRONG" where what it claims isn't the published one.

    bench/global.py [--host build/release/bin/karnd18] [--seconds 60] [--threads 0] [NAME ...]
"""
import argparse
import re
import subprocess
import sys
from pathlib import Path

TOLERANCE = 1e-4  # many published optima have no more digits

SESSION = """SET TERSEO 0
SET GLOBAL 1
SET NTHRDS {threads}
SET TIMLIM {seconds}
TAKE {file}
GO
QUIT
"""


def solve(host, file, options):
    session = SESSION.format(threads=options.threads, seconds=options.seconds, file=file)
    try:
        return subprocess.run([host], input=session, capture_output=True, text=True, errors="replace",
                              timeout=options.seconds + 30).stdout
    except subprocess.TimeoutExpired:
        return ""


def number(text, label):
    found = re.search(label + r": +(\S+)", text)
    return float(found[1]) if found else None


def main():
    root = Path(__file__).resolve().parent.parent
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--host", default=root / "build/release/bin/karnd18")
    parser.add_argument("--seconds", type=int, default=60)
    parser.add_argument("--threads", type=int, default=0, help="0 = all cores")
    parser.add_argument("names", nargs="*")
    options = parser.parse_args()

    proved, wrong, total = 0, 0, 0.0
    models = [file for file in sorted((root / "bench/global").glob("*.kst"))
              if not options.names or file.stem in options.names]
    print(f"{'problem':<26}{'variables':>9}{'objective':>16}{'bound':>16}{'published':>16}{'steps':>9}{'seconds':>9}")
    for file in models:
        published = float(re.search(r"Optimal objective: ([-+.\dE]+)", file.read_text(), re.IGNORECASE)[1])
        text = solve(options.host, file, options)
        objective, bound = number(text, "Objective value"), number(text, "Objective bound")
        seconds = number(text, "Elapsed runtime seconds")
        claims = "Global optimal solution found" in text
        met = objective is not None and abs(objective - published) <= TOLERANCE * max(1, abs(published))
        verdict = "proved" if claims and met else "WRONG" if claims or "No feasible" in text else ""
        proved += verdict == "proved"
        wrong += verdict == "WRONG"
        total += seconds or options.seconds
        cells = [number(text, "Total variables"), objective, bound, published, number(text, "Extended solver steps")]
        columns = "".join(f"{'-' if cell is None else format(cell, '.8g'):>{width}}"
                          for cell, width in zip(cells, (9, 16, 16, 16, 9)))
        print(f"{file.stem:<26}{columns}{seconds or 0:9.2f}  {verdict}", flush=True)
    print(f"{proved} of {len(models)} proved, {wrong} wrong, {total:.0f} seconds")
    sys.exit(wrong > 0)


if __name__ == "__main__":
    main()
