import { PASS_HEAD_GLSL } from '../../gpu/pass-glsl.ts'
import { DITHERING_GLSL } from './dithering-glsl.ts'

// Places and distances are packed into bytes, so that every GPU holds them exactly: a place as two bytes each for
// column and row, counted from 1, with 0 for none; a distance as 24 bits of the picture's diagonal.
const PACKING_GLSL = `${PASS_HEAD_GLSL}
bool isInside(ivec2 p, ivec2 size) { return all(greaterThanEqual(p, ivec2(0))) && all(lessThan(p, size)); }
vec4 packedPlace(ivec2 p) {
  ivec2 q = p + 1;
  return vec4(q.x / 256, q.x % 256, q.y / 256, q.y % 256) / 255.0;
}
ivec2 placeIn(vec4 c) {
  ivec4 bytes = ivec4(floor(c * 255.0 + 0.5));
  return bytes.xz * 256 + bytes.yw - 1;
}
vec4 packedDistance(float d) {
  int q = int(floor(clamp(d, 0.0, 1.0) * 16777215.0 + 0.5));
  return vec4(vec3(q / 65536, q / 256 % 256, q % 256) / 255.0, 1.0);
}
float distanceIn(vec4 c) {
  ivec3 bytes = ivec3(floor(c.rgb * 255.0 + 0.5));
  return float(bytes.r * 65536 + bytes.g * 256 + bytes.b) / 16777215.0;
}
`

// 20 the step of alpha that makes an edge. The border of the buffer is one too.
export const DISTANCE_EDGE_SEED_FRAG = `${PACKING_GLSL}
void main() {
  ivec2 at = ivec2(gl_FragCoord.xy);
  ivec2 size = textureSize(uTex0, 0);
  float alpha = texelFetch(uTex0, at, 0).a;
  bool isEdge = false;
  for (int i = 0; i < 9; i++) {
    ivec2 p = at + ivec2(i % 3, i / 3) - 1;
    float other = isInside(p, size) ? texelFetch(uTex0, p, 0).a : 0.0;
    if (other <= 0.0 || abs(alpha - other) > U_PARAMS0.x) isEdge = true;
  }
  outColor = isEdge && alpha > 0.0 ? packedPlace(at) : vec4(0.0);
}
`

// Each pixel takes the nearest of the edges that it and eight others, 22 pixels away, know of.
export const DISTANCE_EDGE_FLOOD_FRAG = `${PACKING_GLSL}
void main() {
  ivec2 at = ivec2(gl_FragCoord.xy);
  ivec2 size = textureSize(uTex0, 0);
  vec4 nearest = vec4(0.0);
  int least = 2147483647;
  for (int i = 0; i < 9; i++) {
    ivec2 p = at + (ivec2(i % 3, i / 3) - 1) * int(U_PARAMS0.z);
    if (!isInside(p, size)) continue;
    vec4 c = texelFetch(uTex0, p, 0);
    ivec2 place = placeIn(c);
    ivec2 d = place - at;
    int squared = d.x * d.x + d.y * d.y;
    if (place.x < 0 || squared >= least) continue;
    least = squared;
    nearest = c;
  }
  outColor = nearest;
}
`

// uTex0 the nearest edges, uTex1 the layer. 21 also measures outside of the layer, within the frame in 25, 26, 28, 29;
// 24 the diagonal.
export const DISTANCE_EDGE_MEASURE_FRAG = `${PACKING_GLSL}
float alphaAt(ivec2 p) { return isInside(p, textureSize(uTex1, 0)) ? texelFetch(uTex1, p, 0).a : 0.0; }
// An edge lies within its pixel or the next, as far out as they are covered. So it moves evenly with a slow layer.
float beyond(ivec2 place, float whole) {
  if (whole <= 0.0) return 1.0 - alphaAt(place);
  vec2 outward = vec2(0.0);
  for (int i = 0; i < 9; i++) {
    ivec2 way = ivec2(i % 3, i / 3) - 1;
    outward -= alphaAt(place + way) * vec2(way);
  }
  ivec2 next = place + ivec2(round(outward / max(max(abs(outward.x), abs(outward.y)), 1e-4)));
  float covered = next == place ? 0.0 : alphaAt(next);
  return min(alphaAt(place) / whole, 1.0) - 1.0 + min(covered / whole, 1.0);
}
// Of two edges whose pixels are as far away, only one was kept: the neighbours may know the other, which can be nearer.
const ivec2 WAYS[5] = ivec2[5](ivec2(0), ivec2(-1, 0), ivec2(1, 0), ivec2(0, -1), ivec2(0, 1));
float nearestEdge(ivec2 at, float alpha) {
  float least = 1e9;
  for (int i = 0; i < 5; i++) {
    if (!isInside(at + WAYS[i], textureSize(uTex0, 0))) continue;
    ivec2 place = placeIn(texelFetch(uTex0, at + WAYS[i], 0));
    float pixels = distance(vec2(at), vec2(place));
    if (place.x >= 0 && pixels < least) least = min(least, pixels + beyond(place, alpha));
  }
  return least < 1e9 ? least : 0.0;
}
void main() {
  ivec2 at = ivec2(gl_FragCoord.xy);
  vec2 inFrame = gl_FragCoord.xy - U_PARAMS1.yz;
  bool isVisible = all(greaterThanEqual(inFrame, vec2(0.0))) && all(lessThan(inFrame, U_PARAMS2.xy));
  float alpha = alphaAt(at);
  bool isCovered = U_PARAMS0.y > 0.5 ? isVisible : alpha > 0.0;
  float pixels = isCovered ? nearestEdge(at, alpha) : 0.0;
  outColor = packedDistance(pixels / U_PARAMS1.x);
}
`

export const DISTANCE_EDGE_MAX_FRAG = `${PACKING_GLSL}
void main() {
  float most = 0.0;
  for (int i = 0; i < 4; i++) {
    ivec2 p = 2 * ivec2(gl_FragCoord.xy) + ivec2(i % 2, i / 2);
    if (isInside(p, textureSize(uTex0, 0))) most = max(most, distanceIn(texelFetch(uTex0, p, 0)));
  }
  outColor = packedDistance(most);
}
`

// uTex0 the distances, uTex1 the layer, uTex2 the largest distance. 21, 25, 26, 28 and 29 as above; 23 inverts.
export const DISTANCE_EDGE_COMPOSITE_FRAG = `${PACKING_GLSL}${DITHERING_GLSL}
void main() {
  ivec2 at = ivec2(gl_FragCoord.xy);
  float most = distanceIn(texelFetch(uTex2, ivec2(0), 0));
  float grey = most > 0.0 ? clamp(distanceIn(texelFetch(uTex0, at, 0)) / most, 0.0, 1.0) : 0.0;
  if (U_PARAMS0.w > 0.5) grey = 1.0 - grey;
  vec2 inFrame = gl_FragCoord.xy - U_PARAMS1.yz;
  bool isVisible = all(greaterThanEqual(inFrame, vec2(0.0))) && all(lessThan(inFrame, U_PARAMS2.xy));
  float alpha = U_PARAMS0.y > 0.5 ? float(isVisible) : texelFetch(uTex1, at, 0).a;
  outColor = alpha > 0.0 ? vec4(dithered(vec4(grey)).rgb, alpha) : vec4(0.0);
}
`
