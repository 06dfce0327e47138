#!/usr/bin/env python3
"""random_programs.py HOST [FIRST COUNT]: random calculations that change data and solve submodels on their way. Data
must be what the same steps give here; each solution is proved by its prices."""

import random
import re
import subprocess
import sys
import tempfile

PLANTS = [(1,), (2,), (3,)]
LOW, HIGH = -4, 6
COMPARISONS = {"#LT#": lambda a, b: a < b, "#GE#": lambda a, b: a >= b, "#NE#": lambda a, b: a != b}
NUMBER = r"(-?[\d.]+(?:e[-+]\d+)?)"


class Wrong(Exception):
    pass


def element(name, *indices):
    return f"{name}({','.join(map(str, indices))})"


def data(pick, indices, depth=1):
    """The text of an expression of data, and its value as a function of all figures and indices."""
    if depth == 0 or pick.random() < 0.3:
        kind = pick.choice(["number", "scalar", "plant", "plant", "index"])
        if kind == "number" or (kind == "index" and not indices):
            number = pick.choice([1, 2, 0.5, 3])
            return str(number), lambda p: number
        if kind == "scalar":
            return "K", lambda p: p["K"]
        index = pick.choice(indices + ["2"])
        if kind == "index":
            return index, lambda p: p.get(index, 2)
        return f"A({index})", lambda p: p[element("A", p.get(index, 2))]
    if depth == 1 and pick.random() < 0.3:
        test, holds = condition(pick, indices + ["G", "H"])
        text, value = data(pick, indices + ["G", "H"], 0)
        return (f"@SUM(ROUTE(G, H) | {test}: {text} * B(G, H))",
                lambda p: sum(value(q) * q[element("B", *route)] for route in p["ROUTE"]
                              if holds(q := {**p, "G": route[0], "H": route[1]})))
    (a, left), (b, right) = data(pick, indices, depth - 1), data(pick, indices, depth - 1)
    return pick.choice([
        (f"({a} + {b})", lambda p: left(p) + right(p)),
        (f"({a} - {b})", lambda p: left(p) - right(p)),
        (f"@MOD({a} * {b}, 7)", lambda p: left(p) * right(p) % 7),
        (f"@SMAX({a}, -{b})", lambda p: max(left(p), -right(p))),
    ])


def condition(pick, indices):
    (a, left), (b, right) = data(pick, indices, 0), data(pick, indices, 0)
    relation, holds = pick.choice(list(COMPARISONS.items()))
    return f"{a} {relation} {b}", lambda p: holds(left(p), right(p))


def linear(pick, indices):
    """A sum of variables that is 0 where they are."""
    index, (factor, times) = pick.choice(indices + ["1"]), data(pick, indices)
    (test, holds), (weight, heavy) = condition(pick, ["U", "V"]), data(pick, ["U", "V"])
    return (f"{factor} * X({index}) + @SUM(ROUTE(U, V) | {test}: {weight} * Y(U, V) - X(V))",
            lambda p: times(p) * p[element("X", p.get(index, 1))] +
            sum(heavy(q) * q[element("Y", *route)] - q[element("X", route[1])] for route in p["ROUTE"]
                if holds(q := {**p, "U": route[0], "V": route[1]})))


class Submodel:
    """Maximises or minimises within rows that hold where all variables are 0."""

    def __init__(self, pick, name):
        self.name, self.sign = name, pick.choice([1, -1])
        aim, self.aim = linear(pick, [])
        row, self.row = linear(pick, ["I"])
        limit, self.limit = data(pick, ["I"])
        test, self.holds = condition(pick, ["I"])
        loop = f"PLANT(I) | {test}:"
        self.text = f"""SUBMODEL {name}:
  [{name}AIM] {'MAX' if self.sign > 0 else 'MIN'} = {aim};
  @FOR({loop} [{name}ROW] {row} <= @ABS({limit}) + 1);
  @FOR(PLANT: @BND({LOW}, X, {HIGH})); @FOR(ROUTE: @BND({LOW}, Y, {HIGH}));
ENDSUBMODEL
PROCEDURE SHOW{name}:
  @WRITE('SOLVED ', @STATUS(), ' ', {name}AIM, @NEWLINE(1));
  @WRITEFOR(PLANT(I): 'X(', I, ') ', X(I), ' ', @DUAL(X(I)), @NEWLINE(1));
  @WRITEFOR(ROUTE(I, J): 'Y(', I, ',', J, ') ', Y(I, J), ' ', @DUAL(Y(I, J)), @NEWLINE(1));
  @WRITEFOR({loop} 'ROW(', I, ') ', {name}ROW(I), ' ', @DUAL({name}ROW(I)), @NEWLINE(1));
ENDPROCEDURE"""

    def check(self, p, printed):
        """Takes over the solution that was printed once its prices prove it."""
        status, aim, shown = printed.pop(0)
        if status != 0:
            raise Wrong(f"{self.name} ended with status {status}")
        names = [name for name in shown if name[0] in "XY"]
        p.update((name, shown[name][0]) for name in names)
        rows = [{"I": i} for (i,) in PLANTS if self.holds({**p, "I": i})]
        same("objective", aim, self.aim(p))
        for row in rows:
            slack, price = shown[element("ROW", row["I"])]
            same(f"slack {row}", slack, abs(self.limit({**p, **row})) + 1 - self.row({**p, **row}))
            if slack < -1e-6 or price < -1e-6 or slack * price > 1e-5:
                raise Wrong(f"{self.name}, row {row}: slack {slack}, price {price}")
        for name in names:
            value, cost = shown[name]
            more = {**p, name: value + 1}
            price = sum(shown[element("ROW", row["I"])][1] * (self.row({**more, **row}) - self.row({**p, **row}))
                        for row in rows)
            same(f"reduced cost of {name}", cost, price - self.sign * (self.aim(more) - self.aim(p)))
            if not LOW <= value <= HIGH or (value > LOW and cost > 1e-6) or (value < HIGH and cost < -1e-6):
                raise Wrong(f"{self.name}: {name} = {value}, reduced cost {cost}")


def same(what, printed, expected):
    if abs(printed - expected) > 1e-6 * max(1, abs(expected)):
        raise Wrong(f"{what} is {printed}, not {expected}")


def statement(pick, submodels, depth=0):
    """Its text, and what it does to all figures; solutions come from the list of printed ones."""
    kind = pick.choice(["solve", "solve", "scalar", "plants", "rank", "choice", "again"][:5 if depth > 1 else 7])
    if kind == "solve":
        submodel = pick.choice(submodels)
        return f"@SOLVE({submodel.name});\nSHOW{submodel.name};", submodel.check
    if kind == "scalar":
        text, value = data(pick, [])
        return f"K = @MOD({text}, 9);", lambda p, _: p.update(K=value(p) % 9)
    if kind == "plants":
        (text, value), (test, holds) = data(pick, ["I"]), condition(pick, ["I"])

        def assign(p, _):
            for (i,) in PLANTS:
                if holds({**p, "I": i}):
                    p[element("A", i)] = value({**p, "I": i}) % 5
        return f"@FOR(PLANT(I) | {test}:\n  A(I) = @MOD({text}, 5));", assign
    if kind == "rank":
        def rank(p, _):
            order = sorted(PLANTS, key=lambda plant: -p[element("A", *plant)])
            p.update((element("A", *plant), place + 1) for place, plant in enumerate(order))
        return "A =\n  @RANK(-A);", rank
    (test, holds), steps = condition(pick, []), [statement(pick, submodels, depth + 1) for _ in range(2)]
    if kind == "choice":
        return (f"@IFC({test}:\n{steps[0][0]}\n@ELSE\n{steps[1][0]}\n);",
                lambda p, printed: steps[0 if holds(p) else 1][1](p, printed))

    def repeat(p, printed):
        for _ in range(2):
            for _, act in steps:
                act(p, printed)
            if holds(p):
                break
    count = f"N{depth}"
    return (f"{count} = 0;\n@WHILE({count} #LT# 2: {count} = {count} + 1;\n{steps[0][0]}\n{steps[1][0]}\n"
            f"@IFC({test}: @BREAK;);\n);", repeat)


def figures(host, model):
    """The solutions and the last data that a model prints."""
    with tempfile.TemporaryDirectory() as folder:
        text = subprocess.run([host], cwd=folder, input=f"SET TERSEO 2\n{model}\nGO\nQUIT\n", capture_output=True,
                              text=True, timeout=60, check=False).stdout
    if "[Error" in text or "DATA" not in text:
        raise Wrong(text)
    *solved, last = re.split(r"^SOLVED |^DATA", text, flags=re.M)[1:]
    solutions = []
    for block in solved:
        status, aim = block.split()[:2]
        shown = re.findall(rf"^(\w+\([\d,]+\)) {NUMBER} {NUMBER}$", block, re.M)
        solutions.append((float(status), float(aim), {name: (float(a), float(b)) for name, a, b in shown}))
    return solutions, {name: float(value) for name, value in re.findall(rf"^(K|A\(\d\)) {NUMBER}$", last, re.M)}


def check(host, pick):
    """What is wrong with a random program, and its text."""
    p = {"K": pick.randint(0, 4), **{element("A", *plant): pick.randint(0, 4) for plant in PLANTS}}
    test, holds = condition(pick, ["&1", "&2"])
    p["ROUTE"] = [(i, j) for (i,) in PLANTS for (j,) in PLANTS if holds({**p, "&1": i, "&2": j}) or i == j]
    p.update((element("B", *route), pick.randint(-2, 3)) for route in p["ROUTE"])
    submodels = [Submodel(pick, name) for name in ("MAKE", "SELL")]
    steps = [statement(pick, submodels) for _ in range(5)]
    model = "\n".join([
        f"MODEL:\nDATA: K = {p['K']}; ENDDATA\nSETS: PLANT/1..3/: X, A;",
        f"  ROUTE(PLANT, PLANT) | {test} #OR# &1 #EQ# &2: B, Y; ENDSETS",
        f"DATA: A = {' '.join(str(p[element('A', *plant)]) for plant in PLANTS)};",
        f"  B = {' '.join(str(p[element('B', *route)]) for route in p['ROUTE'])}; ENDDATA",
        *(submodel.text for submodel in submodels), "CALC:", *(text for text, _ in steps),
        "@WRITE('DATA', @NEWLINE(1), 'K ', K, @NEWLINE(1)); @WRITEFOR(PLANT(I): 'A(', I, ') ', A(I), @NEWLINE(1));",
        "ENDCALC\nEND"])
    try:
        solutions, last = figures(host, model)
        for _, act in steps:
            act(p, solutions)
        for name, value in last.items():
            same(name, value, p[name])
    except Wrong as wrong:
        return f"{wrong}\n{model}"
    return None


def main(host, first=1, count=40):
    for number in range(int(first), int(first) + int(count)):
        if wrong := check(host, random.Random(number)):
            sys.exit(f"Program {number}: {wrong}")


if __name__ == "__main__":
    main(*sys.argv[1:])
