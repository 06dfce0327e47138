#!/usr/bin/env python3
"""How long least deviations and worst cases take, beside the linear form that people write by hand.

Lines through measurements, and papers whose returns are known for many cases: the least mean deviation, the best worst
case, and the least mean of the worst twentieth. karnd18 gets them as @ABS, @MAX and @SMAX; cbc (coinor-cbc) gets what
is above and below each value as columns, or a row for each case. Prints seconds and optimum of both.

    bench/deviations.py [--host build/release/bin/karnd18] [--seconds 60] [--threads 1]
"""
import random

from beside_cbc import compare, read_options


def matrix(rows, columns, choose):
    return [[round(choose.gauss(0.05, 1), 3) for _ in range(columns)] for _ in range(rows)]


def total(terms):
    return " ".join(f"{c:+.12g} {x}" + ("\n" if i % 10 == 9 else "") for i, (c, x) in enumerate(terms))


def values(numbers):
    return "\n".join(map(repr, numbers))


def model(data, shares, goal, rows=""):
    return f"""MODEL:
SETS:
CASE/1..{len(data)}/: LEVEL;
PART/1..{len(data[0])}/: X;
TABLE(CASE, PART): A;
ENDSETS
DATA:
A = {values(sum(data, []))};
LEVEL = {values(shares)};
ENDDATA
{goal}
{rows}
END"""


def linear(goal, cost, rows, free):
    return "\n".join([goal, "cost: " + total(cost), "Subject To", *rows, "Bounds", *(f"{x} free" for x in free), "End", ""])


def line(data, choose):
    """Least absolute deviations."""
    levels = [round(sum(row) + choose.gauss(0, 1) * choose.choice((1, 1, 1, 10)), 3) for row in data]
    sides = [(f"P{i}", f"Q{i}") for i in range(len(data))]
    names = [f"X{j}" for j in range(len(data[0]))]
    return (model(data, levels, "MIN = @SUM(CASE(I): @ABS(LEVEL(I) - @SUM(PART(J): A(I, J)*X(J))));",
                  "@FOR(PART: @FREE(X));"),
            linear("Minimize", [(1, x) for pair in sides for x in pair],
                   [total([*zip(row, names), (1, p), (-1, q)]) + f" = {level!r}"
                    for row, (p, q), level in zip(data, sides, levels)], names))


def papers(data, goal, cost, columns, sign):
    """Shares of papers; `columns` gives those that a case adds to its return."""
    names = [f"X{j}" for j in range(len(data[0]))]
    rows = [total([*zip(row, names), *columns(i)]) + f" {sign} 0" for i, row in enumerate(data)]
    return (model(data, [0] * len(data), "MIN = " + goal.format("@SUM(PART(J): A(I, J)*X(J))") + ";",
                  "@SUM(PART: X) = 1; @FREE(T); T <= 1E6;"),
            linear("Minimize", cost, rows + [total((1, x) for x in names) + " = 1"], ["T"]))


def main():
    options = read_options(__doc__, threads=1)
    choose = random.Random(1)
    problems = [(f"line, {n} measurements of {k}", *line(matrix(n, k, choose), choose))
                for n, k in ((300, 5), (2000, 10), (5000, 20))]
    for n, k in ((1000, 50), (2000, 100)):
        data = matrix(n, k, choose)
        cases, few = range(n), n / 20
        problems += [
            (f"{k} papers, {n} cases, deviation",
             *papers(data, f"@SUM(CASE(I): @ABS({{}}))/{n}", [(1 / n, f"{x}{i}") for i in cases for x in "PQ"],
                     lambda i: [(1, f"P{i}"), (-1, f"Q{i}")], "=")),
            (f"{k} papers, {n} cases, worst", *papers(data, "@MAX(CASE(I): -{})", [(1, "T")], lambda i: [(1, "T")], ">=")),
            (f"{k} papers, {n} cases, worst 5 %",
             *papers(data, f"T + @SUM(CASE(I): @SMAX(0, -T - {{}}))/{few}",
                     [(1, "T")] + [(1 / few, f"P{i}") for i in cases], lambda i: [(1, "T"), (1, f"P{i}")], ">="))]
    compare(problems, options)


if __name__ == "__main__":
    main()
