#!/usr/bin/env python3
"""How many small integer problems are solved in a minute, beside the bare solver.

Takes the example models of Debian's glpk-utils and coinor-libcoinutils-dev and some random ones of each of the
integer_families (or the MPS files given), has highs (from scripts/install_highs.sh, or Debian 13's package) and karnd18
solve each, and prints for both the seconds and the optimum, or "-" where it wasn't proved.

    bench/integer.py [--host build/release/bin/karnd18] [--seconds 60] [--threads 1] [--family NAME] [--each 3] [FILE ...]
"""
import argparse
import itertools
import os
import pathlib
import re
import subprocess
import tempfile
import time

from integer_families import FAMILIES, write_family

GLPK = pathlib.Path("/usr/share/doc/glpk-utils/examples")
COIN = pathlib.Path("/usr/share/coin/Data/Sample")
DATA = {"sudoku": "sudoku.dat", "misp": "misp1.dat"}  # of models that don't hold their own

SESSION = """SET TERSEO 1
SET NTHRDS {threads}
SET TIMLIM {seconds}
FRMPS {file}
GO
QUIT
"""

# A model without an objective has no value to show.
SOLVED = r"(?s)Global optimal.*?Objective value: +(\S+)|Feasible solution found\.\s+Infeasibilities"


def translate(model, target):
    """Writes a GLPK model as an MPS file; false when that takes too long or the model needs a database."""
    command = ["glpsol", "--check", "-m", model, "--wfreemps", target]
    if model.stem in DATA:
        command += ["-d", GLPK / DATA[model.stem]]
    try:
        done = subprocess.run(command, cwd=model.parent, stdout=subprocess.DEVNULL, timeout=30)
    except subprocess.TimeoutExpired:
        return False
    return done.returncode == 0 and target.exists()


def is_integer(file):
    return re.search(r"'MARKER'|^ (BV|LI|UI) ", file.read_text(errors="replace"), re.MULTILINE) is not None


def problems(folder):
    for model in sorted(GLPK.glob("*.mod")):
        target = folder / (model.stem + ".mps")
        if translate(model, target):
            yield target
    yield from sorted(COIN.glob("*.mps"))


def random_problems(folder, name, each):
    for family in FAMILIES:
        if name in (None, family.__name__):
            yield from (write_family(family, seed, folder) for seed in range(1, each + 1))


def run(command, text, pattern, seconds, folder):
    """Seconds used, and the optimum if it was proved: 0 where any solution is one."""
    start = time.perf_counter()
    try:
        done = subprocess.run(command, input=text, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True,
                              errors="replace", cwd=folder, timeout=seconds + 30)
        found = re.search(pattern, done.stdout)
    except subprocess.TimeoutExpired:
        found = None
    return time.perf_counter() - start, float(found[1] or 0) if found else None


def main():
    here = pathlib.Path(__file__).resolve().parent.parent
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--host", type=pathlib.Path, default=here / "build/release/bin/karnd18")
    parser.add_argument("--seconds", type=int, default=60)
    parser.add_argument("--threads", type=int, default=1)
    parser.add_argument("--family", choices=[family.__name__ for family in FAMILIES], help="only random ones of it")
    parser.add_argument("--each", type=int, default=3)
    parser.add_argument("files", nargs="*", type=pathlib.Path)
    options = parser.parse_args()
    solved, used = [0, 0], [0.0, 0.0]
    print(f"{'problem':<24}{'highs':>26}{'karnd18':>26}")
    with tempfile.TemporaryDirectory() as name:
        folder = pathlib.Path(name)
        (folder / "options").write_text(f"threads={options.threads}\nmip_rel_gap=0\n")
        examples = [] if options.family else problems(folder)
        for file in options.files or itertools.chain(examples, random_problems(folder, options.family, options.each)):
            file = file.resolve()
            if not is_integer(file):
                continue
            session = SESSION.format(threads=options.threads, seconds=options.seconds, file=file)
            highs = ["highs", file, "--options_file", "options", "--time_limit", str(options.seconds)]
            runs = [run(highs, None, r"Status +Optimal\n +Primal bound +(\S+)", options.seconds, folder),
                    run([options.host.resolve()], session, SOLVED, options.seconds, folder)]
            cells = ""
            for i, (seconds, optimum) in enumerate(runs):
                cells += f"{seconds:>9.2f} s {'-' if optimum is None else format(optimum, '.8g'):>15}"
                solved[i] += optimum is not None
                used[i] += seconds
            print(f"{file.stem:<24}{cells}", flush=True)
    print(f"{'proved':<24}" + "".join(f"{s:>9.0f} s {n:>15}" for s, n in zip(used, solved)))


if __name__ == "__main__":
    main()
