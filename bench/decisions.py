#!/usr/bin/env python3
"""How long convex costs with on/off decisions take, beside the best linear form that people write by hand.

Power stations that run or stand still, and portfolios of few assets, as random problems. karnd18 gets the model as it
is; cbc (coinor-cbc) gets each square W^2 as a column above 2*w*W - w^2*Z for 100 values of w, and other costs alike.
Prints seconds and optimum of both, or "-" where it wasn't proved.

    bench/decisions.py [--host build/release/bin/karnd18] [--seconds 60] [--threads 8]
"""
import collections
import math
import random

from beside_cbc import compare, read_options

TANGENTS = 100
FACTORS = 6

# A cost that is 0 at 0: its text, its value and its slope.
Bend = collections.namedtuple("Bend", "text value slope")
SQUARE = Bend("{}^2", lambda w: w * w, lambda w: 2 * w)
POWER = Bend("{}^2.5/15", lambda w: w ** 2.5 / 15, lambda w: w ** 1.5 / 6)
EXPONENTIAL = Bend("(2500*@EXP({}/50) - 2500)", lambda w: 2500 * math.exp(w / 50) - 2500,
                   lambda w: 50 * math.exp(w / 50))


class Problem:
    """Minimises linear and bent costs of columns that are 0 unless their decision is 1."""

    def __init__(self, name, bend=SQUARE):
        self.name, self.bend, self.cost, self.squares, self.rows, self.binaries = name, bend, [], [], [], []

    def row(self, terms, sign, limit):
        self.rows.append((terms, sign, limit))

    def switched(self, column, decision, least, most, weight):
        self.squares.append((weight, column, decision, most))
        self.binaries.append(decision)
        self.row([(1, column), (-most, decision)], "<=", 0)
        self.row([(1, column), (-least, decision)], ">=", 0)

    def free(self, column, terms, most, weight):
        """A square of a sum, which lies between -most and most."""
        self.squares.append((weight, column, None, most))
        self.row([(-1, column)] + terms, "=", 0)

    def model(self):
        squares = [f"{weight!r}*{self.bend.text.format(column)}" for weight, column, _, _ in self.squares]
        free = [f"@FREE({column});" for _, column, decision, _ in self.squares if not decision]
        text = ["MODEL:", "[COST] MIN = " + " + ".join([f"({c!r})*{x}" for c, x in self.cost] + squares) + ";"]
        text += [" + ".join(f"({c!r})*{x}" for c, x in terms) + f" {sign} {limit!r};"
                 for terms, sign, limit in self.rows]
        return "\n".join(text + free + [f"@BIN({z});" for z in self.binaries] + ["END"])

    def linear(self):
        def total(terms):
            return " ".join(f"{c:+.12g} {x}" for c, x in terms)

        areas = [(weight, "A_" + column) for weight, column, _, _ in self.squares]
        text = ["Minimize", "cost: " + total(self.cost + areas), "Subject To"]
        rows = list(self.rows)
        for _, column, decision, most in self.squares:
            for step in range(1 if decision else -TANGENTS, TANGENTS + 1):
                at = most * step / TANGENTS
                slope = self.bend.slope(at)
                foot = slope * at - self.bend.value(at)
                turned = [(foot, decision)] if decision else []
                rows.append(([(1, "A_" + column), (-slope, column)] + turned, ">=", 0 if decision else -foot))
        text += [f"r{i}: {total(terms)} {sign} {limit:.12g}" for i, (terms, sign, limit) in enumerate(rows)]
        text += ["Bounds"] + [f"{column} free" for _, column, decision, _ in self.squares if not decision]
        return "\n".join(text + ["Binaries", " ".join(self.binaries), "End", ""])


def stations(count, hours, choose, bend=SQUARE, name=""):
    problem = Problem(f"{count} stations, {hours} hours{name}", bend)
    most = [choose.randint(6, 20) * 10 for _ in range(count)]
    for i in range(count):
        idle, fuel, bend, start = 2 * most[i] + 100, 16 + 9 * choose.random(), 4 / most[i], 7 * most[i]
        for t in range(hours):
            problem.switched(f"P{i}_{t}", f"U{i}_{t}", most[i] / 4, most[i], bend)
            problem.cost += [(idle, f"U{i}_{t}"), (fuel, f"P{i}_{t}"), (start, f"V{i}_{t}")]
            before = [(1, f"U{i}_{t - 1}")] if t else []
            problem.row([(1, f"V{i}_{t}"), (-1, f"U{i}_{t}")] + before, ">=", 0)
    for t in range(hours):
        demand = round(sum(most) * (0.5 + 0.25 * choose.random()))
        problem.row([(1, f"P{i}_{t}") for i in range(count)], "=", demand)
    return problem


def portfolio(count, few, choose):
    """Returns also hang together, through some factors."""
    problem = Problem(f"{few} of {count} assets")
    gains = [0.02 + 0.15 * choose.random() for _ in range(count)]
    for i in range(count):
        problem.switched(f"W{i}", f"Z{i}", 0.05, 0.4, 2 + 5 * choose.random())
    for k in range(FACTORS):
        problem.free(f"F{k}", [(choose.gauss(0, 1), f"W{i}") for i in range(count)], 1, 1)
    problem.row([(1, f"W{i}") for i in range(count)], "=", 1)
    problem.row([(gain, f"W{i}") for i, gain in enumerate(gains)], ">=", 0.11)
    problem.row([(1, f"Z{i}") for i in range(count)], "<=", few)
    return problem


def main():
    options = read_options(__doc__, threads=8)
    choose = random.Random(1)
    problems = [stations(6, 12, choose), stations(8, 24, choose), stations(10, 24, choose),
                stations(8, 24, choose, POWER, ", powers"),
                stations(8, 24, choose, EXPONENTIAL, ", exponentials"),
                portfolio(40, 8, choose), portfolio(100, 10, choose)]
    compare([(problem.name, problem.model(), problem.linear()) for problem in problems], options)


if __name__ == "__main__":
    main()
