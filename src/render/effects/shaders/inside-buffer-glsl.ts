/** How much of a pixel of uTex0 lies within it: beyond its border is nothing, and the border is as soft as any edge. */
export const INSIDE_BUFFER_GLSL = `float insideBuffer(vec2 b) {
  vec2 inside = clamp(b + 0.5, 0.0, 1.0) * clamp(vec2(textureSize(uTex0, 0)) + 0.5 - b, 0.0, 1.0);
  return inside.x * inside.y;
}
`
