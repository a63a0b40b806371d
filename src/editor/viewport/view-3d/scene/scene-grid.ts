/*
 * Draws an endless grid with a single quad over the whole view, whose fragment shader finds where
 * each pixel's line of sight meets the grid's plane. Before a frame, update chooses that plane
 * from the camera's direction and writes the matrices, colours and fade distances into uniforms
 * which the material holds by reference. Grid coordinates are composition pixels, while fade and
 * glow are measured in scene units. The camera's matrices must be current when update runs.
 */
import {
  type Camera,
  DoubleSide,
  GLSL3,
  Matrix4,
  Mesh,
  OrthographicCamera,
  PlaneGeometry,
  RawShaderMaterial,
  Vector2,
  Vector3,
} from 'three'
import { rootMatrix, type Size, UNITS_PER_PIXEL } from './scene-space.ts'
import type { SceneTheme } from './scene-theme.ts'
import { placedByHand } from './surface-material.ts'

/**
 * The quad's corners already are clip coordinates from -1 to 1, so neither the camera nor the
 * mesh's own matrix moves it.
 */
const VERTEX_SHADER = `
in vec3 position;
out vec2 vScreen;
void main() {
  vScreen = position.xy;
  gl_Position = vec4(position.xy, 0.0, 1.0);
}`

/**
 * Line spacing grows in powers of ten, so that the finest cells stay at least 14 pixels wide. With
 * a spacing of 0.5 and one unit per pixel, the level is log10(28) = 1.45: the finest lines are 5
 * apart and 45% faded out. As the fraction f nears 1 they vanish, and the next set has sunk to
 * their weight, so the change of level shows no jump.
 */
const FRAGMENT_SHADER = `
// sRGB, straight alpha. Each pixel looks for the point where its line of sight meets the grid's plane, z = 0.
precision highp float;
uniform mat4 uClipToGrid, uGridToWorld, uGridToClip;
uniform vec3 uAxisX, uAxisY, uFocus, uEye;
uniform vec2 uOrigin, uFade;
uniform float uSpacing, uFocusRadius;
in vec2 vScreen;
out vec4 outColor;

const float OPACITY = 0.18;
const float SMALLEST_CELL = 14.0;
const float MINOR = 0.35;
const float MIDDLE = 0.7;

vec3 unproject(float z) {
  vec4 point = uClipToGrid * vec4(vScreen, z, 1.0);
  return point.xyz / point.w;
}

float lines(vec2 p, vec2 perPixel, float spacing) {
  vec2 pixels = abs(fract(p / spacing - 0.5) - 0.5) / max(perPixel / spacing, 1e-7);
  return 1.0 - min(min(pixels.x, pixels.y), 1.0);
}

float allLines(vec2 p, vec2 perPixel) {
  float unit = max(perPixel.x, perPixel.y);
  float level = max(log(unit * SMALLEST_CELL / uSpacing) / log(10.0), 0.0);
  float f = fract(level);
  float finest = uSpacing * pow(10.0, floor(level));
  float big = uSpacing * 1000.0;
  float weight = lines(p, perPixel, finest) * MINOR * (1.0 - f);
  weight = max(weight, lines(p, perPixel, finest * 10.0) * mix(MIDDLE, MINOR, f));
  weight = max(weight, lines(p, perPixel, finest * 100.0) * MIDDLE);
  weight = max(weight, lines(p, perPixel, finest * 1000.0) * MIDDLE * f);
  return max(weight, lines(p, perPixel, big) * MIDDLE * smoothstep(SMALLEST_CELL, 2.0 * SMALLEST_CELL, big / unit));
}

void main() {
  vec3 near = unproject(-1.0);
  vec3 middle = unproject(0.0);
  float rise = middle.z - near.z;
  // Measured back from the middle: the near plane of an orthographic camera is too far off for single precision.
  float back = middle.z / (rise < 0.0 ? min(rise, -1e-12) : max(rise, 1e-12));
  vec4 hit = vec4(middle.xy + (near.xy - middle.xy) * back, 0.0, 1.0);
  vec2 p = hit.xy - uOrigin;
  vec4 clip = uGridToClip * hit;
  float depth = clip.z / clip.w * 0.5 + 0.5;
  // Derivatives come before any pixel is discarded, as its neighbours need it.
  vec2 perPixel = max(fwidth(p), 1e-6);
  // A little farther than it is, so that a layer that lies on the floor covers it.
  gl_FragDepth = min(depth + 0.75 * fwidth(depth) + 4e-7, 1.0);
  if (back >= 1.0 || clip.w <= 0.0 || abs(clip.z) > clip.w) discard;

  vec3 inScene = (uGridToWorld * hit).xyz;
  float fade = 1.0 - smoothstep(uFade.x, uFade.y, distance(inScene, uEye));
  float glow = 1.0 - smoothstep(0.0, uFocusRadius, distance(inScene, uFocus));
  vec2 axes = 1.0 - min(abs(p.yx) / perPixel.yx, 1.0);
  float axisAlpha = max(axes.x, axes.y) * fade;
  float under = OPACITY * allLines(p, perPixel) * (1.0 + 1.1 * glow) * fade * (1.0 - axisAlpha);
  float alpha = min(axisAlpha + under, 1.0);
  if (alpha <= 0.002) discard;
  outColor = vec4(((axes.x >= axes.y ? uAxisX : uAxisY) * axisAlpha + under) / alpha, alpha);
}`

/**
 * The cosine of about 0.008 degrees: a view turned farther than that off the axis gets the floor.
 */
const STRAIGHT = 1 - 1e-8
const [X, Y, Z] = [new Vector3(1, 0, 0), new Vector3(0, 1, 0), new Vector3(0, 0, 1)]
/**
 * The composition's y runs downwards, so up is negative.
 */
const UP = new Vector3(0, -1, 0)

/** The floor under the composition; in straight orthographic views, which would see its edge, a wall through it. */
function placeGrid(camera: Camera, { width, height }: Size, { axisX, axisY, axisZ }: SceneTheme) {
  // The direction is in scene space, but only the size of its parts matters, so front and back
  // views share one wall, as do left and right.
  const forward = camera.getWorldDirection(new Vector3())
  const isOrthographic = camera instanceof OrthographicCamera
  if (isOrthographic && Math.abs(forward.z) > STRAIGHT) {
    // Seen from the front or back, the grid lies in the composition's own plane, with its axes
    // crossing at the centre.
    return { toComp: new Matrix4().makeBasis(X, Y, Z), origin: [width / 2, height / 2], axes: [axisX, axisY] as const }
  }
  if (isOrthographic && Math.abs(forward.x) > STRAIGHT) {
    // Seen from the side, the wall stands at half the width. Its first direction is depth and its
    // second is up, hence the colours of z and y.
    const toComp = new Matrix4().makeBasis(Z, UP, X).setPosition(width / 2, height / 2, 0)
    return { toComp, origin: [0, 0], axes: [axisZ, axisY] as const }
  }
  // The floor lies at y = height, the lower edge. The third vector is the plane's normal, which
  // keeps the basis right-handed and invertible.
  const toComp = new Matrix4().makeBasis(X, Z, UP).setPosition(0, height, 0)
  return { toComp, origin: [width / 2, 0], axes: [axisX, axisZ] as const }
}

/** Endless white lines whose spacing follows the zoom, drawn by one surface that covers the view. */
export class SceneGrid {
  /**
   * The material keeps these same objects, so update must write into their values and not replace
   * the uniforms object.
   */
  readonly #uniforms = {
    uClipToGrid: { value: new Matrix4() },
    uGridToWorld: { value: new Matrix4() },
    uGridToClip: { value: new Matrix4() },
    uAxisX: { value: new Vector3() },
    uAxisY: { value: new Vector3() },
    uFocus: { value: new Vector3() },
    uEye: { value: new Vector3() },
    uOrigin: { value: new Vector2() },
    uFade: { value: new Vector2() },
    uSpacing: { value: 1 },
    uFocusRadius: { value: 1 },
  }

  /**
   * The grid writes no depth and hides nothing drawn after it, yet the depth set by its shader is
   * still tested against what is there.
   */
  readonly mesh = placedByHand(
    new Mesh(
      new PlaneGeometry(2, 2),
      new RawShaderMaterial({
        glslVersion: GLSL3,
        vertexShader: VERTEX_SHADER,
        fragmentShader: FRAGMENT_SHADER,
        uniforms: this.#uniforms,
        transparent: true,
        depthWrite: false,
        side: DoubleSide,
      }),
    ),
  )

  /** Before every frame. The grid is brightest round `focus`. */
  update(camera: Camera, focus: Vector3, comp: Size, theme: SceneTheme): void {
    const uniforms = this.#uniforms
    // The lower limit keeps the fade and the glow from shrinking to nothing when the camera
    // reaches the focus.
    const reach = Math.max(camera.position.distanceTo(focus), 0.5)
    const diagonal = UNITS_PER_PIXEL * Math.hypot(comp.width, comp.height)
    // Start and end of the fade. A reach of 10 and a diagonal of 20 give 26 and 150.
    uniforms.uFade.value.set(1.6 * reach + 0.5 * diagonal, 9 * reach + 3 * diagonal)
    uniforms.uFocusRadius.value = 0.9 * reach + 0.4 * diagonal
    uniforms.uFocus.value.copy(focus)
    uniforms.uEye.value.copy(camera.position)
    // A thousand of the finest cells span half the composition.
    uniforms.uSpacing.value = comp.width / 2000

    const { toComp, origin, axes } = placeGrid(camera, comp, theme)
    const [first, second] = axes
    uniforms.uOrigin.value.fromArray(origin)
    uniforms.uAxisX.value.set(first.r, first.g, first.b)
    uniforms.uAxisY.value.set(second.r, second.g, second.b)
    // This is the uniform's own matrix, written here first because both matrices below are derived
    // from it.
    const toScene = uniforms.uGridToWorld.value.multiplyMatrices(rootMatrix(comp), toComp)
    uniforms.uGridToClip.value.multiplyMatrices(camera.projectionMatrix, camera.matrixWorldInverse).multiply(toScene)
    // The inverse of the matrix above, put together from the inverses of its parts in opposite
    // order. The copy leaves the grid-to-world matrix untouched.
    uniforms.uClipToGrid.value
      .copy(toScene)
      .invert()
      .multiply(camera.matrixWorld)
      .multiply(camera.projectionMatrixInverse)
  }

  dispose(): void {
    this.mesh.geometry.dispose()
    this.mesh.material.dispose()
  }
}
