import type { RenderTarget } from '../../gpu/gpu-types.ts'
import { PASS_HEAD_GLSL } from '../../gpu/pass-glsl.ts'
import { packSlots } from '../../gpu/pass-uniforms.ts'
import type { EngineContext } from '../engine/engine-context.ts'

// Straight colour is as strong in a pixel that a layer barely touches as in its middle. Here it fades with the alpha of
// such pixels, but isn't weaker where the whole layer is half transparent.
const MAP_EDGES_FRAG = `${PASS_HEAD_GLSL}
void main() {
  ivec2 at = ivec2(gl_FragCoord.xy);
  vec4 c = texelFetch(uTex0, at, 0);
  outColor = c;
  if (c.a <= 0.0 || c.a >= 1.0) return;
  ivec2 last = textureSize(uTex0, 0) - 1;
  float most = c.a;
  for (int i = 0; i < 9; i++) {
    most = max(most, texelFetch(uTex0, clamp(at + ivec2(i % 3, i / 3) - 1, ivec2(0), last), 0).a);
  }
  outColor.rgb *= c.a / most;
}
`

/** Fills a target with a map whose colours effects read as numbers: they then change evenly while it moves. */
export function drawWithSoftEdges(engine: EngineContext, map: RenderTarget, output: RenderTarget): RenderTarget {
  engine.pass(output, 'map-edges', MAP_EDGES_FRAG, packSlots({}), [map.texture], { region: map.drawn })
  return output
}
