#!/usr/bin/env python3
"""solve_manual.py HOST PAGE: tries what a page of the manual shows. In its code blocks
  ``` karst     is a model; its comment "Optimal objective: NUMBER" must be true, and nothing warns of it. A
                 model without one is followed by what it prints
  ``` report    are lines that the model before it prints
  ``` fault     is a model with a mistake, whose message follows as a report
  ``` FILE.EXT  is a file that the models after it read
In the text `EXPRESSION` is NUMBER must be true."""

import re
import subprocess
import sys
import tempfile
from pathlib import Path

host, page = Path(sys.argv[1]).resolve(), Path(sys.argv[2])
faults, printed = [], ""


def words(line):
    return " ".join(line.split())


def print_of(text, folder):
    Path(folder, "model.kst").write_text(text)
    return subprocess.run([host, "model.kst"], cwd=folder, stdin=subprocess.DEVNULL, capture_output=True, text=True)


with tempfile.TemporaryDirectory() as folder:
    blocks = re.findall(r"^``` ?(\S*)\n(.*?)^```$", page.read_text(), re.M | re.S)
    for (kind, text), following in zip(blocks, [kind for kind, _ in blocks[1:]] + [""]):
        if kind == "karst":
            run = print_of(text, folder)
            printed = run.stdout
            expected = re.search(r"Optimal objective: ([-+.\dE]+)", text)
            found = re.search(r"Objective value: +(\S+)", printed)
            if "Warning:" in printed or run.returncode or expected and (
                    not found or abs(float(found[1]) - float(expected[1])) > 1e-6 * max(1, abs(float(expected[1])))):
                faults.append(f"{text}\nexit code {run.returncode}, prints\n{printed}{run.stderr}")
            if not expected and following != "report":
                faults.append(f"{text}\nstates no answer")
        elif kind == "fault":
            printed = print_of(text, folder).stdout
        elif kind == "report":
            lines = {words(line) for line in printed.splitlines()}
            faults += [f"nothing prints: {line}" for line in text.splitlines() if words(line) not in lines | {""}]
        elif "." in kind:
            Path(folder, kind).write_text(text)
    for expression, value in re.findall(r"`([^`]+)` is (-?\d+(?:\.\d+)?)\b", page.read_text()):
        printed = print_of(f"MODEL:\nCALC: @WRITE('<', {expression}, '>'); ENDCALC\nEND\n", folder).stdout
        if f"<{value}>" not in printed:
            faults.append(f"{expression} is not {value}:\n{printed}")
sys.exit("\n".join(faults) or 0)
