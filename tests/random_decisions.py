#!/usr/bin/env python3
"""random_decisions.py HOST [FIRST COUNT]: random models of a few whole numbers, with bends, jumps, products, gaps and
sets, have the optimum that trying all values finds."""

import itertools
import math
import random
import subprocess
import sys
import tempfile

from other_solvers import optimum

MEMBERS = 3
INDEXED = [f"U({i})" for i in range(1, MEMBERS + 1)]
PLAIN = ["X", "Y"]

# What an operation makes of its arguments' values.
OPERATIONS = {
    "({} + {})": lambda a, b: a + b,
    "({} - {})": lambda a, b: a - b,
    "({}) * {}": lambda a, b: a * b,
    "({})^2": lambda a: a * a,
    "@ABS({})": abs,
    "@SIGN({})": lambda a: (a > 0) - (a < 0),
    "@SMAX({}, {}, 1)": lambda a, b: max(a, b, 1),
    "@SMIN({}, {})": min,
    "@MOD({}, 3)": lambda a: a - 3 * math.floor(a / 3),
    "@FLOOR({} / 2)": lambda a: math.trunc(a / 2),
    "@INT({} / 2)": lambda a: math.floor(a / 2),
    "({} #GE# {})": lambda a, b: a >= b,
    "@IF({} #EQ# 1, {}, {})": lambda a, b, c: b if a == 1 else c,
}
LOOPS = {
    "@SUM(S(I) | I #NE# 2: I*U(I))": lambda u: u[0] + 3 * u[2],
    "@MAX(S: U)": max,
    "@MIN(S(I): U(I) + I)": lambda u: min(u[0] + 1, u[1] + 2, u[2] + 3),
    "@PROD(S: U + 1)": lambda u: (u[0] + 1) * (u[1] + 1) * (u[2] + 1),
}
# Declarations of a variable, and the values that they leave it.
KINDS = {
    "@BIN({0});": [0, 1],
    "@BND(0, {0}, 3);": [0, 1, 2, 3],
    "@BND(-2.5, {0}, 1.5);": [-2, -1, 0, 1],
    "@FREE({0}); {0} <= 2; {0} >= -2;": [-2, -1, 0, 1, 2],
    "@SEMIC(2, {0}, 4);": [0, 2, 3, 4],
}


def nonzero(u):
    return [i for i, value in enumerate(u) if value != 0]


SETS = {
    "@FOR(S: @SOS1('SET', U));": lambda u: len(nonzero(u)) <= 1,
    "@FOR(S: @SOS2('SET', U));": lambda u: not nonzero(u) or nonzero(u)[-1] - nonzero(u)[0] <= 1,
    "@FOR(S: @CARD('SET', U)); @CARD('SET', 2);": lambda u: len(nonzero(u)) <= 2,
    "@FOR(S: @ALLDIFF('SET', U)); @ALLDIFF('SET', -3, 4);": lambda u: len(set(u)) == len(u),
}


def expression(pick, depth):
    """Its text, and its value as a function of a point."""
    if depth == 0 or pick.random() < 0.1:
        name = pick.choice(INDEXED + PLAIN)
        return name, lambda point: point[name]
    if pick.random() < 0.15:
        text, loop = pick.choice(list(LOOPS.items()))
        return text, lambda point: loop([point[name] for name in INDEXED])
    form, operation = pick.choice(list(OPERATIONS.items()))
    parts = [expression(pick, depth - 1) for _ in range(form.count("{}"))]
    return form.format(*(text for text, _ in parts)), lambda point: operation(*(value(point) for _, value in parts))


def random_model(pick):
    """Its text and its best value, None when it has no solution."""
    least = pick.random() < 0.5
    text, objective = expression(pick, 3)
    lines = [f"SETS: S/1..{MEMBERS}/: U, UNUSED; ENDSETS", f"{'MIN' if least else 'MAX'} = {text} + 0*(X + Y + @SUM(S: U));"]
    tests = []
    for _ in range(pick.randint(0, 3)):
        text, value = expression(pick, 2)
        relation, limit = pick.choice(["<=", ">=", "="]), pick.randint(0, 4)
        lines.append(f"{text} {relation} {limit};")
        holds = {"<=": lambda a, b: a <= b, ">=": lambda a, b: a >= b, "=": lambda a, b: a == b}[relation]
        tests.append(lambda point, value=value, limit=limit, holds=holds: holds(value(point), limit))
    domains = {}
    for name in INDEXED + PLAIN:
        form, domains[name] = pick.choice(list(KINDS.items()))
        lines.append(f"@GIN({name}); {form.format(name)}")
    if pick.random() < 0.3:
        text, keeps = pick.choice(list(SETS.items()))
        lines.append(text)
        tests.append(lambda point: keeps([point[name] for name in INDEXED]))
    points = (dict(zip(domains, values)) for values in itertools.product(*domains.values()))
    found = [objective(point) for point in points if all(test(point) for test in tests)]
    return "\n".join(["MODEL:", *lines, "END"]), (min if least else max)(found, default=None)


def main(host, first=1, count=60):
    for number in range(int(first), int(first) + int(count)):
        pick = random.Random(number)
        model, expected = random_model(pick)
        settings = pick.choice(["", "SET GLOBAL 1\n", "SET SUBOUT 0\n"])
        with tempfile.TemporaryDirectory() as folder:
            printed = subprocess.run([host], cwd=folder, input=f"{settings}{model}\nGO\nQUIT\n", capture_output=True,
                                     text=True, timeout=60, check=False).stdout
        if "Contains the fixed variable" in printed:  # sets want their members free
            continue
        found = optimum(printed, "Objective value:") if "Global optimal" in printed else None
        if (found is None) != (expected is None) or (found is not None and abs(found - expected) > 1e-5 * max(1, abs(expected))):
            sys.exit(f"Model {number}: {found}, not {expected}\n{settings}{model}\n{printed}")


if __name__ == "__main__":
    main(*sys.argv[1:])
