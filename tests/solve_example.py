#!/usr/bin/env python3
"""solve_example.py HOST MODEL: solves a model file and compares the objective with the one that the model's
comment "Optimal objective: NUMBER" names. A model that is right gives rise to no warning, and its title isn't lost
in a comment that lacks its end."""

import re
import subprocess
import sys

host, model = sys.argv[1:]
with open(model) as file:
    text = file.read()
expected = re.search(r"Optimal objective: ([-+.\dE]+)", text)
title = re.search(r"^ *TITLE +(.*);", text, re.MULTILINE)
run = subprocess.run([host, model], stdin=subprocess.DEVNULL, capture_output=True, text=True)
printed = re.search(r"Objective value: +(\S+)", run.stdout)
if "Warning:" in run.stdout:
    sys.exit(f"warns of a model that is right:\n{run.stdout}")
if title and "Slack or Surplus" in run.stdout and title[1] not in run.stdout:
    sys.exit(f"the title is missing:\n{run.stdout}")
if run.returncode or not expected or not printed or abs(float(printed[1]) - float(expected[1])) > 1e-6 * max(
        1, abs(float(expected[1]))):
    sys.exit(f"expected objective {expected and expected[1]}, exit code 0; got exit code {run.returncode} and\n"
             f"{run.stdout}{run.stderr}")
