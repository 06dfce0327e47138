#!/usr/bin/env python3
"""same_reports.py HOST CLOCK MODEL...: solves each model on machines that seem to be faster and slower, and with
several threads. Each time the report has to be the same, to the last digit.

CLOCK is the library that makes a program's clocks run at another speed. Beside the models, some of whole numbers are
made at random."""

import concurrent.futures
import os
import pathlib
import re
import subprocess
import sys
import tempfile

sys.path.append(str(pathlib.Path(__file__).resolve().parent.parent / "bench"))
import integer_families as families  # noqa: E402

SESSION = "SET TERSEO 0\nSET NTHRDS {threads}\n{command} {file}\nGO\nQUIT\n"
host, clock, *models = sys.argv[1:]


def report(file, threads, speed):
    command = "FRMPS" if file.endswith(".mps") else "TAKE"
    run = subprocess.run([host], input=SESSION.format(threads=threads, command=command, file=file),
                         capture_output=True, text=True, timeout=100,
                         env=os.environ | {"LD_PRELOAD": clock, "CLOCK_SPEED": speed, "OMP_WAIT_POLICY": "passive"})
    return re.sub(r"(?m)^.*(Elapsed runtime|Generator memory).*$", "", run.stdout)


def differences(file):
    for threads, speeds in ((1, ("0.2", "10")), (4, ("10",))):
        first = report(file, threads, "1")
        for speed in speeds:
            other = report(file, threads, speed)
            if other != first:
                yield (f"{file}, {threads} threads, clock {speed} times as fast:\n"
                       + "\n".join(f"- {a}\n+ {b}" for a, b in zip(first.splitlines(), other.splitlines()) if a != b))


with tempfile.TemporaryDirectory() as folder:
    kinds = [families.lot_sizing, families.facilities_weak, families.knapsacks, families.assignment]
    models += [str(families.write_family(kind, 1, pathlib.Path(folder))) for kind in kinds]
    with concurrent.futures.ThreadPoolExecutor(4) as pool:
        found = [text for texts in pool.map(lambda file: list(differences(file)), models) for text in texts]
if found:
    sys.exit("\n\n".join(found))
