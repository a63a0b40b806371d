/**
 * `cellBits`: three random numbers of 32 bits for each cell of a lattice, the same on every GPU, which the sine of a
 * large number is not. `cellValue` is one of them from 0 to 1.
 */
export const CELL_NOISE_GLSL = `uvec3 cellBits(ivec3 cell) {
  uvec3 v = uvec3(cell) * 1664525u + 1013904223u;
  v.x += v.y * v.z;
  v.y += v.z * v.x;
  v.z += v.x * v.y;
  v ^= v >> 16u;
  v.x += v.y * v.z;
  v.y += v.z * v.x;
  v.z += v.x * v.y;
  return v;
}
float cellValue(ivec3 cell) { return float(cellBits(cell).x >> 8u) / 16777215.0; }
`
