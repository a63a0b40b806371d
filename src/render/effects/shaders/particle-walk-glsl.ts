/**
 * The cells of Particle Field whose grains can reach a pixel. Every distribution is walked in two loops: `outer` and
 * `inner` give their limits, `cellAt` what they lead to.
 */
export const PARTICLE_WALK_GLSL = `const float PI = 3.14159265;
struct Walk {
  int distribution;
  vec2 p;
  /** How far away a grain of a cell can begin. */
  float reach;
  /** Of rings and spirals; from there the pixel's distance and its direction in turns. */
  vec2 center;
  float away;
  float turn;
  /** Whether a spiral's grains are found as neighbours in a lattice, and then by which steps and turns. */
  bool isLattice;
  vec2 steps;
  vec2 turns;
  vec2 start;
  vec2 spans;
  /** The first and last grain of a spiral. */
  vec2 grains;
};
// The n-th grain of a spiral is a golden angle on from the one before. Farther out they form a lattice: the neighbours of
// a grain are two successive Fibonacci numbers on, and turned by powers of the golden ratio.
void findLattice(inout Walk w) {
  float away = w.away / U_PARAMS0.x;
  float reach = w.reach / U_PARAMS0.x;
  w.grains = PI * vec2(max(away - reach, 0.0), away + reach) * vec2(max(away - reach, 0.0), away + reach);
  w.isLattice = away > 1.3 * reach + 2.0;
  w.steps = vec2(1.0);
  w.turns = vec2(-0.61803399, 0.38196601);
  while (w.steps.x < 4.2 * away) {
    w.steps = vec2(w.steps.y, w.steps.x + w.steps.y);
    w.turns = vec2(w.turns.y, w.turns.x + w.turns.y);
  }
  float n = PI * away * away;
  float area = w.steps.x * w.turns.y - w.steps.y * w.turns.x;
  w.start = vec2(n * w.turns.y - w.steps.y * w.turn, w.steps.x * w.turn - n * w.turns.x) / area;
  float along = TAU * away * reach + PI * reach * reach;
  float across = asin(min(reach / max(away, 1e-3), 1.0)) / TAU;
  w.spans = abs(w.turns.yx) * along + w.steps.yx * across;
}
Walk walkFor(vec2 p, Field field) {
  Walk w;
  w.distribution = choice(11);
  w.p = p;
  w.reach = length(field.moves) + field.reach;
  w.center = U_PARAMS0.zw;
  vec2 d = p - w.center;
  w.away = length(d);
  w.turn = angleOf(d) / TAU;
  if (w.distribution == 4) findLattice(w);
  return w;
}
vec2 outer(Walk w, Field field) {
  if (w.distribution < 3) {
    float reach = field.moves.y + field.reach;
    float row = floor(w.p.y / field.pitch);
    vec2 rows = vec2(ceil((w.p.y - reach) / field.pitch - 0.5), floor((w.p.y + reach) / field.pitch - 0.5));
    return clamp(rows, row - field.cells, row + field.cells);
  }
  if (w.distribution == 3) return vec2(max(ceil((w.away - w.reach) / U_PARAMS0.x), 0.0), floor((w.away + w.reach) / U_PARAMS0.x));
  return w.isLattice ? vec2(ceil(w.start.x - w.spans.x), floor(w.start.x + w.spans.x)) : vec2(0.0);
}
float shiftOf(Walk w, float row) { return w.distribution > 0 && mod(row, 2.0) > 0.5 ? 0.5 : 0.0; }
float ringSize(float ring) { return max(1.0, floor(TAU * ring + 0.5)); }
vec2 inner(Walk w, Field field, float a) {
  float size = U_PARAMS0.x;
  if (w.distribution < 3) {
    float left = max(abs(w.p.y - (a + 0.5) * field.pitch) - field.moves.y, 0.0);
    float span = field.moves.x + sqrt(max(field.reach * field.reach - left * left, 0.0));
    float shift = shiftOf(w, a);
    float column = floor(w.p.x / size - shift);
    vec2 columns = vec2(ceil((w.p.x - span) / size - 0.5 - shift), floor((w.p.x + span) / size - 0.5 - shift));
    return clamp(columns, column - field.cells, column + field.cells);
  }
  if (w.distribution == 3) {
    float radius = a * size;
    float cosine = (radius * radius + w.away * w.away - w.reach * w.reach) / max(2.0 * radius * w.away, 1e-6);
    float part = cosine <= -1.0 || a < 0.5 ? 0.5 : acos(min(cosine, 1.0)) / TAU;
    float count = ringSize(a);
    float first = ceil((w.turn - part) * count - 0.001);
    return vec2(first, min(floor((w.turn + part) * count + 0.001), first + count - 1.0));
  }
  return w.isLattice ? vec2(ceil(w.start.y - w.spans.y), floor(w.start.y + w.spans.y)) : vec2(ceil(w.grains.x), floor(w.grains.y));
}
struct Cell { bool exists; ivec2 id; vec2 middle; uint order; };
Cell cellAt(Walk w, Field field, float a, float b) {
  float size = U_PARAMS0.x;
  if (w.distribution < 3) return Cell(true, ivec2(b, a), vec2((b + 0.5 + shiftOf(w, a)) * size, (a + 0.5) * field.pitch), 0u);
  float ring = a;
  float index = mod(b, ringSize(a));
  float turn = index / ringSize(a);
  float radius = a * size;
  uint order = (uint(ring) << 16) | uint(index);
  bool exists = true;
  if (w.distribution == 4) {
    float n = w.isLattice ? a * w.steps.x + b * w.steps.y : b;
    exists = n >= w.grains.x && n <= w.grains.y;
    order = uint(max(n, 0.0));
    turn = w.isLattice ? a * w.turns.x + b * w.turns.y : float(order * 1640531527u) / 4294967296.0;
    ring = floor(sqrt(max(n, 0.0) / PI));
    index = n - ceil(PI * ring * ring);
    radius = sqrt(max(n, 0.0) / PI) * size;
  }
  return Cell(exists, ivec2(index, ring), w.center + radius * vec2(cos(TAU * turn), sin(TAU * turn)), order);
}
`
