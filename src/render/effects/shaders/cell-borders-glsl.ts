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
  // Most pixels lie in one cell.
  vec2 to = ceil(share);
  for (float y = floor(share.y); y <= to.y; y++) {
    for (float x = floor(share.x); x <= to.x; x++) {
      vec2 weight = mix(1.0 - share, share, vec2(x, y));
      sum += inCell(mix(first, last, vec2(x, y)), p) * weight.x * weight.y;
    }
  }
  return sum;
}
`
