#!/usr/bin/env python3
"""Solves the test problems for nonlinear programs that W. Hock and K. Schittkowski published in 1981.

Prints for each model of bench/hock_schittkowski/ (or those named) the objective, how many iterations it took and the
seconds of computing, and marks those that miss the published objective. Not there: 13, whose optimum any tolerance
moves, 47, 55 and 108, where a local search may end elsewhere, 87, whose objective jumps, 70, and numbers that the
collection leaves out.

    bench/nonlinear.py [--host build/release/bin/karnd18] [NUMBER ...]
"""
import argparse
import re
import resource
import subprocess
import sys
from pathlib import Path

TOLERANCE = 1e-5  # the published objectives have that many digits


def solve(host, model):
    """What karnd18 prints for a model, and the seconds of computing."""
    before = resource.getrusage(resource.RUSAGE_CHILDREN)
    try:
        text = subprocess.run([host, model], stdin=subprocess.DEVNULL, capture_output=True, text=True, timeout=60).stdout
    except subprocess.TimeoutExpired:
        text = ""
    after = resource.getrusage(resource.RUSAGE_CHILDREN)
    return text, after.ru_utime + after.ru_stime - before.ru_utime - before.ru_stime


def main():
    root = Path(__file__).resolve().parent.parent
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--host", default=root / "build/release/bin/karnd18")
    parser.add_argument("numbers", nargs="*", type=int)
    options = parser.parse_args()

    missed, total = 0, 0.0
    print("  no.       objective       published  iterations  seconds")
    for model in sorted((root / "bench/hock_schittkowski").glob("*.kst")):
        if options.numbers and int(model.stem) not in options.numbers:
            continue
        published = float(re.search(r"Optimal objective: ([-+.\dE]+)", model.read_text(), re.IGNORECASE)[1])
        text, seconds = solve(options.host, model)
        objective = re.search(r"Objective value: +(\S+)", text)
        iterations = re.search(r"Total solver iterations: +(\d+)", text)
        met = objective and abs(float(objective[1]) - published) <= TOLERANCE * max(1, abs(published))
        missed += not met
        total += seconds
        print(f"{model.stem:>5}{objective[1] if objective else '-':>16}{published:16.8g}"
              f"{iterations[1] if iterations else '-':>12}{seconds:9.2f}{'' if met else '  missed'}")
    print(f"{missed} missed, {total:.1f} seconds")
    sys.exit(missed > 0)


if __name__ == "__main__":
    main()
