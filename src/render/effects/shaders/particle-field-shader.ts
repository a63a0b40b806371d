import { PARTICLE_WALK_GLSL } from './particle-walk-glsl.ts'

// Particle Field: each cell of a lattice over the layer may hold a grain, which has the layer's colour at that cell, or
// shows another layer. A pixel looks for all grains that can reach it.
// 8, 9 the middle of the content, 10 the density, 12 the evolution in turns, 13 the seed, 14, 15 which of how many runs
// this is, 16 to 19 where uTex1 shows the other layer, 20 the size of a cell, 21 that of a grain in cells, 22, 23 the
// centre, 24, 25 how far grains move in cells, 26 how much they grow, 27 turn (degrees) and 28 fade, 29 the size of the
// noise in cells, 30 the flags.

const RANDOM_GLSL = `uint mixedBits(uint h) {
  h = (h ^ (h >> 16)) * 0x7feb352du;
  h = (h ^ (h >> 15)) * 0x846ca68bu;
  return h ^ (h >> 16);
}
float unitOf(uint h) { return float(h >> 8) / 16777216.0; }
uint keyOf(ivec2 cell) {
  return (uint(cell.x) * 0x27d4eb2du) ^ (uint(cell.y) * 0x9e3779b9u) ^ (uint(U_COLOR1.y) * 0x85ebca6bu);
}
// A smooth curve through random values, one for each whole x.
float octave(uint key, uint channel, float x) {
  int i = int(floor(x));
  float f = x - floor(x);
  uint base = mixedBits(key + channel * 0xc2b2ae35u);
  vec4 p;
  for (int m = 0; m < 4; m++) p[m] = unitOf(mixedBits(base + uint(i + m - 1) * 0x2545f491u));
  float a = p.z - p.x;
  float b = 2.0 * p.x - 5.0 * p.y + 4.0 * p.z - p.w;
  float c = 3.0 * (p.y - p.z) + p.w - p.x;
  return 2.0 * p.y + ((c * f + b) * f + a) * f - 1.0;
}
// From -1 to 1.
float wiggle(uint key, uint channel) {
  float sum = 0.0;
  for (uint i = 0u; i < 2u; i++) {
    sum += octave(key, channel + 32u * i, U_COLOR1.x * (i == 0u ? 1.0 : 2.17)) * (i == 0u ? 1.0 : 0.32);
  }
  return sum / 1.65;
}
`

const GRAIN_GLSL = `bool has(int flag) { return (int(U_PARAMS2.z + 0.5) & flag) != 0; }
int choice(int shift) { return (int(U_PARAMS2.z + 0.5) >> shift) & 7; }
bool showsLayer() { return has(128); }
vec2 content() { return 0.5 * U_M1.zw; }
const int REPEATS_EDGE = 1;
const int IS_SHARP = 2;
const int HAS_MAP = 4;
const int MAP_IS_DRAWN = 8;

// How grains of a cell vary: by noise, which may be the same for several cells, or by a map.
struct Variation { bool isMapped; float map; uvec4 keys; vec2 blend; };
Variation variationOf(ivec2 cell, uint key, vec2 place) {
  Variation v = Variation(has(HAS_MAP), 0.0, uvec4(key), vec2(0.0));
  if (v.isMapped) {
    vec2 at = fromLocal(place);
    bool isInside = all(greaterThanEqual(at, vec2(0.0))) && all(lessThanEqual(at, vec2(textureSize(uTex2, 0))));
    if (!has(MAP_IS_DRAWN) || !isInside) return v;
    vec4 c = sampleStraight(uTex2, at);
    int channel = choice(4);
    float value = channel == 0 ? luma709(c.rgb) : channel == 1 ? c.r : channel == 2 ? c.g : channel == 3 ? c.b : c.a;
    v.map = (2.0 * clamp(value, 0.0, 1.0) - 1.0) * (channel == 4 ? 1.0 : c.a);
  } else if (U_PARAMS2.y > 1.0) {
    vec2 q = (choice(11) > 2 ? place / U_PARAMS0.x - 0.5 : vec2(cell)) / U_PARAMS2.y;
    ivec2 corner = ivec2(floor(q));
    v.keys = uvec4(keyOf(corner), keyOf(corner + ivec2(1, 0)), keyOf(corner + ivec2(0, 1)), keyOf(corner + 1));
    v.blend = smoothstep(0.0, 1.0, fract(q));
  }
  return v;
}
float varied(Variation v, uint channel) {
  if (v.isMapped) return v.map;
  float sum = 0.0;
  for (int i = 0; i < 4; i++) {
    vec2 share = mix(1.0 - v.blend, v.blend, vec2(i & 1, i >> 1));
    if (share.x * share.y > 0.0) sum += wiggle(v.keys[i], channel) * share.x * share.y;
  }
  return sum;
}
// For channels in a row, of which only those with an amount are worked out.
vec3 variedBy(Variation v, uint channel, vec3 amounts) {
  for (int i = 0; i < 3; i++) if (amounts[i] != 0.0) amounts[i] *= varied(v, channel + uint(i));
  return amounts;
}

vec4 tap(vec2 place) {
  vec2 limit = max(content() - 0.5, 0.0);
  return samplePremultiplied(uTex0, fromLocal(has(REPEATS_EDGE) ? clamp(place, -limit, limit) : place));
}
vec4 colourOfCell(vec2 place, float pitch) {
  float side = has(IS_SHARP) || showsLayer() ? 1.0 : 4.0;
  vec4 sum = vec4(0.0);
  for (float y = 0.5; y < side; y++) {
    for (float x = 0.5; x < side; x++) sum += tap(place + (vec2(x, y) / side - 0.5) * vec2(U_PARAMS0.x, pitch));
  }
  return straight(sum / (side * side));
}
// The other layer, shrunk to a grain. A pixel shows the mean of what it covers.
vec4 stampAt(vec2 p, vec2 reach) {
  vec2 shrunk = U_COLOR2.zw * pixelSize() / max(2.0 * reach, 1e-6);
  vec2 counts = clamp(ceil(shrunk - 0.01), 1.0, 6.0);
  vec2 middle = clamp(p / max(2.0 * reach, 1e-6) + 0.5, 0.0, 1.0) * U_COLOR2.zw;
  vec4 sum = vec4(0.0);
  for (float y = 0.5; y < counts.y; y++) {
    for (float x = 0.5; x < counts.x; x++) {
      vec2 at = clamp(middle + (vec2(x, y) / counts - 0.5) * shrunk * step(1.5, counts), vec2(0.5), U_COLOR2.zw - 0.5);
      sum += samplePremultiplied(uTex1, U_COLOR2.xy + at);
    }
  }
  return straight(sum / (counts.x * counts.y));
}
float toPolygon(vec2 p, float sides, float turn) {
  float part = TAU / sides;
  return length(p) * cos(mod(angleOf(p) + turn, part) - 0.5 * part);
}
// From its edge, below 0 inside. a is the way from its middle to the nearest point of the edge.
float toShape(vec2 p, float a) {
  int shape = choice(8);
  if (shape == 0) return max(abs(p.x), abs(p.y)) - a;
  if (shape == 1) return length(p) - a;
  if (shape == 2) return (abs(p.x) + abs(p.y) - a) * 0.70710678;
  if (shape == 3) return toPolygon(p, 3.0, 0.52359878) - a;
  return shape == 4 ? toPolygon(p, 5.0, 0.94247780) - a : toPolygon(p, 6.0, -1.04719755) - a;
}
// How far the corners are from the middle, compared with that.
float cornerReach() {
  if (showsLayer()) return length(U_COLOR2.zw) / max(max(U_COLOR2.z, U_COLOR2.w), 1e-6);
  int shape = choice(8);
  return shape == 0 ? 1.41421356 : shape < 3 ? 1.0 : 1.0 / cos(TAU / (shape == 3 ? 6.0 : shape == 4 ? 10.0 : 12.0));
}
`

const FIELD_GLSL = `struct Field { float pitch; float soft; float apothem; float reach; vec2 moves; float mostMove; float cells; };
Field fieldOf() {
  float size = U_PARAMS0.x;
  float growth = 1.0 + abs(U_PARAMS1.z);
  float radius = 0.5 * U_PARAMS0.y * cornerReach() * growth;
  vec2 moves = abs(U_PARAMS1.xy);
  float cells = clamp(ceil(max(moves.x, moves.y) + radius), 1.0, 40.0);
  float soft = max(0.5 * pixelSize(), 1e-5);
  // No grain moves farther than pixels look for it.
  float mostMove = max((cells - radius) * size, 0.0);
  float pitch = size * (choice(11) == 2 ? 0.86602540 : 1.0);
  return Field(pitch, soft, 0.5 * size * U_PARAMS0.y, radius * size + soft, min(moves * size, mostMove), mostMove, cells);
}
// What the grain of a cell adds to a place, premultiplied.
vec4 grainAt(vec2 p, ivec2 cell, vec2 middle, Field field) {
  vec2 left = max(abs(p - middle) - field.moves, 0.0);
  if (dot(left, left) > field.reach * field.reach) return vec4(0.0);
  uint key = keyOf(cell);
  if (U_SIZE.z < 1.0 && unitOf(mixedBits(key)) >= U_SIZE.z) return vec4(0.0);
  float runs = U_COLOR1.w;
  if (showsLayer() && runs > 1.5 && floor(unitOf(mixedBits(key + 7u * 0xc2b2ae35u)) * runs) != U_COLOR1.z) return vec4(0.0);
  Variation v = variationOf(cell, key, middle);
  vec2 move = variedBy(v, 1u, vec3(U_PARAMS1.xy, 0.0)).xy * U_PARAMS0.x;
  p -= middle + clamp(move, -field.mostMove, field.mostMove);
  if (dot(p, p) > field.reach * field.reach) return vec4(0.0);
  vec3 change = variedBy(v, 3u, vec3(U_PARAMS1.zw, U_PARAMS2.x));
  float scale = max(1.0 + change.x, 0.0);
  p = turned(p, -radians(change.y));
  vec2 stamp = field.apothem * scale * U_COLOR2.zw / max(max(U_COLOR2.z, U_COLOR2.w), 1e-6);
  vec2 beyond = abs(p) - stamp;
  float away = showsLayer() ? max(beyond.x, beyond.y) : toShape(p, field.apothem * scale);
  float coverage = 1.0 - smoothstep(-field.soft, field.soft, away);
  if (coverage <= 0.0) return vec4(0.0);
  vec4 c = colourOfCell(middle, field.pitch);
  if (c.a <= 0.0) return vec4(0.0);
  if (showsLayer()) c = stampAt(p, stamp) * vec2(1.0, c.a).xxxy;
  return vec4(c.rgb, 1.0) * c.a * coverage * clamp(1.0 + change.z, 0.0, 1.0);
}
`

// Rows are walked from the top, and upper grains lie on top. Those round a centre are found in any order and sorted: the
// inner ones lie on top.
const LAYERS_GLSL = `const int MOST_LAYERS = 8;
vec4 grainsAt(vec2 p, Field field) {
  Walk w = walkFor(p, field);
  uint orders[MOST_LAYERS];
  vec4 layers[MOST_LAYERS];
  int count = 0;
  vec4 seen = vec4(0.0);
  vec2 rows = outer(w, field);
  for (float a = rows.x; a <= rows.y; a++) {
    vec2 columns = inner(w, field, a);
    for (float b = columns.x; b <= columns.y; b++) {
      Cell cell = cellAt(w, field, a, b);
      vec4 grain = cell.exists ? grainAt(p, cell.id, cell.middle, field) : vec4(0.0);
      if (grain.a <= 0.0) continue;
      if (w.distribution < 3) {
        seen += grain * (1.0 - seen.a);
        if (seen.a > 0.9995) return seen;
        continue;
      }
      int at = min(count, MOST_LAYERS - 1);
      if (count == MOST_LAYERS && orders[at] < cell.order) continue;
      for (; at > 0 && orders[at - 1] > cell.order; at--) {
        orders[at] = orders[at - 1];
        layers[at] = layers[at - 1];
      }
      orders[at] = cell.order;
      layers[at] = grain;
      count = min(count + 1, MOST_LAYERS);
    }
  }
  for (int i = 0; i < count; i++) seen += layers[i] * (1.0 - seen.a);
  return seen;
}
`

export const PARTICLE_FIELD_FRAG = `uniform sampler2D uTex1;
uniform sampler2D uTex2;
${RANDOM_GLSL}${GRAIN_GLSL}${FIELD_GLSL}${PARTICLE_WALK_GLSL}${LAYERS_GLSL}void main() {
  vec4 here = texelHere();
  bool isFirst = U_COLOR1.z < 0.5;
  bool lacksLayer = showsLayer() && min(U_COLOR2.z, U_COLOR2.w) <= 0.5;
  fragColor = lacksLayer && U_COLOR1.w < 1.5 ? here : vec4(0.0);
  if (lacksLayer || U_SIZE.z <= 0.0) return;
  vec2 p = toLocal(gl_FragCoord.xy);
  if (has(REPEATS_EDGE) && any(greaterThan(abs(p), content()))) {
    fragColor = isFirst ? here : vec4(0.0);
    return;
  }
  fragColor = straight(grainsAt(p, fieldOf()));
}
`
