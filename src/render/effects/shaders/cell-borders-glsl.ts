/**
 * For pictures made of cells: `inCell(cell, p)` tells what one looks like at a place of the layer, and `acrossCells` what
 * a pixel does, on which up to four of them meet. Without it the cells of turned layers would have jagged borders.
 */
export const acrossCellsGlsl = (type: 'float' | 'vec4') => `${type} acrossCells(vec2 p, vec2 size) {
  vec2 pixel = vec2(pixelSpan(vec2(1.0, 0.0)), pixelSpan(vec2(0.0, 1.0)));
  vec2 first = floor((p - 0.5 * pixel) / size);
  vec2 last = floor((p + 0.5 * pixel) / size);
  vec2 share = clamp(((p + 0.5 * pixel - last * size) / pixel - 0.5) * 1.01 + 0.5, 0.0, 1.0);
  ${type} sum = ${type}(0.0);
  for (int i = 0; i < 4; i++) {
    vec2 side = vec2(i & 1, i >> 1);
    vec2 weight = mix(1.0 - share, share, side);
    if (weight.x * weight.y > 0.0) sum += inCell(mix(first, last, side), p) * weight.x * weight.y;
  }
  return sum;
}
`
