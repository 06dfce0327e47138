#!/usr/bin/env python3
"""How fast plans for many scenarios are found, beside the bare solver on the model that writes all of them out.

Prints for models of several kinds the seconds that karnd18 needs with one thread and with several, those of Debian's
clp (package coinor-clp) for the written-out model, and the optimum, which must be the same.

    bench/scenarios.py [--host build/release/bin/karnd18] [--threads 8] [--written-out 1000] [SCENARIOS ...]
"""
import argparse
import os
import re
import subprocess
import tempfile
import time

from staged_models import KINDS


def run(command, text, pattern, folder):
    """Seconds on the clock, and the number found in the output."""
    start = time.perf_counter()
    output = subprocess.run(command, input=text, capture_output=True, text=True, cwd=folder).stdout
    found = re.search(pattern, output)
    return time.perf_counter() - start, float(found[1]) if found else float("nan")


def main():
    here = os.path.dirname(os.path.dirname(os.path.abspath(__file__)))
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--host", default=os.path.join(here, "build/release/bin/karnd18"))
    parser.add_argument("--threads", type=int, default=os.cpu_count())
    parser.add_argument("--written-out", type=int, default=1000, help="the most scenarios for clp")
    parser.add_argument("scenarios", nargs="*", type=int, default=[1000, 27000])
    options = parser.parse_args()
    print(f"{'model':10}{'scenarios':>10}{'1 thread':>12}{f'{options.threads} threads':>12}{'clp':>12}{'optimum':>14}")
    with tempfile.TemporaryDirectory() as folder:
        for name, kind in KINDS.items():
            for scenarios in options.scenarios:
                model = kind(scenarios)
                print(f"{name:10}{scenarios:10}", end="", flush=True)
                optima = []
                for threads in (1, options.threads):
                    session = f"SET TERSEO 1\nSET NTHRDS {threads}\nSET SPEXPV 0\n{model.karst_text()}\nGO\nQUIT\n"
                    seconds, optimum = run([os.path.abspath(options.host)], session, r"Objective value: +(\S+)", folder)
                    optima.append(optimum)
                    print(f"{seconds:12.2f}", end="", flush=True)
                if scenarios <= options.written_out:
                    with open(os.path.join(folder, "all.mps"), "w") as file:
                        model.write_out(file)
                    seconds, optimum = run(["clp", "all.mps"], None, r"Optimal objective +(\S+)", folder)
                    optima.append(optimum if model.goal == "MIN" else -optimum)
                    print(f"{seconds:12.2f}", end="")
                else:
                    print(f"{'':12}", end="")
                same = max(optima) - min(optima) <= 1e-6 * abs(optima[0])
                print(f"{optima[0]:14.7g}{'' if same else f' or {optima[1:]}'}", flush=True)


if __name__ == "__main__":
    main()
