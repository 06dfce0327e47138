"""Models of planning under uncertainty, in KARST's language and with all scenarios written out."""
import itertools
import random


class StagedModel:
    """A coefficient, cost or right-hand side is a number, or the name of a random parameter."""

    def __init__(self, goal):
        self.goal = goal
        self.columns = {}  # name: stage, cost, upper bound
        self.rows = []     # terms, sense, right-hand side
        self.tables = []   # of each stage from 1 on: parameters, equally likely outcomes

    def column(self, name, stage, cost=0, upper=None):
        self.columns[name] = stage, cost, upper

    def row(self, terms, sense, side):
        self.rows.append((terms, sense, side))

    def table(self, parameters, outcomes):
        self.tables.append((parameters, outcomes))

    def karst_text(self):
        def total(terms):
            return " + ".join(f"({coefficient})*{name}" for coefficient, name in terms)

        lines = ["MODEL:", f"{self.goal} = {total((cost, name) for name, (_, cost, _) in self.columns.items() if cost)};"]
        lines += [f"{total(terms)} {sense} {side};" for terms, sense, side in self.rows]
        for name, (stage, _, upper) in self.columns.items():
            lines.append(f"@SPSTGVAR({stage}, {name});" + f" @BND(0, {name}, {upper});" * (upper is not None))
        for stage, (parameters, outcomes) in enumerate(self.tables, 1):
            lines += [f"@SPSTGRNDV({stage}, {name});" for name in parameters]
            lines.append(f"@SPTABLESHAPE('T{stage}', {len(outcomes)}, {len(parameters)});")
            lines += [f"@SPTABLEOUTC('T{stage}', {1 / len(outcomes)!r}, {', '.join(map(str, values))});"
                      for values in outcomes]
            lines.append(f"@SPTABLEINST('T{stage}', 'I{stage}'); @SPTABLERNDV('I{stage}', {', '.join(parameters)});")
        return "\n".join([*lines, "END"])

    def write_out(self, file):
        """An MPS file, to be minimised."""
        stage_of = {name: stage for stage, (parameters, _) in enumerate(self.tables, 1) for name in parameters}
        stage_of |= {name: stage for name, (stage, _, _) in self.columns.items()}
        nodes = [[((), {})]]  # of each stage: the outcomes so far, and what the parameters are then
        for parameters, outcomes in self.tables:
            nodes.append([(path + (number,), known | dict(zip(parameters, values)))
                          for path, known in nodes[-1] for number, values in enumerate(outcomes)])

        def copy(name, path):
            return "_".join([name, *map(str, path[:stage_of[name]])])

        elements = {copy(name, path): {} for name, (stage, _, _) in self.columns.items() for path, _ in nodes[stage]}
        sides = {}
        sign = 1 if self.goal == "MIN" else -1
        for name, (stage, cost, _) in self.columns.items():
            latest = nodes[max(stage, stage_of.get(cost, 0))]
            for path, known in latest:
                costs = elements[copy(name, path)]
                costs["COST"] = costs.get("COST", 0) + sign * known.get(cost, cost) / len(latest)
        for number, (terms, _, side) in enumerate(self.rows):
            names = itertools.chain([side], *terms)
            for place, (path, known) in enumerate(nodes[max(stage_of.get(name, 0) for name in names)]):
                row = f"R{number}_{place}"
                sides[row] = known.get(side, side)
                for coefficient, name in terms:
                    elements[copy(name, path)][row] = known.get(coefficient, coefficient)

        print("NAME staged FREE\nROWS\n N COST", file=file)
        for row in sides:
            print(f" {dict(zip(('<=', '=', '>='), 'LEG'))[self.rows[int(row[1:row.index('_')])][1]]} {row}", file=file)
        print("COLUMNS", file=file)
        for name, column in elements.items():
            print(*(f" {name} {row} {value!r}" for row, value in column.items()), sep="\n", file=file)
        print("RHS", *(f" SIDE {row} {value!r}" for row, value in sides.items()), "BOUNDS", sep="\n", file=file)
        for name, (stage, _, upper) in self.columns.items():
            if upper is not None:
                print(*(f" UP LIMIT {copy(name, path)} {upper}" for path, _ in nodes[stage]), sep="\n", file=file)
        print("ENDATA", file=file)


def papers(scenarios, count=50):
    """A newsagent orders papers within one budget before the demand is known."""
    choose = random.Random(5)
    model = StagedModel("MAX")
    usual = [choose.randint(40, 150) for _ in range(count)]
    costs = [choose.randint(20, 40) for _ in range(count)]
    for i, cost in enumerate(costs):
        model.column(f"ORDER{i}", 0, -cost)
        model.column(f"SOLD{i}", 1, cost + choose.randint(5, 40))
        model.column(f"LEFT{i}", 1, cost - choose.randint(5, 18))
        model.row([(1, f"SOLD{i}"), (1, f"LEFT{i}"), (-1, f"ORDER{i}")], "=", 0)
        model.row([(1, f"SOLD{i}")], "<=", f"DEMAND{i}")
    budget = sum(cost * demand for cost, demand in zip(costs, usual)) * 9 // 10
    model.row([(cost, f"ORDER{i}") for i, cost in enumerate(costs)], "<=", budget)
    model.table([f"DEMAND{i}" for i in range(count)],
                [[round(u * choose.uniform(0.5, 1.5), 2) for u in usual] for _ in range(scenarios)])
    return model


def plants(scenarios, count=8, customers=15):
    """Capacities are built before the demand is known, which is then served from all of them."""
    choose = random.Random(1)
    model = StagedModel("MIN")
    for i in range(count):
        model.column(f"BUILT{i}", 0, choose.randint(20, 60), 400)
        for j in range(customers):
            model.column(f"SENT{i}_{j}", 1, choose.randint(5, 40))
        model.row([(1, f"SENT{i}_{j}") for j in range(customers)] + [(-1, f"BUILT{i}")], "<=", 0)
    for j in range(customers):
        model.column(f"SHORT{j}", 1, 300)
        model.row([(1, f"SENT{i}_{j}") for i in range(count)] + [(1, f"SHORT{j}")], ">=", f"DEMAND{j}")
    model.table([f"DEMAND{j}" for j in range(customers)],
                [[choose.randint(20, 160) for _ in range(customers)] for _ in range(scenarios)])
    return model


def machines(scenarios, count=4, products=10):
    """Hours are bought before the prices of the products are known."""
    choose = random.Random(4)
    model = StagedModel("MAX")
    for p in range(products):
        model.column(f"MADE{p}", 1, f"PRICE{p}", choose.randint(20, 60))
    for k in range(count):
        model.column(f"HOURS{k}", 0, -choose.randint(5, 9), 500)
        model.row([(choose.randint(1, 5), f"MADE{p}") for p in range(products)] + [(-1, f"HOURS{k}")], "<=", 0)
    model.table([f"PRICE{p}" for p in range(products)],
                [[choose.randint(10, 120) for _ in range(products)] for _ in range(scenarios)])
    return model


def fields(scenarios, count=6, crops=5):
    """Crops are sown before their yields are known; what is missing has to be bought."""
    choose = random.Random(5)
    model = StagedModel("MAX")
    for k in range(crops):
        model.column(f"SOLD{k}", 1, choose.randint(120, 200), choose.randint(200, 600))
        model.column(f"REST{k}", 1, choose.randint(10, 40))
        model.column(f"BOUGHT{k}", 1, -choose.randint(220, 280))
        model.row([(f"YIELD{k}", f"SOWN{f}_{k}") for f in range(count)] +
                  [(1, f"BOUGHT{k}"), (-1, f"SOLD{k}"), (-1, f"REST{k}")], ">=", 0)
        model.row([(1, f"SOLD{k}")], ">=", 100)
    for f in range(count):
        for k in range(crops):
            model.column(f"SOWN{f}_{k}", 0, -choose.randint(100, 250))
        model.row([(1, f"SOWN{f}_{k}") for k in range(crops)], "<=", choose.randint(50, 200))
    model.table([f"YIELD{k}" for k in range(crops)],
                [[round(choose.uniform(1, 4), 2) for _ in range(crops)] for _ in range(scenarios)])
    return model


def dams(scenarios, count=4, stages=4):
    """Water runs from dam to dam; in each month some is kept for the next, whose inflow isn't known yet."""
    choose = random.Random(2)
    model = StagedModel("MIN")
    for t in range(stages):
        model.column(f"GAS{t}", t, 30 + 3 * t, 100)
        model.column(f"OIL{t}", t, 90 + t)
        for r in range(count):
            model.column(f"KEPT{t}_{r}", t, 0, 200 + 50 * r)
            model.column(f"USED{t}_{r}", t, 0, 80)
            model.column(f"SPILT{t}_{r}", t, 0.01)
            water = [(1, f"KEPT{t}_{r}"), (1, f"USED{t}_{r}"), (1, f"SPILT{t}_{r}")]
            water += [(-1, f"KEPT{t - 1}_{r}")] * (t > 0)
            water += [(-1, f"USED{t}_{r - 1}"), (-1, f"SPILT{t}_{r - 1}")] * (r > 0)
            model.row(water, "=", f"INFLOW{t}_{r}" if t else 120 + 10 * r)
        power = [((5 + r) / 10, f"USED{t}_{r}") for r in range(count)]
        model.row(power + [(1, f"GAS{t}"), (1, f"OIL{t}")], ">=", 320 + 20 * (t % 2))
        if t:
            model.table([f"INFLOW{t}_{r}" for r in range(count)],
                        [[choose.randint(0, 70) for _ in range(count)]
                         for _ in range(round(scenarios ** (1 / (stages - 1))))])
    return model


def savings(scenarios, papers_held=6, periods=3):
    """Savings move between papers, at a price, each time their returns are known. The goal is to be met at the end."""
    choose = random.Random(3)
    model = StagedModel("MAX")
    held = range(papers_held)
    for t in range(periods):
        for i in held:
            model.column(f"HELD{t}_{i}", t)
            if t:
                model.column(f"BOUGHT{t}_{i}", t)
                model.column(f"SOLD{t}_{i}", t)
                model.row([(f"RETURN{t}_{i}", f"HELD{t - 1}_{i}"), (1, f"BOUGHT{t}_{i}"), (-1, f"SOLD{t}_{i}"),
                           (-1, f"HELD{t}_{i}")], "=", 0)
        if t:
            model.row([(1.01, f"BOUGHT{t}_{i}") for i in held] + [(-0.99, f"SOLD{t}_{i}") for i in held], "=", 0)
        model.table([f"RETURN{t + 1}_{i}" for i in held],
                    [[round(1.03 + 0.01 * i + choose.gauss(0, 0.02 + 0.03 * i), 4) for i in held]
                     for _ in range(round(scenarios ** (1 / periods)))])
    model.row([(1, f"HELD0_{i}") for i in held], "=", 100)
    model.column("MORE", periods, 1)
    model.column("LESS", periods, -4)
    model.row([(f"RETURN{periods}_{i}", f"HELD{periods - 1}_{i}") for i in held] + [(-1, "MORE"), (1, "LESS")], "=", 115)
    return model


KINDS = {function.__name__: function for function in (papers, plants, machines, fields, dams, savings)}
