#!/usr/bin/env python3
"""random_listings.py HOST [FIRST COUNT]: random models of all kinds, whose listings must solve as they do."""

import random
import sys
import tempfile

from solve_listings import difference

LONG = "A_NAME_THAT_HARDLY_LEAVES_ROOM_FOR_A_SUBSCRIPT"
TITLES = ["", "TITLE Plain;", "TITLE 'Commas, (brackets); and more!';", "TITLE \"It's\";"]
NAMES = [["X", "Y", "Z"], [LONG + "_" + LONG[:15] + str(i) for i in range(3)], ["U_M1", "A", "CAP_M1"]]
DECLARATIONS = {
    "linear": "",
    "integer": "@FOR(S: @GIN(U)); @BIN(B); @BND(1, B, 1);",
    "special": "@FOR(S(I): U(I) <= 9; @SOS2('A SET', U(I)));",
    "few": "@FOR(S(I): U(I) <= 9; @CARD('FEW', U(I))); @CARD('FEW', 2);",
    "gaps": "@FOR(S(I): @SEMIC(2.5, U(I), 30));",
    "different": "@FOR(S(I): U(I) <= 9; @ALLDIFF('D', U(I)); @PRIORITY(U(I), 4 - I));",
    "quadratic": "",
    "nonlinear": "@EXP(U(1) / 10) - @SMIN(B, U(2)) + (B #GT# 2) <= 99;",
}
OPTIONS = [[], [], ["SET SUBOUT 0"], ["SET NONNEG 0"], ["SET LINLEN 64"], ["SET LINLEN 800"]]


def random_model(pick):
    """Its rows hold at a point that lies within all bounds."""
    kind = pick.choice(list(DECLARATIONS))
    names = pick.choice(NAMES)
    sign = pick.choice([1, -1])
    point = [pick.randint(0, 9) for _ in names]
    lines = [pick.choice(TITLES), f"SETS: S / M1 M2 {pick.choice(['M3', LONG + '1'])} /: U; P(S, S): F; ENDSETS"]

    def terms(low, high):
        weights = [round(pick.uniform(low, high), pick.choice([0, 3])) for _ in names]
        text = " + ".join(f"({weight})*{name}" for weight, name in zip(weights, names))
        return text, sum(weight * value for weight, value in zip(weights, point))

    cost = terms(-9, 9)[0] + f" + {sign} * (@SUM(S: U) + 2*B + @SUM(P: F))"
    if kind in ("quadratic", "nonlinear"):
        cost += f" + {sign} * ({names[0]} - 2.5)^2"
    cost += pick.choice(["", " + 10", " - 0.25", " - 1E-7"])
    lines.append(f"{pick.choice(['', '[COST] '])}{'MIN' if sign > 0 else 'MAX'} = {cost};")
    for row in range(pick.randint(1, 4)):
        text, value = terms(-3, 9)
        relation, slack = pick.choice([("<=", 4), (">=", -4), ("=", 0)])
        lines.append(f"{pick.choice(['', f'[R_{row}] ', f'[{LONG}{row}] '])}{text} {relation} {value + slack};")
    lines.append("@FOR(S(I): [CAP] U(I) + @SUM(S(J): F(I, J)) + B >= I); @FOR(P: F <= 1.5); B <= 3; @BND(0, B, 3);")
    for name in names:
        lines.append(pick.choice([f"@BND(-5, {name}, 9.5);", f"{name} <= 9; {name} >= 0;",
                                  f"@FREE({name}); {name} <= 12; {name} >= -12;", f"@BND(0, {name}, 9); @GIN({name});"]))
    lines.append("@FOR(S: @BND(0, U, 1E30)); @FOR(P: @BND(0, F, 2));")
    return "\n".join(["MODEL:", *lines, DECLARATIONS[kind], "END"])


def main(host, first=1, count=25):
    for number in range(int(first), int(first) + int(count)):
        pick = random.Random(number)
        model, options = random_model(pick), pick.choice(OPTIONS)
        with tempfile.TemporaryDirectory() as folder:
            if found := difference(host, model, folder, options):
                sys.exit(f"Model {number}, {options}:\n{model}\n{found}")


if __name__ == "__main__":
    main(*sys.argv[1:])
