"""Random integer models of the kinds that people solve every day, each written as an MPS file."""
import random


class Model:
    """A minimisation that is built column by column and row by row."""

    def __init__(self):
        self.columns, self.rows = [], []

    def add(self, cost, upper=None, whole=False):
        self.columns.append((cost, upper, whole, []))
        return len(self.columns) - 1

    def binary(self, cost=0):
        return self.add(cost, 1, True)

    def row(self, terms, kind, side):
        for factor, column in terms:
            self.columns[column][3].append((len(self.rows), factor))
        self.rows.append((kind, side))

    def write(self, file):
        kinds = {"<=": "L", ">=": "G", "=": "E"}

        def line(kind, *fields):
            return f" {kind:<2} {fields[0]:<8}  " + "  ".join(f"{field:<8}" for field in fields[1:])

        lines = ["NAME          MODEL", "ROWS", line("N", "COST")]
        lines += [line(kinds[kind], f"R{i}") for i, (kind, _) in enumerate(self.rows)]
        lines += ["COLUMNS"]
        bounds = []
        for j, (cost, upper, whole, terms) in enumerate(self.columns):
            lines += [line("", f"C{j}", "COST", cost)] + [line("", f"C{j}", f"R{i}", factor) for i, factor in terms]
            if whole:
                bounds.append(line("BV", "BND", f"C{j}") if upper == 1 else line("UI", "BND", f"C{j}", upper))
            elif upper is not None:
                bounds.append(line("UP", "BND", f"C{j}", upper))
        lines += ["RHS"] + [line("", "RHS", f"R{i}", side) for i, (_, side) in enumerate(self.rows) if side]
        file.write_text("\n".join(lines + ["BOUNDS"] + bounds + ["ENDATA", ""]))


def points(dice, count):
    return [(dice.uniform(0, 100), dice.uniform(0, 100)) for _ in range(count)]


def distance(a, b):
    return round(((a[0] - b[0]) ** 2 + (a[1] - b[1]) ** 2) ** 0.5)


def lot_sizing(dice, items=8, periods=14):
    """Each set-up takes time of one machine; what is made early is kept in store."""
    model = Model()
    demand = [[dice.choice([0, dice.randint(20, 120)]) for _ in range(periods)] for _ in range(items)]
    room = 1.25 * sum(map(sum, demand)) / periods + 10 * items
    uses = [[] for _ in range(periods)]
    for item in range(items):
        setup, keep, stock = dice.randint(100, 900), dice.randint(1, 5), None
        for t in range(periods):
            made, ready, left = model.add(0), model.binary(setup), model.add(keep)
            model.row([(1, made), (-sum(demand[item][t:]), ready)], "<=", 0)
            before = [(1, stock)] if stock is not None else []
            model.row(before + [(1, made), (-1, left)], "=", demand[item][t])
            uses[t] += [(1, made), (10, ready)]
            stock = left
    for terms in uses:
        model.row(terms, "<=", room)
    return model


def lots(dice, goods, weeks):
    """A fee for each lot, a price for each week in store."""
    model = Model()
    demand = [[dice.randint(5, 60) for _ in range(weeks)] for _ in range(goods)]
    made = [[model.add(dice.randint(1, 4)) for _ in range(weeks)] for _ in range(goods)]
    for needs, amounts in zip(demand, made):
        fee, keep, stock = dice.randint(100, 500), dice.randint(1, 4), []
        for t in range(weeks):
            lot, left = model.binary(fee), model.add(keep)
            model.row([(1, amounts[t]), (-sum(needs[t:]), lot)], "<=", 0)
            model.row([(1, amounts[t]), (-1, left)] + [(1, before) for before in stock], "=", needs[t])
            stock = [left]
    for t in range(weeks if goods > 1 else 0):
        model.row([(1, amounts[t]) for amounts in made], "<=", 45 * goods)
    return model


def lots_of_one_good(dice):
    return lots(dice, 1, 104)


def lots_of_three_goods(dice):
    return lots(dice, 3, 52)


def lots_of_many_goods(dice):
    return lots(dice, 100, 26)


def whole_lots(dice, goods=4, weeks=13):
    """Lots of a fixed size; what is missing is bought elsewhere."""
    model = Model()
    numbers = []
    for _ in range(goods):
        keep, stock = dice.randint(2, 7), []
        numbers.append([])
        for _ in range(weeks):
            lot, left, bought = model.add(40, 9, True), model.add(keep), model.add(160)
            numbers[-1].append(lot)
            model.row([(1.25, lot), (1, bought), (-1, left)] + [(1, before) for before in stock], "=",
                      dice.randint(2, 29) / 4)
            stock = [left]
    for lots_of_week in zip(*numbers):
        model.row([(1.25, lot) for lot in lots_of_week], "<=", 3.45 * goods)
    return model


def one_machine(dice, jobs=9):
    """Each job has a day on which it can begin, one on which it is due, and a price for each day that it is late."""
    model = Model()
    length = [dice.randint(2, 9) for _ in range(jobs)]
    whole = sum(length)
    begin, late = [], []
    for days in length:
        begin.append(model.add(0, 2 * whole))
        late.append(model.add(dice.randint(1, 9)))
        model.row([(1, begin[-1])], ">=", dice.randint(0, whole // 3))
        model.row([(1, begin[-1]), (-1, late[-1])], "<=", dice.randint(whole // 4, whole) - days)
    for i in range(jobs):
        for j in range(i):
            first = model.binary()
            model.row([(1, begin[j]), (-1, begin[i]), (-2 * whole, first)], ">=", length[i] - 2 * whole)
            model.row([(1, begin[i]), (-1, begin[j]), (2 * whole, first)], ">=", length[j])
    return model


def facilities(dice, sites, customers, strong):
    model = Model()
    places, homes = points(dice, sites), points(dice, customers)
    demand = [dice.randint(5, 35) for _ in homes]
    room = [round(sum(demand) * dice.uniform(4, 8) / sites) for _ in places]
    opened = [model.binary(dice.randint(400, 900)) for _ in places]
    served = [[model.add(demand[j] * distance(place, home) / 10) for j, home in enumerate(homes)] for place in places]
    for j in range(customers):
        model.row([(1, served[i][j]) for i in range(sites)], "=", 1)
    for i in range(sites):
        model.row([(demand[j], served[i][j]) for j in range(customers)] + [(-room[i], opened[i])], "<=", 0)
        if strong:
            for j in range(customers):
                model.row([(1, served[i][j]), (-1, opened[i])], "<=", 0)
    return model


def facilities_strong(dice):
    return facilities(dice, 30, 60, True)


def facilities_weak(dice):
    return facilities(dice, 25, 60, False)


def network_design(dice, nodes=12, arcs=40, goods=8):
    """Arcs have to be built before goods may flow through them."""
    model = Model()
    ring = dice.sample(range(nodes), nodes)
    pairs = {(ring[i - 1], ring[i]) for i in range(nodes)}
    while len(pairs) < arcs:
        pairs.add(tuple(dice.sample(range(nodes), 2)))
    trips = [(*dice.sample(range(nodes), 2), dice.randint(5, 20)) for _ in range(goods)]
    balance = [[[] for _ in range(nodes)] for _ in trips]
    for start, end in sorted(pairs):
        room = dice.randint(25, 70)
        terms = [(-room, model.binary(dice.randint(50, 400)))]
        for good in range(goods):
            flow = model.add(dice.randint(1, 10))
            terms.append((1, flow))
            balance[good][start].append((1, flow))
            balance[good][end].append((-1, flow))
        model.row(terms, "<=", 0)
    for good, (source, target, amount) in enumerate(trips):
        # What can't be sent through the network is sent at a high price.
        other = model.add(200)
        balance[good][source].append((1, other))
        balance[good][target].append((-1, other))
        for node in range(nodes):
            side = amount * ((node == source) - (node == target))
            model.row(balance[good][node], "=", side)
    return model


def job_shop(dice, jobs=7, machines=5):
    """The end of the last job, with a large constant for what isn't decided."""
    model = Model()
    end = model.add(1)
    on = [[] for _ in range(machines)]
    horizon = 0
    for _ in range(jobs):
        before = None
        for machine in dice.sample(range(machines), machines):
            length, start = dice.randint(5, 40), model.add(0)
            if before:
                model.row([(1, start), (-1, before[0])], ">=", before[1])
            before = (start, length)
            horizon += length
            on[machine].append(before)
        model.row([(1, end), (-1, before[0])], ">=", before[1])
    for tasks in on:
        for i, (first, length) in enumerate(tasks):
            for second, other in tasks[:i]:
                earlier = model.binary()
                model.row([(1, second), (-1, first), (-horizon, earlier)], ">=", length - horizon)
                model.row([(1, first), (-1, second), (horizon, earlier)], ">=", other)
    return model


def covering(dice, rows=80, columns=300, kind=">="):
    model = Model()
    members = [set(dice.sample(range(rows), dice.randint(4, 14))) for _ in range(columns)]
    if kind == "=":
        for _ in range(4):  # there is a solution
            order = dice.sample(range(rows), rows)
            while order:
                members.append({order.pop() for _ in range(min(len(order), dice.randint(4, 14)))})
    for row in range(rows):
        while sum(row in group for group in members) < 2:
            dice.choice(members).add(row)
    chosen = [model.binary(round(len(group) * dice.uniform(5, 15))) for group in members]
    for row in range(rows):
        model.row([(1, chosen[j]) for j, group in enumerate(members) if row in group], kind, 1)
    return model


def partitioning(dice):
    return covering(dice, 30, 300, "=")


def knapsacks(dice, items=60, limits=5):
    model = Model()
    size = [[dice.randint(10, 1000) for _ in range(items)] for _ in range(limits)]
    taken = [model.binary(-round(sum(row[j] for row in size) / limits + dice.randint(0, 500))) for j in range(items)]
    for row in size:
        model.row(list(zip(row, taken)), "<=", sum(row) // 2)
    return model


def bin_packing(dice, items=36, room=100):
    model = Model()
    sizes = [dice.randint(20, 60) for _ in range(items)]
    bins = [model.binary(1) for _ in range(round(1.25 * sum(sizes) / room) + 1)]
    lies = [[model.binary() for _ in sizes] for _ in bins]
    for j in range(items):
        model.row([(1, row[j]) for row in lies], "=", 1)
    for used, row in zip(bins, lies):
        model.row([*zip(sizes, row), (-room, used)], "<=", 0)
    return model


def cutting_stock(dice, widths=8, rolls=18, room=100):
    model = Model()
    size = dice.sample(range(14, 60), widths)
    wanted = [dice.randint(2, 8) for _ in size]
    rolls = round(1.3 * sum(w * s for w, s in zip(wanted, size)) / room) + 1
    used = [model.binary(1) for _ in range(rolls)]
    cut = [[model.add(0, room // s, True) for s in size] for _ in used]
    for j, count in enumerate(wanted):
        model.row([(1, row[j]) for row in cut], ">=", count)
    for roll, row in zip(used, cut):
        model.row([*zip(size, row), (-room, roll)], "<=", 0)
    return model


def timetable(dice, lessons=60, hours=12, rooms=7):
    """Each lesson gets an hour and a room; teachers and classes are at one place at a time."""
    model = Model()
    who = [(dice.randrange(12), dice.randrange(8)) for _ in range(lessons)]
    people = [dice.randint(10, 40) for _ in range(lessons)]
    seats = sorted(dice.randint(20, 45) for _ in range(rooms - 1)) + [45]
    at = {(i, h, r): model.binary(dice.randint(0, 9) + 3 * (seats[r] - people[i]) // 10)
          for i in range(lessons) for h in range(hours) for r in range(rooms) if seats[r] >= people[i]}
    for i in range(lessons):
        model.row([(1, x) for key, x in at.items() if key[0] == i], "=", 1)
    for h in range(hours):
        for r in range(rooms):
            model.row([(1, x) for key, x in at.items() if key[1:] == (h, r)], "<=", 1)
        for kind, count in ((0, 12), (1, 8)):
            for person in range(count):
                terms = [(1, x) for key, x in at.items() if key[1] == h and who[key[0]][kind] == person]
                model.row(terms, "<=", 1)
    return model


def travelling(dice, cities=17):
    """Rows on the order of the cities keep the tour in one piece."""
    model = Model()
    places = points(dice, cities)
    goes = {(i, j): model.binary(distance(places[i], places[j]))
            for i in range(cities) for j in range(cities) if i != j}
    order = [model.add(0, cities - 1) for _ in places]
    for i in range(cities):
        model.row([(1, x) for key, x in goes.items() if key[0] == i], "=", 1)
        model.row([(1, x) for key, x in goes.items() if key[1] == i], "=", 1)
    for (i, j), x in goes.items():
        if i and j:
            model.row([(1, order[i]), (-1, order[j]), (cities, x)], "<=", cities - 1)
    return model


def routing(dice, customers=12, vehicles=3):
    """Vehicles with room for a part of the demand start at one place."""
    model = Model()
    places = points(dice, customers + 1)
    demand = [0] + [dice.randint(5, 25) for _ in range(customers)]
    room = round(1.15 * sum(demand) / vehicles)
    pairs = [(i, j) for i in range(customers + 1) for j in range(customers + 1) if i != j]
    goes = {(i, j): model.binary(distance(places[i], places[j])) for i, j in pairs}
    load = [model.add(0, room) for _ in places]
    for i in range(customers + 1):
        for side in (0, 1):
            model.row([(1, x) for key, x in goes.items() if key[side] == i], "=", 1 if i else vehicles)
        if i:
            model.row([(1, load[i])], ">=", demand[i])
    for (i, j), x in goes.items():
        if i and j:
            model.row([(1, load[j]), (-1, load[i]), (-room, x)], ">=", demand[j] - room)
    return model


def unit_commitment(dice, stations=20, hours=24):
    model = Model()
    most = [dice.randint(50, 250) for _ in range(stations)]
    shape = [0.45, 0.4, 0.38, 0.4, 0.5, 0.62, 0.75, 0.82, 0.8, 0.72, 0.65, 0.55]
    balance = [[] for _ in range(hours)]
    reserve = [[] for _ in range(hours)]
    for i in range(stations):
        price, idle, start = dice.randint(15, 40), dice.randint(100, 600), dice.randint(200, 2000)
        stay = dice.randint(2, 6)
        runs = [model.binary(idle) for _ in range(hours)]
        starts = [model.binary(start) for _ in range(hours)]
        power = [model.add(price) for _ in range(hours)]
        for t in range(hours):
            model.row([(1, power[t]), (-most[i], runs[t])], "<=", 0)
            model.row([(1, power[t]), (-round(0.35 * most[i]), runs[t])], ">=", 0)
            if t:
                model.row([(1, starts[t]), (-1, runs[t]), (1, runs[t - 1])], ">=", 0)
                model.row([(1, power[t]), (-1, power[t - 1]), (-round(0.4 * most[i]), runs[t - 1]),
                           (-round(0.5 * most[i]), starts[t])], "<=", 0)
            model.row([(1, s) for s in starts[max(0, t - stay + 1):t + 1]] + [(-1, runs[t])], "<=", 0)
            balance[t].append((1, power[t]))
            reserve[t].append((most[i], runs[t]))
    for t in range(hours):
        demand = round(sum(most) * shape[t * len(shape) // hours] * dice.uniform(0.97, 1.03))
        model.row(balance[t], "=", demand)
        model.row(reserve[t], ">=", round(1.1 * demand))
    return model


def rosters(dice, hours=168):
    """Shifts with a break begin at any hour of the week; hours that they leave open are worked by others."""
    model = Model()
    works = [[(1, model.add(1))] for _ in range(hours)]
    for start in range(hours):
        for length, pause in ((7, 3), (9, 4), (11, 5)):
            shift = model.add(1, 99, True)
            for hour in range(length):
                if hour != pause:
                    works[(start + hour) % hours].append((1, shift))
    for work in works:
        model.row(work, ">=", dice.randint(2, 20))
    return model


def colouring(dice, nodes=32, density=0.4, colours=9):
    model = Model()
    used = [model.binary(1) for _ in range(colours)]
    has = [[model.binary() for _ in used] for _ in range(nodes)]
    for row in has:
        model.row([(1, x) for x in row], "=", 1)
    for i in range(nodes):
        for j in range(i):
            if dice.random() < density:
                for colour, one in enumerate(used):
                    model.row([(1, has[i][colour]), (1, has[j][colour]), (-1, one)], "<=", 0)
    return model


def assignment(dice, agents=5, jobs=50, correlated=False):
    """Each job goes to one agent with room for it."""
    model = Model()
    size = [[dice.randint(5, 25) for _ in range(jobs)] for _ in range(agents)]
    cost = [[111 - s + dice.randint(-10, 10) if correlated else dice.randint(10, 50) for s in row] for row in size]
    does = [[model.binary(c) for c in row] for row in cost]
    for j in range(jobs):
        model.row([(1, row[j]) for row in does], "=", 1)
    for row, sizes in zip(does, size):
        model.row(list(zip(sizes, row)), "<=", int(0.8 * sum(sizes) / agents))
    return model


def assignment_correlated(dice):
    return assignment(dice, correlated=True)


FAMILIES = [lot_sizing, lots_of_one_good, lots_of_three_goods, lots_of_many_goods, whole_lots, one_machine,
            facilities_strong, facilities_weak, network_design, job_shop, covering, partitioning, knapsacks,
            bin_packing, cutting_stock, timetable, travelling, routing, unit_commitment, rosters, colouring, assignment,
            assignment_correlated]


def write_family(family, seed, folder):
    """Writes one model; the same seed gives the same one again."""
    file = folder / f"{family.__name__}_{seed}.mps"
    family(random.Random(f"{family.__name__} {seed}")).write(file)
    return file
