#!/usr/bin/env python3
"""random_stochastic.py HOST [FIRST COUNT]: random models of planning under uncertainty must have the optimum of the
ordinary model in which every scenario is written out."""

import itertools
import random
import re
import subprocess
import sys
import tempfile

METHODS = ["SET SPMTHD 1", "SET SPMTHD 2"]


def total(terms, value_of):
    """Terms are coefficients with names; value_of gives what stands for a name."""
    return " + ".join(f"({coefficient})*{value_of(name)}" for coefficient, name in terms) or "0"


class Table:
    """Outcomes of the random variables of one stage."""

    def __init__(self, pick, stage):
        self.stage = stage
        self.randoms = [f"D{stage}_{i}" for i in range(pick.randint(1, 2))]
        weights = [pick.randint(1, 4) for _ in range(pick.randint(2, 3))]
        self.outcomes = [(w / sum(weights), [pick.randint(2, 30) for _ in self.randoms]) for w in weights]

    def declare(self):
        yield " ".join(f"@SPSTGRNDV({self.stage}, {name});" for name in self.randoms)
        yield f"@SPTABLESHAPE('T{self.stage}', {len(self.outcomes)}, {len(self.randoms)});"
        for probability, values in self.outcomes:
            yield f"@SPTABLEOUTC('T{self.stage}', {', '.join(map(repr, [probability, *values]))});"
        yield f"@SPTABLEINST('T{self.stage}', 'I{self.stage}'); @SPTABLERNDV('I{self.stage}', {', '.join(self.randoms)});"


def write_out(goal, worth, rows, decisions, tables):
    """The ordinary model: every decision has a copy for each past that may be known when it is taken."""
    stage_of = {name: stage for name, stage, _ in decisions}
    objective, written = [], {}
    for path in itertools.product(*(range(len(table.outcomes)) for table in tables)):
        values, probability = {}, 1
        for table, outcome in zip(tables, path):
            probability *= table.outcomes[outcome][0]
            values |= zip(table.randoms, table.outcomes[outcome][1])

        def known(text):
            return re.sub(r"(?<![@#\w])[A-Z]\w*", lambda name: str(values[name[0]]) if name[0] in values else
                          "_".join([name[0], *map(str, path[:stage_of[name[0]]])]), text)

        objective.append(f"{probability!r} * ({known(worth)})")
        written |= dict.fromkeys(known(row) for row in rows)
    return [f"{goal}({' + '.join(objective)});", *written]


def staged_model(pick, bends=False):
    """Who runs short pays for it, so that every plan is possible."""
    tables = [Table(pick, stage) for stage in range(1, pick.randint(2, 3))]
    decisions, costs, rows, prices = [], [], [], []
    for stage in range(len(tables) + 1):
        own = [f"X{stage}_{i}" for i in range(pick.randint(1, 2))]
        decisions += [(name, stage, bends or pick.random() < 0.2) for name in own]
        costs += [(pick.randint(-3, 9), name) for name in own]
        if stage == 0:
            continue
        randoms = tables[stage - 1].randoms
        prices.append(f"{pick.randint(0, 2) / 10} * {randoms[0]} * {own[0]}")
        for row in range(pick.randint(1, 2)):
            short = f"Y{stage}_{row}"
            decisions.append((short, stage, False))
            costs.append((pick.randint(10, 30), short))
            terms = [(pick.randint(-1, 4), name) for name, _, _ in decisions if name[0] == "X"] + [(1, short)]
            rows.append(f"{total(terms, str)} + {pick.choice([0, 0.1])} * {randoms[0]} * X0_0 >= {pick.choice(randoms)};")
        if bends:
            whole = f"{pick.randint(1, 3)} * {pick.choice([name for name, _, integer in decisions if integer])}"
            other = f"{pick.randint(1, 3)} * {pick.choice(decisions)[0]}"
            demand, size = pick.choice(randoms), pick.randint(2, 9)
            prices.append(f"{size} * " + pick.choice([
                f"@SMAX(0, {demand} - {whole} - {other})", f"@ABS({demand} - {other})",
                f"@IF({whole} #GT# {size}, {demand}, 0)", f"@IF({whole} #LE# {demand}, {other}, {size})",
                f"@SMIN({demand}, {whole} + {other})", f"@FLOOR(({whole} + {demand}) / {size})"]))
    goal = pick.choice(["MIN = ", "MAX = - "])
    worth = " + ".join([total(costs, str), *prices])
    rows += [f"{name} <= {15 if name[0] == 'X' else 999};" + f" @GIN({name});" * integer for name, _, integer in decisions]
    model = [f"{goal}({worth});", *rows]
    for name, stage, _ in decisions:
        model.append(f"@SPSTGVAR({stage}, {name});")
    for table in tables:
        model += table.declare()
    return model, write_out(goal, worth, rows, decisions, tables)


def bent_model(pick):
    return staged_model(pick, bends=True)


def chance_model(pick):
    """Rows that hold often enough, or not too often. For a price the plan may miss that."""
    seldom = pick.random() < 0.3
    table = Table(pick, 1)
    names = ["X", "Y"]
    costs = [(pick.randint(1, 9), name) for name in names]
    rows = [([(pick.randint(1, 4), name) for name in names], demand) for demand in table.randoms]
    probability = pick.choice([0.3, 0.5, 0.7, 0.9])
    weight = pick.choice([0, 0, 40])
    goal, relation = ("MAX = -", "<=") if seldom else ("MIN = ", ">=")
    charge = "-" if seldom else "+"
    worth = f"-({total(costs, str)})" if seldom else total(costs, str)
    model = [f"{goal}({worth}); X <= 40; Y <= 40;", "@SPSTGVAR(0, X); @SPSTGVAR(0, Y);",
             f"@SPCHANCE('C', '{relation}', {probability}{f', {weight}' * (weight > 0)});", *table.declare()]
    for number, (terms, demand) in enumerate(rows):
        model += [f"[R{number}] {total(terms, str)} >= {demand};", f"@SPCHANCE('C', R{number});"]
    written = [f"{goal}({worth}) {charge} {weight} * MISSED; X <= 40; Y <= 40;"]
    left = []
    for outcome, (chance, values) in enumerate(table.outcomes):
        left.append(f"{chance!r} * Z{outcome}")
        written.append(f"@BIN(Z{outcome});")
        if not seldom:
            written += [f"{total(terms, str)} + {value} * Z{outcome} >= {value};" for (terms, _), value in zip(rows, values)]
            continue
        for row, ((terms, _), value) in enumerate(zip(rows, values)):
            written.append(f"@BIN(F{outcome}_{row}); {total(terms, str)} + 999 * F{outcome}_{row} <= {value * (1 - 1e-5) + 999};")
        written.append(f"{' + '.join(f'F{outcome}_{row}' for row in range(len(rows)))} + Z{outcome} >= 1;")
    written.append(f"{' + '.join(left)} - {'MISSED' if weight else '0'} <= {(probability if seldom else 1 - probability) + 1e-9};")
    return model, written


def objectives(host, models):
    script = "\n".join(["TERS", *models, ""])
    with tempfile.TemporaryDirectory() as folder:
        run = subprocess.run([host], cwd=folder, input=script, capture_output=True, text=True, timeout=100)
    return [float(value) for value in re.findall(r"Objective value: +(\S+)", run.stdout)], run.stdout


def main(host, first=1, count=60):
    cases, script = [], []
    for number in range(int(first), int(first) + int(count)):
        pick = random.Random(number)
        stochastic, written = pick.choice([chance_model, staged_model, bent_model])(pick)
        texts = ["\n".join(["MODEL:", *lines, "END"]) for lines in (stochastic, written)]
        cases.append((number, *texts))
        script += [METHODS[number % 2], texts[0], "GO", texts[1], "GO"]
    found, printed = objectives(host, script)
    if len(found) != 2 * len(cases):
        sys.exit(f"{len(found)} of {2 * len(cases)} models are solved:\n{printed}")
    for (number, text, written), planned, enumerated in zip(cases, found[::2], found[1::2]):
        if abs(planned - enumerated) > 1e-5 * max(1, abs(enumerated)):
            sys.exit(f"Model {number}: {planned}, written out {enumerated}\n{text}\n{written}")


if __name__ == "__main__":
    main(*sys.argv[1:])
