#!/usr/bin/env python3
"""random_programs.py HOST [FIRST COUNT]: writes random models twice, in KARST's language and in Python. Their sets get
members and lose them between loops, choices, procedures and submodels; in the end both must have the same members and
figures. Prices prove each solution."""

import collections
import itertools
import math
import random
import re
import subprocess
import sys
import tempfile
import textwrap
from pathlib import Path

LOW, HIGH = -4, 6
ANSWER = 3  # to every question
COMPARISONS = [("#LT#", "<"), ("#LE#", "<="), ("#EQ#", "=="), ("#NE#", "!="), ("#GE#", ">=")]


class Wrong(Exception):
    pass


def same(what, printed, expected):
    if abs(printed - expected) > 1e-6 * max(1, abs(expected)):
        raise Wrong(f"{what} is {printed}, not {expected}")


class Set:
    """Members are tuples of positions in primitive sets; each has a figure, A, and a variable, X."""

    def __init__(self, number, parents, size):
        self.name, self.figure, self.variable, self.parents = f"S{number}", f"A{number}", f"X{number}", parents
        self.size = math.prod(parent.size for parent in parents) if parents else size
        self.width = sum(parent.width for parent in parents) or 1
        self.parts = list(elements([(self, ("V1", "V2", "V3")[:self.width])]))[1:]
        self.condition = "True"  # for its members
        self.grows = False  # or shrinks; then no set is made of it

    def lines(self, name, price=False):
        at = "IJH"[:self.width]
        return lines(name, element(self.name, at)[0], at, price)


def element(name, at):
    return f"{name}({','.join(at)})", f"{name}[{','.join(at)},]"


def elements(near):
    """Members that indices name: those of the loops around, and their parts in the parent sets."""
    for each, at in near:
        yield each, at
        for parent in each.parents:
            yield parent, at[:parent.width]
            at = at[parent.width:]


def lines(name, loop, at, price=False):
    """Writes a line for each member: the name with its positions, the value, and perhaps its price."""
    (value, _), comma = element(name, at), ", ',', "
    more = f", ' ', @DUAL({value})" if price else ""
    return f"@WRITEFOR({loop}: '{name}(', {comma.join(at)}, ') ', {value}{more}, @NEWLINE(1));"


def indented(text):
    return textwrap.indent(text, "  ")


class Program:
    """Most methods give a text in both languages. Near are the sets of the loops around, with their indices."""

    def __init__(self, pick):
        self.pick, self.sets, self.submodels, self.procedures, self.numbers = pick, [], [], [], itertools.count(1)
        self.files, self.text, self.python = {}, [], {"solved": []}
        self.do("DATA: K = 2; ENDDATA", "K = 2")
        for size in 3, *pick.sample([0, 2, 17, 20], 2):
            self.declare([], size)
        self.near = [(self.sets[0], ("1",))]
        for step in [self.derive] * 3 + pick.choices([self.calculate, self.fill, self.empty, self.submodel,
                                                      self.procedure, self.derive], [6, 1, 1, 1, 1, 1], k=12):
            step()

    def do(self, text, python=""):
        self.text.append(text)
        exec(python, self.python)

    # Sets and their members

    def derive(self):
        parents = self.pick.choices([each for each in self.sets if not each.grows and each.width < 3], k=2)
        if math.prod(parent.size for parent in parents) > 400 or sum(parent.width for parent in parents) > 3:
            parents.pop()
        self.declare(parents)

    def members(self, each):
        """What its parents and its condition give."""
        if not each.parents:
            return [(place + 1,) for place in range(each.size)]
        loops = " ".join(f"for {','.join(at)}, in {parent.name}" for parent, at in each.parts)
        return eval(f"[({''.join(index + ',' for _, at in each.parts for index in at)}) {loops} if {each.condition}]",
                    self.python)

    def declare(self, parents, size=0):
        """Members follow from the parents, perhaps under a condition, are listed, or come from a file or later."""
        pick, each, given = self.pick, Set(len(self.sets) + 1, parents, size or 18), ""
        members, way = self.members(each) if parents or size else [], pick.choice(["all", "some", "list", "file"])
        if size and way != "file":
            given = f"/1..{size}/"
        elif parents and way == "some":
            (test, python), first = ("V1 #NE# 2", "V1 != 2"), 1
            if members:
                (test, python), first = self.condition(each.parts, 0), members[0][0]
            given, each.condition = f" | {test} #OR# V1 #EQ# {first}".replace("V", "&"), f"{python} or V1 == {first}"
            members = self.members(each)
        elif parents and way == "list" and members:
            members = pick.sample(members, pick.randint(1, min(len(members), 30)))
            given = f"/{', '.join(' '.join(map(str, one)) for one in members)}/"
        each.grows = bool(parents and members) and pick.random() < 0.5
        name = element(each.name, [parent.name for parent in parents])[0] if parents else each.name
        self.do(f"SETS: {name}{given}: {each.figure}, {each.variable}; ENDSETS",
                f"{each.name}, {each.figure} = [], {{}}")
        self.sets.append(each)
        self.give(each, members, way == "file")

    def give(self, each, members, file):
        """Figures for all members; or some members come from a file, with their figures."""
        if file and each.parents:
            members = self.pick.sample(members, self.pick.randint(min(len(members), 1), len(members)))
        figures = {one: self.pick.randint(0, 4) for one in members}
        asked = self.pick.choice(members) if members and not file and self.pick.random() < 0.2 else None
        words = " ".join("?" if one == asked else str(figure) for one, figure in figures.items())
        text = f"DATA: {each.figure} = {words}; ENDDATA"
        figures.update({asked: ANSWER} if asked else {})
        if file:
            name = f"{each.name}_{next(self.numbers)}.txt"
            self.files[name] = "".join(f"{' '.join(map(str, one))} {figure}\n" for one, figure in figures.items())
            text = f"CALC: {each.name}, {each.figure} = @TEXT('{name}'); ENDCALC"
        if members:
            self.do(text, f"{each.name}, {each.figure} = {members}, {figures}")

    def fill(self):
        """Members for a set that had none, and for those made of it."""
        for each in self.sets:
            if not each.grows and not self.python[each.name]:
                file = each.condition == "True" and self.pick.random() < 0.4
                if not each.parents and not file:
                    self.do(f"CALC: {each.name} = 1..{each.size}; ENDCALC")
                self.give(each, self.members(each), file)

    def empty(self):
        """A set loses its members, and may get others."""
        if grown := [each for each in self.sets if each.grows]:
            each = self.pick.choice(grown)
            self.do(f"CALC: @NULLSET({each.name}); ENDCALC", f"{each.name}.clear()")
            if each.condition == "True" and self.pick.random() < 0.7:
                self.give(each, self.members(each), file=True)

    # Expressions

    def element(self, near):
        return self.pick.choice(list(elements(near)))

    def data(self, near, depth=1):
        pick = self.pick
        if depth and pick.random() < 0.2:
            (loop, passes, test), within = self.loop(near)
            text, python = self.data(within, 0)
            return f"@SUM({loop}: {text})", f"sum({python} {passes} if {test})"
        if depth and pick.random() < 0.5:
            (a, x), (b, y) = self.data(near, depth - 1), self.data(near, depth - 1)
            return pick.choice([(f"({a} + {b})", f"({x} + {y})"), (f"({a} - {b})", f"({x} - {y})"),
                                (f"@MOD({a} * {b}, 7)", f"({x} * {y} % 7)"), (f"@SMAX({a}, -{b})", f"max({x}, -{y})")])
        each, at = self.element(near)
        number, index, counted = pick.choice(["0.5", "1", "2", "3", "17"]), pick.choice(at), pick.choice(self.sets).name
        return pick.choice([("K", "K"), (f"@SIZE({counted})", f"len({counted})"), *2 * [(number, number)],
                            *2 * [(index, index)], *2 * [element(each.figure, at)]])

    def condition(self, near, depth=1):
        pick = self.pick
        if depth and pick.random() < 0.4:
            (a, x), (b, y) = self.condition(near, depth - 1), self.condition(near, depth - 1)
            return pick.choice([(f"({a}) #AND# ({b})", f"({x} and {y})"), (f"({a}) #OR# ({b})", f"({x} or {y})"),
                                (f"#NOT# ({a})", f"(not {x})")])
        (a, x), (b, y), (relation, python) = self.data(near, 0), self.data(near, depth), pick.choice(COMPARISONS)
        return f"{a} {relation} {b}", f"({x} {python} {y})"

    def loop(self, near):
        """How a loop begins; its passes and their condition in Python; what is near in it."""
        pick, room = self.pick, max(3, 5000 // math.prod(each.size for each, _ in near))
        each = pick.choice([each for each in self.sets if each.size <= room])
        at = [f"{letter}{len(near)}" for letter in "IJH"[:each.width]]
        passes, tied = f"for {','.join(at)}, in {each.name}", "True"
        if near[1:] and pick.random() < 0.3:  # an index of a loop around stays as it is
            place, outer = pick.randrange(each.width), pick.choice(pick.choice(near[1:])[1])
            tied, at[place] = f"{at[place]} == {outer}", outer
        within = [*near, (each, tuple(at))]
        test, python = self.condition(within) if pick.random() < 0.7 else ("", "True")
        return (element(each.name, at)[0] + f" | {test}" * bool(test), passes, f"{tied} and {python}"), within

    # Statements

    def block(self, near, depth=0):
        return map("\n".join, zip(*(self.statement(near, depth) for _ in range(self.pick.choice([1, 2])))))

    def statement(self, near, depth):
        passes = math.prod(each.size for each, _ in near)
        kinds = [self.scalar, self.figure, self.figure, self.rank]
        kinds += [self.each, self.each, self.choice, self.again] if depth < 3 else []
        kinds += [self.insert] if any(each.grows for each in self.sets) else []
        kinds += [self.call] if self.procedures and passes <= 60 else []
        kinds += [self.solve] if self.submodels and passes <= 9 else []
        return self.pick.choice(kinds)(near, depth)

    def calculate(self):
        text, python = self.block(self.near)
        self.do(f"CALC:\n{text}\nENDCALC", python)

    def scalar(self, near, _):
        text, python = self.data(near)
        return f"K = @MOD({text}, 9);", f"K = {python} % 9"

    def figure(self, near, _):
        (text, python), (each, at) = self.data(near), self.element(near[-1:])
        left, place = element(each.figure, at)
        return f"{left} = @MOD({text}, 5);", f"{place} = {python} % 5"

    def rank(self, *_):
        each = self.pick.choice(self.sets)
        return f"{each.figure} =\n  @RANK(-{each.figure});", (
            f"{each.figure}.update((one, place + 1) for place, one in "
            f"enumerate(sorted({each.name}, key=lambda one: -{each.figure}[one])))")

    def insert(self, near, _, but=""):
        """A new member, unless the set has it. The set isn't in a certain text."""
        fit = [each for each in self.sets if each.grows and not re.search(rf"\b{each.name}\b", but)]
        if not fit:
            return "", ""
        each, at, figure = self.pick.choice(fit), (), self.pick.randint(0, 4)
        for parent in each.parents:
            at += self.pick.choice([tuple(map(str, self.pick.choice(self.python[parent.name]))),
                                    *(place for other, place in elements(near) if other is parent)])
        (text, python), one = element(each.figure, at), ",".join(at)
        return (f"@IFC(#NOT# @IN({each.name}, {one}): @INSERT({each.name}, {one}); {text} = {figure};);",
                f"if ({one},) not in {each.name}: {each.name}.append(({one},)); {python} = {figure}")

    def procedure(self):
        """It changes the element that it is given."""
        name, (text, python), (more, value) = f"P{next(self.numbers)}", self.block(self.near, 1), self.data(self.near)
        self.do(f"PROCEDURE {name}(E):\n{text}\nE = @MOD(E + {more}, 5);\nENDPROCEDURE",
                f"def {name}(figures, one):\n  global K\n{indented(python)}\n"
                f"  figures[one] = (figures[one] + {value}) % 5")
        self.procedures.append(name)

    def call(self, near, _):
        name, (each, at) = self.pick.choice(self.procedures), self.element(near)
        return f"{name}({element(each.figure, at)[0]});", f"{name}({each.figure}, ({','.join(at)},))"

    def each(self, near, depth):
        (loop, passes, test), within = self.loop(near)
        (text, python), (last, leaves) = self.block(within, depth + 1), self.condition(within)
        if self.pick.random() < 0.2:
            text, python = f"{text}\n@IFC({last}: @BREAK;);", f"{python}\nif {leaves}: break"
        return f"@FOR({loop}:\n{text}\n);", f"{passes}:\n  if {test}:\n{indented(indented(python))}"

    def choice(self, near, depth):
        (test, holds), (a, x), (b, y) = self.condition(near), self.block(near, depth + 1), self.block(near, depth + 1)
        return f"@IFC({test}:\n{a}\n@ELSE\n{b}\n);", f"if {holds}:\n{indented(x)}\nelse:\n{indented(y)}"

    def again(self, near, depth):
        (text, python), (test, holds), count = self.block(near, depth + 1), self.condition(near), next(self.numbers)
        return (f"N{count} = 0;\n@WHILE(N{count} #LT# 2: N{count} = N{count} + 1;\n{text}\n@IFC({test}: @BREAK;);\n);",
                f"for _ in range(2):\n{indented(python)}\n  if {holds}: break")

    # Submodels

    def linear(self, near):
        """A sum of variables; in Python, their factors."""
        ((loop, passes, test), within), (times, factor) = self.loop(near), self.data(near)
        (weight, heavy), (many, at) = self.data(within), within[-1]
        (one, here), (other, there) = self.element(near), self.element(within)
        return (f"{times} * {element(one.variable, here)[0]} + "
                f"@SUM({loop}: {weight} * {element(many.variable, at)[0]} - {element(other.variable, there)[0]})",
                f"[(('{one.variable}', {','.join(here)}), {factor})] + [term {passes} if {test} for term in "
                f"((('{many.variable}', {','.join(at)}), {heavy}), (('{other.variable}', {','.join(there)}), -1))]")

    def submodel(self):
        """Maximises or minimises within rows that hold where all variables are 0."""
        name, sign, (aim, aims) = f"M{next(self.numbers)}", self.pick.choice([1, -1]), self.linear(self.near)
        (loop, passes, test), within = self.loop(self.near)
        (row, factors), (limit, room), (_, at) = self.linear(within), self.data(within), within[-1]
        used = [each for each in self.sets if f"{each.variable}(" in aim + row]
        text = f"""SUBMODEL {name}:
  [{name}AIM] {'MAX' if sign > 0 else 'MIN'} = {aim};
  @FOR({loop}: [{name}ROW] {row} <= @ABS({limit}) + 1);
  {' '.join(f"@FOR({each.name}: @BND({LOW}, {each.variable}, {HIGH}));" for each in used)}
ENDSUBMODEL
PROCEDURE SHOW{name}:
  @WRITE('SOLVED', @NEWLINE(1), 'STATUS() ', @STATUS(), @NEWLINE(1), 'AIM() ', {name}AIM, @NEWLINE(1));"""
        self.do("\n".join([text, *(each.lines(each.variable, price=True) for each in used),
                           lines(f"{name}ROW", loop, at, price=True), "ENDPROCEDURE"]), f"""def {name}():
  rows = {{('{name}ROW', {','.join(at)}): ({factors}, abs({room}) + 1) {passes} if {test}}}
  variables = [{', '.join(f"*(('{each.variable}', *one) for one in {each.name})" for each in used)}]
  solved.append(('{name}', {sign}, {aims}, rows, variables))""")
        self.submodels.append((name, text))

    def solve(self, near, _):
        """Shows the solution after a set that it doesn't depend on has got a member."""
        name, text = self.pick.choice(self.submodels)
        between, python = self.insert(near, _, but=text)
        return f"@SOLVE({name});\n{between}\nSHOW{name};", f"{name}()\n{python}"

    def check(self, host):
        """Compares what the host prints."""
        model = [*self.text, "CALC:", "@WRITE('END', @NEWLINE(1), 'K() ', K, @NEWLINE(1));",
                 *(each.lines(each.figure) for each in self.sets), "ENDCALC"]
        typed = "\n".join(["SET TERSEO 2", "MODEL:", *model, "END", "GO", *20 * [str(ANSWER)], "QUIT", ""])
        with tempfile.TemporaryDirectory() as folder:
            for name, text in self.files.items():
                (Path(folder) / name).write_text(text)
            run = subprocess.run([host], cwd=folder, input=typed, capture_output=True, text=True, timeout=60, check=False)
        parts = re.split("^(?:SOLVED|END)$", re.sub(r"A\d+\([^)]*\) \?\n", "", run.stdout), flags=re.M)[1:]
        if len(parts) != len(self.python["solved"]) + 1 or run.stderr:
            raise Wrong(run.stdout + run.stderr)
        *solutions, last = [{(name, *map(int, re.findall(r"\d+", at))): [float(value) for value in values.split()]
                             for name, at, values in re.findall(r"^(\w+)\((.*?)\) (.+)$", part, re.M)}
                            for part in parts]
        for solution, shown in zip(self.python["solved"], solutions):
            prove(shown, *solution)
        figures = {("K",): self.python["K"], **{(each.figure, *one): self.python[each.figure][one]
                                                for each in self.sets for one in self.python[each.name]}}
        if list(last) != list(figures):
            raise Wrong(f"The members are {list(last)}, not {list(figures)}")
        for name, figure in figures.items():
            same(name, *last[name], figure)


def prove(shown, name, sign, aim, rows, variables):
    """Prices prove that no solution is better than the one shown, for these factors and limits of rows."""
    same(f"status of {name}", *shown["STATUS",], 0)
    same(f"objective of {name}", *shown["AIM",], sum(factor * shown[x][0] for x, factor in aim))
    costs = collections.Counter()
    for x, factor in aim:
        costs[x] -= sign * factor
    for row, (factors, limit) in rows.items():
        slack, price = shown[row]
        same(f"slack of {row}", slack, limit - sum(factor * shown[x][0] for x, factor in factors))
        if slack < -1e-6 or price < -1e-6 or slack * price > 1e-5:
            raise Wrong(f"{row}: slack {slack}, price {price}")
        for x, factor in factors:
            costs[x] += price * factor
    for x in variables:
        value, cost = shown[x]
        same(f"reduced cost of {x}", cost, costs[x])
        if not LOW <= value <= HIGH or (value > LOW and cost > 1e-6) or (value < HIGH and cost < -1e-6):
            raise Wrong(f"{name}: {x} = {value}, reduced cost {cost}")


def main(host, first=1, count=40):
    for number in range(int(first), int(first) + int(count)):
        program = Program(random.Random(number))
        try:
            program.check(host)
        except Wrong as wrong:
            sys.exit("\n".join([f"Program {number}: {wrong}", *program.text]))


if __name__ == "__main__":
    main(*sys.argv[1:])
