#include <gtest/gtest.h>

#include <cstring>

#include "tests/engine/test_host.h"

using namespace karst;

namespace {

/// What a calculation section prints, lines parted by '/'. Q(S,S) = 4 1 / 2 3, P(S,S) = 4 2 / 2 5,
/// W(S,T) = 1 2 3 / 4 5 6; K is a set with gaps, SUB a part of T.
std::string run(const std::string& statements) {
  return test::calculate(
      "SETS: S/A,B/: V, VI; T/C,D,E/: Y, R; SUB(T)/D,E/: B; ONE/U/;\r"
      "SS(S,S): Q, P, M, N; ST(S,T): W, WR; TS(T,S): WT; TO(T,ONE): X; K(S,S)|&1 #LE# &2: GAPS;\r"
      "TSUB(T,SUB): X2; ENDSETS\r"
      "DATA: Q = 4 1 2 3; P = 4 2 2 5; W = 1 2 3 4 5 6; X = 1 2 3; Y = 1 3 4; ENDDATA\r",
      statements);
}

const std::string SHOW_M = "@FOR(SS(I,J): @WRITE(@FORMAT(M(I,J), '.2f'), ';'));";

TEST(MatrixOperations, GiveTheirResults) {
  const struct {
    std::string statements;
    const char* printed;
  } cases[] = {
      {"M, ERR = @INVERSE(Q); @WRITE(ERR, ':');" + SHOW_M, "0:0.30;-0.10;-0.20;0.40;"},
      {"D = 2*@DETERMINANT(Q); @WRITE(@FORMAT(D, '.6f'));", "20.000000"},
      {"D, ERR = @DETERMINANT(Q); @WRITE(D, ':', ERR);", "10:0"},
      {"M = @CHOLESKY(P);" + SHOW_M, "2.00;0.00;1.00;2.00;"},
      {"WT = @TRANSPOSE(W); @FOR(TS(I,J): @WRITE(WT(I,J)));", "142536"},
      {"WT = @TRANSPOSE(W); M = @MTXMUL(W, WT);" + SHOW_M, "14.00;32.00;32.00;77.00;"},
      {"Q = @MTXMUL(Q, Q); @FOR(SS(I,J): @WRITE(Q(I,J), ';'));", "18;7;14;11;"},
      {"V, M = @EIGEN(Q); @FOR(S(I): @WRITE(@FORMAT(V(I), '.2f'), ';'));"
       "@WRITE(@FORMAT(M(1,1)/M(2,1), '.2f'), ';', @FORMAT(M(1,2)/M(2,2), '.2f'));",
       "5.00;2.00;1.00;-0.50"},
      {"Q(1,1) = 0; Q(1,2) = -1; Q(2,1) = 1; Q(2,2) = 0; V, , VI = @EIGEN(Q);"
       "@FOR(S(I): @WRITE(V(I), ';', @ABS(VI(I)), ';'));",
       "0;1;0;1;"},
      {"M, WR = @QRFACTOR(W); @WRITE(@FORMAT(WR(1,1)^2, '.4f'), ';', WR(2,1), ';',"
       "@FORMAT(M(1,1)*WR(1,3) + M(1,2)*WR(2,3), '.4f'));",
       "17.0000;0;3.0000"},
      {"B1, B0, R, RSQ, F, PV, VAR = @REGRESS(Y, X); @FOR(T(I): @WRITE(@FORMAT(R(I), '.4f'), ';'));"
       "@WRITE(@FORMAT(B1, '.4f'), ';', @FORMAT(B0, '.4f'), ';', @FORMAT(RSQ, '.4f'), ';',"
       "@FORMAT(F, '.4f'), ';', @FORMAT(PV, '.4f'), ';', @FORMAT(VAR, '.4f'));",
       "-0.1667;0.3333;-0.1667;1.5000;-0.3333;0.9643;27.0000;0.1210;0.1667"},
      {"B1 = @REGRESS(Y, X); @WRITE(@FORMAT(B1, '.4f'));", "1.3571"},  // 19/14, through the origin
      {"@FOR(T(I): X2(I,2) = I; X2(I,3) = I*I); B = @REGRESS(Y, X2); @FOR(SUB(I): @WRITE(@FORMAT(76*B(I), "
       "'.4f'), ';'));",
       "98.0000;2.0000;"},
      {"M = @QRAND(5); N = @QRAND(5);"
       "@WRITE(@SUM(SS: M #NE# N), @SUM(SS: M #GT# 0 #AND# M #LT# 1), M(1,1) #EQ# M(2,2));",
       "040"},
  };
  for (const auto& c : cases) EXPECT_EQ(run(c.statements), c.printed) << c.statements;
}

TEST(MatrixOperations, RefuseWhatDoesNotFit) {
  const struct {
    const char* statements;
    const char* printed;
  } cases[] = {
      {"Q(1,1) = 2/3; Q(1,2) = 1; M, ERR = @INVERSE(Q); @WRITE(ERR);", "1"},
      {"Q(1,1) = 2/3; Q(1,2) = 1; M = @INVERSE(Q);",
       "[191]/  The NIMBA API returned the following error code:        2019/"
       "  NIMBA API routine: Matrix Routines/"},
      {"P(1,1) = -1; M = @CHOLESKY(P);", "[366]"},
      {"P(1,1) = -1; M, ERR = @CHOLESKY(P); @WRITE(ERR);", "1"},
      {"M = @CHOLESKY(Q);", "[369]"},
      {"WR = @INVERSE(Q);", "[370]"},
      {"M = @INVERSE(W);", "[370]"},
      {"M = @INVERSE(GAPS);", "[370]"},
      {"WR = @TRANSPOSE(W);", "[371]"},
      {"V, M = @EIGEN(W);", "[365]"},
      {"M, M = @QRFACTOR(W);", "[377]"},
      {"V = @REGRESS(Y, X);", "[368]"},
      {"M = @MTXMUL(W, W);", "[373]"},
      {"@FOR(SS: M = 1; N = 1); N, M = @MTXMUL(Q, Q);", "[373]"},
      {"GAPS = @QRAND(5);", "[188]"},
      {"M, N = @QRAND(5);", "[187]"},
      {"A = @QRAND(5);", "[186]"},
  };
  for (const auto& c : cases)
    EXPECT_EQ(run(c.statements).substr(0, std::strlen(c.printed)), c.printed) << c.statements;
}

}  // namespace
