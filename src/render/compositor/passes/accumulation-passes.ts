import type { RenderTarget, RunPass } from '../../gpu/gpu-types.ts'
import { ALPHA_GLSL, PASS_HEAD_GLSL } from '../../gpu/pass-glsl.ts'
import { packSlots } from '../../gpu/pass-uniforms.ts'
import { unitePixels } from '../../gpu/pixel-rect.ts'

// uTex0 the new echo, uTex1 the echoes so far, both straight; 20 operator, 21 intensity, 22 weight of "Blend", 23 keeps
// light that is brighter than white.
const ECHO_COMBINE_FRAG = `${PASS_HEAD_GLSL}${ALPHA_GLSL}
void main() {
  ivec2 at = ivec2(gl_FragCoord.xy);
  vec4 echo = premultiplied(texelFetch(uTex0, at, 0));
  vec4 e = vec4(echo.rgb * U_PARAMS0.y, echo.a * clamp(U_PARAMS0.y, 0.0, 1.0));
  vec4 a = premultiplied(texelFetch(uTex1, at, 0));
  float kind = U_PARAMS0.x;
  vec4 c;
  if (kind < 0.5) c = vec4(a.rgb + e.rgb, min(a.a + e.a, 1.0));
  else if (kind < 1.5) c = max(a, e);
  else if (kind < 2.5) c = min(a, e);
  else if (kind < 3.5) {
    vec3 screened = 1.0 - (1.0 - a.rgb) * (1.0 - clamp(e.rgb, 0.0, 1.0));
    vec3 brighter = max(a.rgb, e.rgb);
    if (U_PARAMS0.w > 0.5) screened = mix(screened, brighter, greaterThan(brighter, vec3(1.0)));
    c = vec4(screened, a.a + e.a * (1.0 - a.a));
  }
  else if (kind < 4.5) c = a + e * (1.0 - a.a);
  else if (kind < 5.5) c = e + a * (1.0 - e.a);
  else c = mix(a, e, U_PARAMS0.z);
  outColor = straight(c);
  if (U_PARAMS0.w < 0.5) outColor.rgb = clamp(outColor.rgb, 0.0, 1.0);
}
`

interface EchoStep {
  echo: RenderTarget
  before: RenderTarget
  output: RenderTarget
  /** As the effect's operators are numbered: add, maximum, minimum, screen, in back, in front, blend. */
  operator: number
  intensity: number
  /** Of the new echo, when blending. */
  weight?: number
  isFloat?: boolean
}

/** Combines an echo with those before. */
export function runEchoStep(pass: RunPass, step: EchoStep): void {
  const uniforms = packSlots({ 20: [step.operator, step.intensity, step.weight ?? 0, Number(step.isFloat ?? false)] })
  const region = unitePixels(step.echo.drawn, step.before.drawn)
  const inputs = [step.echo.texture, step.before.texture]
  pass(step.output, 'echo-combine', ECHO_COMBINE_FRAG, uniforms, inputs, { region })
}
