import type { RenderTarget, RunPass } from '../../gpu/gpu-types.ts'
import { ALPHA_GLSL, PASS_HEAD_GLSL } from '../../gpu/pass-glsl.ts'
import { packSlots } from '../../gpu/pass-uniforms.ts'
import { unitePixels } from '../../gpu/pixel-rect.ts'

// uTex0 a layer in straight alpha, uTex1 particles in premultiplied colour; 20 how much of the layer shows. Writes
// straight alpha.
const PARTICLE_MERGE_FRAG = `${PASS_HEAD_GLSL}${ALPHA_GLSL}
void main() {
  ivec2 at = ivec2(gl_FragCoord.xy);
  vec4 layer = premultiplied(texelFetch(uTex0, at, 0)) * U_PARAMS0.x;
  vec4 particles = texelFetch(uTex1, at, 0);
  outColor = straight(particles + layer * (1.0 - particles.a));
}
`

export function runParticleMerge(
  pass: RunPass,
  layer: RenderTarget | null,
  particles: RenderTarget,
  output: RenderTarget,
): void {
  const region = unitePixels(layer?.drawn ?? null, particles.drawn)
  const inputs = [layer?.texture ?? null, particles.texture]
  pass(output, 'particle-emitter-merge', PARTICLE_MERGE_FRAG, packSlots({ 20: layer ? 1 : 0 }), inputs, { region })
}
