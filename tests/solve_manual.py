#!/usr/bin/env python3
"""solve_manual.py HOST PAGE: tries what a page of the manual shows. In its code blocks
  ``` karst     is a model; its comment "Optimal objective: NUMBER" must be true, if it has one, and
                 nothing warns of it
  ``` report    are lines that the model before it prints
  ``` FILE.EXT  is a file that the models after it read"""

import re
import subprocess
import sys
import tempfile
from pathlib import Path

host, page = Path(sys.argv[1]).resolve(), Path(sys.argv[2])
faults, printed = [], ""


def words(line):
    return " ".join(line.split())


with tempfile.TemporaryDirectory() as folder:
    for kind, text in re.findall(r"^``` ?(\S*)\n(.*?)^```$", page.read_text(), re.M | re.S):
        if kind == "karst":
            Path(folder, "model.kst").write_text(text)
            run = subprocess.run([host, "model.kst"], cwd=folder, stdin=subprocess.DEVNULL, capture_output=True, text=True)
            printed = run.stdout
            expected = re.search(r"Optimal objective: ([-+.\dE]+)", text)
            found = re.search(r"Objective value: +(\S+)", printed)
            if "Warning:" in printed or run.returncode or expected and (
                    not found or abs(float(found[1]) - float(expected[1])) > 1e-6 * max(1, abs(float(expected[1])))):
                faults.append(f"{text}\nexit code {run.returncode}, prints\n{printed}{run.stderr}")
        elif kind == "report":
            lines = {words(line) for line in printed.splitlines()}
            faults += [f"nothing prints: {line}" for line in text.splitlines() if words(line) not in lines | {""}]
        elif "." in kind:
            Path(folder, kind).write_text(text)
sys.exit("\n".join(faults) or 0)
