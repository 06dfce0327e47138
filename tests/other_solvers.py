#!/usr/bin/env python3
"""other_solvers.py HOST [MODELS]: other solvers find the optimum of random linear models in the files that SMPS
writes for them, and so does the host when it reads them back."""

import random
import re
import subprocess
import sys
import tempfile
from pathlib import Path

NUMBER = r"\s*([-+]?[\d.]+(?:[Ee][-+]?\d+)?)"
SEED = 5


def limits(r, name, kinds):
    """Statements that give a variable its kind and its limits."""
    kind = r.choice(kinds)
    low = r.choice([-20, -7.5, -2, 0, 0, 1.5])
    high = low + r.choice([0, 3, 10.25, 40])
    return {
        "plain": f"{name} <= {r.randint(1, 30)};",
        "free": f"@FREE({name}); {name} >= {low}; {name} <= {high};",
        "between": f"@BND({low}, {name}, {high});",
        "whole": f"@GIN({name}); @BND({round(low)}, {name}, {round(high)});",
        "counted": f"@GIN({name}); {name} <= {r.randint(1, 30) + 0.5};",
        "binary": f"@BIN({name});",
    }[kind]


def model(r, kinds):
    columns = [f"STORE({i})" for i in range(1, r.randint(2, 5))] + r.sample(["X", "QUANTITYTOSEND", "E5", "RHS"], 2)
    members = sum(c.startswith("STORE") for c in columns)

    def terms():
        chosen = r.sample(columns, r.randint(1, len(columns)))
        return " + ".join(f"{r.choice([-3, -1, 0.1, 1, 2.5, 7])}*{c}" for c in chosen).replace("+ -", "- ")

    lines = [f"SETS: PLANT/1..{members}/: STORE; ENDSETS"]
    title = r.choice(["", "TITLE Plan 2026;", "TITLE Sugar;"])
    constant = r.choice(["", " + 10", " - 3.25"])
    lines += [title, f"{r.choice(['', '[GAIN]'])} {r.choice(['MAX', 'MIN'])} = {terms()}{constant};"]
    for row in range(r.randint(1, 4)):
        name = r.choice(["", f"[ROW{row}]", f"[A_ROW_WITH_A_LONG_NAME{row}]"])
        lines.append(f"{name} {terms()} {r.choice(['<=', '>=', '<=', '='])} {r.choice([-4, 0, 2.5, 12, 30])};")
    return "\n".join(line for line in lines + [limits(r, c, kinds) for c in columns] if line)


def optimum(text, pattern):
    found = re.findall(pattern + NUMBER, text)
    return float(found[-1]) if found else None


def solve(host, folder, lines):
    return subprocess.run([host], cwd=folder, input="\n".join(lines + ["QUIT", ""]), capture_output=True,
                          text=True, timeout=60, check=False).stdout


def by_other(solver, file):
    report = Path(file + ".txt")  # glpsol replaces what stands there, were it a device
    commands = {"clp": ["clp", file, "-solve"], "cbc": ["cbc", file, "-solve"],
                "glpsol": ["glpsol", "--freemps", file, "-o", str(report)]}
    text = subprocess.run(commands[solver], capture_output=True, text=True, timeout=60, check=False).stdout
    if solver == "cbc" and "Objective value:" in text:
        return optimum(text, "Objective value:") if "Optimal solution found" in text else None
    if solver == "glpsol":
        return optimum(report.read_text(), r"Status: +(?:INTEGER )?OPTIMAL\nObjective: .* =")
    return optimum(text, "Optimal - objective value")


def main():
    host, count = sys.argv[1], int(sys.argv[2]) if len(sys.argv) > 2 else 40
    continuous, discrete = ["plain", "free", "between"], ["whole", "counted", "binary"]
    ways = [(continuous, ["clp", "cbc", "glpsol"]), (continuous + discrete, ["cbc", "glpsol"])]
    wrong = solved = 0
    with tempfile.TemporaryDirectory() as folder:
        file = str(Path(folder, "model.mps"))
        for number in range(count):
            kinds, solvers = ways[number % len(ways)]
            text = model(random.Random(SEED + number), kinds)
            Path(file).unlink(missing_ok=True)
            printed = solve(host, folder, ["MODEL:", text, "END", "GO", "SMPS model.mps"])
            if not Path(file).exists():  # nothing is left to solve, or a row can't hold
                continue
            expected = optimum(printed, "Objective value:") if "Global optimal" in printed else None
            solved += expected is not None
            found = {"read back": optimum(solve(host, folder, ["RMPS model.mps", "GO"]), "Objective value:")}
            sign = -1 if "MAX" in text else 1
            for solver in solvers:
                value = by_other(solver, file)
                found[solver] = value if value is None else sign * value
            for who, value in found.items():
                if (value is None) != (expected is None) or (
                        value is not None and abs(value - expected) > 1e-5 * max(1, abs(expected))):
                    wrong += 1
                    print(f"{who}: {value}, not {expected}, model {number}\n{text}\n{Path(file).read_text()}")
    if solved < count / 4:
        sys.exit(f"only {solved} of {count} models have an optimum")
    sys.exit(1 if wrong else 0)


if __name__ == "__main__":
    main()
