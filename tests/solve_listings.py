#!/usr/bin/env python3
"""solve_listings.py HOST MODEL: what GEN, VECTOR, DUAL and XDETEQ list of a model file is a model again, with the
same optimum. A form that can't show the model says so."""

import re
import subprocess
import sys
import tempfile
from pathlib import Path

REFUSALS = {
    "GEN": None,
    "VECTOR": "Command disregarded.",
    "DUAL": "Dual models may only be generated for linear programs.",
    "XDETEQ": "The model is not a stochastic program.",
}


def run(host, folder, commands):
    script = "".join(command + "\n" for command in commands)
    return subprocess.run([Path(host).resolve()], cwd=folder, input=script, capture_output=True, text=True, timeout=50).stdout


def answer(printed):
    """The optimum, or why there is none."""
    value = re.findall(r"Objective value: +(\S+)", printed)
    return float(value[-1]) if value else re.findall(r"(?:No|Unbounded|Feasible) .*", printed)[-1:] or printed


def same(a, b):
    numbers = isinstance(a, float) and isinstance(b, float)
    return abs(a - b) <= 1e-5 * max(1, abs(a)) if numbers else a == b


def difference(host, model, folder, options=()):
    """What a listing does differently from the model, if anything."""
    listings = [part for form in REFUSALS for part in (f"DIVERT {form}.TXT", form, "RVRT")]
    expected = answer(run(host, folder, [*options, model, "GO", *listings]))
    for form, refusal in REFUSALS.items():
        text = Path(folder, form + ".TXT").read_text()
        if refusal and refusal in text:
            continue
        listed = re.sub(r"(?m)^ *\d+\]", "", text)
        solved = answer(run(host, folder, [*options, listed, "GO"]))
        if not same(expected, solved):
            return f"{form}: expected {expected}, got {solved} from\n{text}"
    return None


if __name__ == "__main__":
    with tempfile.TemporaryDirectory() as directory:
        sys.exit(difference(sys.argv[1], Path(sys.argv[2]).read_text(), directory))
