#!/usr/bin/env python3
"""How long products of decisions take, beside the best linear form that people write by hand.

Machines on places with transports between them, pairs of projects that help each other on one budget, and depots whose
amounts are multiplied by whether they are open, as random problems. karnd18 gets the products as they are; cbc
(coinor-cbc) gets a column for each. Prints seconds and optimum of both, or "-" where it wasn't proved.

    bench/products.py [--host build/release/bin/karnd18] [--seconds 60] [--threads 1]
"""
import itertools
import random

from beside_cbc import compare, read_options


def total(terms):
    return " ".join(f"{c:+d} {x}" for c, x in terms)


def model(objective, rows, binaries):
    return "\n".join(["MODEL:", objective + ";", *(row + ";" for row in rows), *(f"@BIN({x});" for x in binaries), "END"])


def linear(goal, terms, rows, binaries):
    return "\n".join([goal, "c: " + total(terms), "Subject To", *rows, "Binaries", " ".join(binaries), "End", ""])


def places(count, choose):
    """Quadratic assignment; the linear form has the products of each decision with each choice."""
    every = range(count)
    spots = [(choose.randint(0, 9), choose.randint(0, 9)) for _ in every]
    flow = {pair: choose.randint(0, 9) for pair in itertools.combinations(every, 2)}
    way = [[abs(a - c) + abs(b - d) for c, d in spots] for a, b in spots]
    x = [[f"X{i}_{k}" for k in every] for i in every]
    sums = [" + ".join(row) + " = 1" for row in x + list(zip(*x))]
    quadratic = " + ".join(f"{2 * flow[i, j] * way[k][m]}*{x[i][k]}*{x[j][m]}"
                           for i, j in flow for k in every for m in every)

    def product(i, k, j, m):
        return f"Y{i}_{k}_{j}_{m}" if i < j else f"Y{j}_{m}_{i}_{k}"

    costs = [(2 * flow[i, j] * way[k][m], product(i, k, j, m)) for i, j in flow for k in every for m in every if k != m]
    ties = []
    for i, k in itertools.product(every, every):
        ties += [" + ".join(product(i, k, j, m) for m in every if m != k) + f" - {x[i][k]} = 0" for j in every if j != i]
        ties += [" + ".join(product(i, k, j, m) for j in every if j != i) + f" - {x[i][k]} = 0" for m in every if m != k]
    names = sum(x, [])
    return model("MIN = " + quadratic, sums, names), linear("Minimize", costs, ties + sums, names)


def projects(count, choose):
    """Quadratic knapsack."""
    names = [f"X{i}" for i in range(count)]
    gains = [(choose.randint(1, 100), pair) for pair in itertools.combinations(names, 2) if choose.random() < 0.4]
    alone = [(choose.randint(1, 100), x) for x in names]
    weights = [(choose.randint(1, 50), x) for x in names]
    budget = sum(weight for weight, _ in weights) // 3
    quadratic = " + ".join([f"{c}*{x}" for c, x in alone] + [f"{c}*{a}*{b}" for c, (a, b) in gains])
    rows = [f"Y{a}{b} - {x} <= 0" for _, (a, b) in gains for x in (a, b)]
    return (model("MAX = " + quadratic, [" + ".join(f"{w}*{x}" for w, x in weights) + f" <= {budget}"], names),
            linear("Maximize", alone + [(c, f"Y{a}{b}") for c, (a, b) in gains],
                   rows + [total(weights) + f" <= {budget}"], names))


def depots(count, customers, choose):
    """Who writes amount * open wants nothing from a closed depot."""
    opened = [f"Z{i}" for i in range(count)]
    fixed = [(choose.randint(100, 400), z) for z in opened]
    room = [choose.randint(20, 60) * customers // count for _ in opened]
    amounts = [[f"X{i}_{j}" for j in range(customers)] for i in range(count)]
    costs = [[choose.randint(1, 30) for _ in range(customers)] for _ in range(count)]
    pairs = [(costs[i][j], amounts[i][j], opened[i]) for i in range(count) for j in range(customers)]
    demands = [choose.randint(3, 9) for _ in range(customers)]
    columns = list(zip(*amounts))
    rows = [" + ".join(f"{x}*{z}" for x, z in zip(column, opened)) + f" = {d}" for column, d in zip(columns, demands)]
    rows += [" + ".join(row) + f" <= {most}" for row, most in zip(amounts, room)]
    straight = [" + ".join(column) + f" = {d}" for column, d in zip(columns, demands)]
    straight += [" + ".join(row) + f" - {most} {z} <= 0" for row, most, z in zip(amounts, room, opened)]
    straight += [f"{x} - {d} {z} <= 0" for row, z in zip(amounts, opened) for x, d in zip(row, demands)]
    return (model("MIN = " + " + ".join([f"{c}*{z}" for c, z in fixed] + [f"{c}*{x}*{z}" for c, x, z in pairs]),
                  rows, opened),
            linear("Minimize", fixed + [(c, x) for c, x, _ in pairs], straight, opened))


def main():
    options = read_options(__doc__, threads=1)
    choose = random.Random(1)
    compare([(f"{n} machines on {n} places", *places(n, choose)) for n in (6, 7, 8)] +
            [(f"{n} projects", *projects(n, choose)) for n in (20, 40, 60)] +
            [(f"{n} depots, {m} customers", *depots(n, m, choose)) for n, m in ((5, 10), (10, 25), (15, 40))], options)


if __name__ == "__main__":
    main()
