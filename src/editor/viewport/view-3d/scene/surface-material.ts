import {
  DoubleSide,
  GLSL3,
  Matrix3,
  RawShaderMaterial,
  type Object3D,
  type Texture,
  Vector2,
  Vector3,
  Vector4,
} from 'three'
import type { Affine2D } from '../../../../document/records/geometry-types.ts'
import type { Color } from '../../../../document/records/value-types.ts'

const VERTEX_SHADER = `
uniform mat4 modelMatrix, modelViewMatrix, projectionMatrix;
in vec3 position;
out vec2 vOnBox;
out float vHeight;
void main() {
  vOnBox = position.xy;
  vHeight = (modelMatrix * vec4(position, 1.0)).y;
  gl_Position = projectionMatrix * (modelViewMatrix * vec4(position, 1.0));
}`

const FRAGMENT_SHADER = `
// sRGB as it is shown. The picture is premultiplied, so that its edges filter without a dark rim; the output is straight.
precision highp float;
uniform sampler2D uPicture;
uniform mat3 uToPicture;
uniform vec4 uColor;
uniform vec3 uPass;
uniform vec2 uHatchSize;
in vec2 vOnBox;
in float vHeight;
out vec4 outColor;
void main() {
  vec4 color = uColor;
  if (uToPicture[2].z > 0.0) {
    vec2 uv = (uToPicture * vec3(vOnBox, 1.0)).xy;
    // Mixed from two of its sizes, a picture made smaller would be softer than in the composition.
    vec4 texel = texture(uPicture, uv, -0.5);
    vec2 beyond = abs(uv - 0.5) - 0.5 - fwidth(uv);
    color *= vec4(texel.rgb / max(texel.a, 1e-4), max(beyond.x, beyond.y) > 0.0 ? 0.0 : texel.a);
  } else if (uHatchSize.x > 0.0) {
    color.rgb *= mix(0.78, 0.64, smoothstep(0.42, 0.55, fract(dot(vOnBox, uHatchSize) / 60.0)));
  }
  if (color.a < max(uPass.z, 0.004) || uPass.x * (vHeight - uPass.y) < 0.0) discard;
  outColor = color;
}`

/**
 * What one pass sets for all materials: the side of the floor that is drawn (1 above, -1 below, 0 both), the floor's
 * height, and the least alpha that counts.
 */
export type PassUniform = { value: Vector3 }

/** Of all surfaces and lines of the scene. They share one program, whatever their look, so none is ever compiled anew. */
export class SurfaceMaterial extends RawShaderMaterial {
  declare uniforms: {
    uPicture: { value: Texture | null }
    /** Zeros without a picture. */
    uToPicture: { value: Matrix3 }
    uColor: { value: Vector4 }
    /** The box in the layer's pixels; 0 for no hatching. */
    uHatchSize: { value: Vector2 }
    uPass: PassUniform
  }

  constructor(pass: PassUniform) {
    super({
      glslVersion: GLSL3,
      vertexShader: VERTEX_SHADER,
      fragmentShader: FRAGMENT_SHADER,
      side: DoubleSide,
      transparent: true,
      depthWrite: false,
    })
    this.uniforms = {
      uPicture: { value: null },
      uToPicture: { value: new Matrix3().multiplyScalar(0) },
      uColor: { value: new Vector4(1, 1, 1, 1) },
      uHatchSize: { value: new Vector2() },
      uPass: pass,
    }
  }

  /** `toPicture` leads from the surface to the picture, whose sides have a length of 1. */
  setPicture(picture: Texture | null, toPicture: Affine2D | null): void {
    this.uniforms.uPicture.value = picture
    if (!toPicture) return void this.uniforms.uToPicture.value.multiplyScalar(0)
    const [a, b, c, d, e, f] = toPicture
    this.uniforms.uToPicture.value.set(a, c, e, b, d, f, 0, 0, 1)
  }

  setColor({ r, g, b }: Color, opacity = 1): void {
    this.opacity = Math.min(1, Math.max(0, opacity))
    this.uniforms.uColor.value.set(r, g, b, this.opacity)
  }
}

/** Its `matrixWorld` is set when the document changes, and nothing is derived from frame to frame. */
export function placedByHand<Drawn extends Object3D>(object: Drawn, renderOrder = 0): Drawn {
  return Object.assign(object, {
    matrixAutoUpdate: false,
    matrixWorldAutoUpdate: false,
    frustumCulled: false,
    renderOrder,
  })
}
