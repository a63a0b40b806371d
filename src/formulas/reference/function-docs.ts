/*
 * Builds the lookup from a formula function's name to its signature, result type, description and
 * example. Small helpers turn texts into pairs of name and entry: functions that share everything
 * but the name come from a list of names mapped through one helper and spread into the literal,
 * while the point conversions are written one call at a time because their results and
 * descriptions differ. The Map is filled once, when the module loads, and is iterated in insertion
 * order, so the place of a row is also its place in a listing. The identifier help spreads these
 * entries after its own plain names, so a name present in both would show the text from here.
 */
import { type FormulaRefEntry, formulaRefEntry } from './formula-ref-entry.ts'

/**
 * The pair that the Map constructor takes. Without the tuple type, a literal of a string and an
 * object would be inferred as an array of either, which the constructor doesn't accept. The name
 * is an ordinary string key even when it has a dot in it: "Object.keys" and "effect.param" are
 * found by the whole text, not by "keys" or "param". If two rows had the same name, the later
 * entry would replace the earlier one but stay at the earlier one's place, without an error.
 */
type Row = readonly [name: string, entry: FormulaRefEntry]

/**
 * Takes its texts with the parameter types of formulaRefEntry, so a parameter added there makes
 * the calls here fail to compile. All the texts are strings, though, so two of them in the wrong
 * order go unnoticed: keep signature, returns, description, example. The name is passed apart from
 * the signature because it can't always be cut from it: the key "effect.param" belongs to the
 * signature "effect(name).param(...)". Nothing compares the two, so a renamed function has to be
 * changed in its key, signature and example.
 */
const row = (name: string, ...texts: Parameters<typeof formulaRefEntry>): Row => [name, formulaRefEntry(...texts)]

/**
 * Meant for map over the names add, sub, mul and div. Their order has to match the "+, -, *, /" of
 * the description, which says "respectively". The one example suits all four: by pairs, [10, 20]
 * and [2, 4] give [12, 24], [8, 16], [20, 80] and [5, 5]. The description points to the operators
 * because a number and an array don't combine in one uniform way: [1, 2] + 5 is [6, 2], but 2 *
 * [1, 2, 3] is [2, 4, 6]. Map also passes an index, which a second parameter here would receive.
 */
const arithmetic = (name: string) =>
  row(
    name,
    `${name}(a: number | number[], b: number | number[])`,
    'number | number[]',
    'Uses the same element-wise arithmetic rules as +, -, *, / respectively.',
    `${name}([10, 20], [2, 4])`,
  )

/**
 * The name arrives with its "Object." prefix, so the key, the signature and the example all carry
 * it. The result is given as a plain "array" because the items differ by function: for { x: 1, y:
 * 2 } the keys are "x" and "y", the values 1 and 2, and the entries ["x", 1] and ["y", 2]. "Local
 * object" is meant strictly: Object.keys([1]) is refused with "Use a local object", although plain
 * JavaScript would return the index as a key.
 */
const enumeration = (name: string) =>
  row(
    name,
    `${name}(object: local object)`,
    'array',
    'Enumerate a locally created object, not a host composition, effect or layer.',
    `${name}({ x: 1, y: 2 })`,
  )

/**
 * The example color has four different channels so that each function visibly picks its own: red
 * gives 0.2, green 0.4, blue 0.6 and alpha 0.8. The sentence about alpha stands in the entries of
 * the other channels too, as the text is shared; it matters for a color of three numbers, where
 * alpha has nothing to read and gives 1. The array length in the signature is a real condition:
 * red([1, 0]) fails with "Expected an RGB or RGBA color".
 */
const channel = (name: string) =>
  row(
    name,
    `${name}(color: number[3] | number[4])`,
    'number',
    'Read the named channel; omitted alpha defaults to 1.',
    `${name}([0.2, 0.4, 0.6, 0.8])`,
  )

/**
 * Unlike the helpers above, it takes the result type and the first part of the description from
 * the caller, as these differ between conversions. The shared sentences are appended after one
 * space, so a description passed in has to end with its own full stop. What is written here
 * appears in the entry of each conversion; a remark that holds for one of them, such as that
 * cameras have no surface, belongs in the argument. The example is a 2D point throughout, also for
 * conversions that can return three components. The second argument, t, is optional and stands for
 * the current time when omitted.
 */
const conversion = (name: string, returns: string, description: string) =>
  row(
    name,
    `${name}(point: number[], t?: number = time)`,
    returns,
    `${description} Also callable on any layer. Collapsed matrices, points behind the camera and rays missing a plane can report errors.`,
    `${name}([0, 0])`,
  )

/** In the order of the guide. Every built-in function needs an entry, or the guide can't be made. */
export const FORMULA_FUNCTION_DOCS: ReadonlyMap<string, FormulaRefEntry> = new Map([
  row(
    'linear',
    'linear(t: number, tMin: number, tMax: number, a: number | number[], b: number | number[])',
    'number | number[]',
    'Clamped linear remap. The three-argument form linear(t, a, b) uses the interval 0..1.',
    'linear(time, 0, 2, 0, 100)',
  ),
  row(
    'ease',
    'ease(t: number, tMin: number, tMax: number, a: number | number[], b: number | number[])',
    'number | number[]',
    'Clamped smoothstep remap; also accepts (t, a, b).',
    'ease(time, 0, 2, [0, 0], [100, 200])',
  ),
  row(
    'easeIn',
    'easeIn(t: number, tMin: number, tMax: number, a: number | number[], b: number | number[])',
    'number | number[]',
    'Clamped quadratic accelerating remap; also accepts (t, a, b).',
    'easeIn(time, 0, 2, 0, 100)',
  ),
  row(
    'easeOut',
    'easeOut(t: number, tMin: number, tMax: number, a: number | number[], b: number | number[])',
    'number | number[]',
    'Clamped quadratic decelerating remap; also accepts (t, a, b).',
    'easeOut(time, 0, 2, 0, 100)',
  ),
  row(
    'clamp',
    'clamp(value: number | number[], min: number | number[], max: number | number[])',
    'number | number[]',
    'Clamp each component; reversed bounds are accepted.',
    'clamp(value, 0, 100)',
  ),
  ...['add', 'sub', 'mul', 'div'].map(arithmetic),
  row(
    'length',
    'length(a: number[], b?: number[])',
    'number',
    'Vector magnitude, or the distance between a and b.',
    'length([3, 4])',
  ),
  row('normalize', 'normalize(v: number[])', 'number[]', 'Unit vector; a zero vector stays zero.', 'normalize([3, 4])'),
  row(
    'dot',
    'dot(a: number[], b: number[])',
    'number',
    'Dot product; missing components of b count as zero.',
    'dot([1, 2], [3, 4])',
  ),
  row(
    'cross',
    'cross(a: number[], b: number[])',
    'number[3]',
    '3D cross product; omitted Z components count as zero.',
    'cross([1, 0, 0], [0, 1, 0])',
  ),
  row(
    'lookAt',
    'lookAt(from: number[], to: number[])',
    'number[3]',
    'Orientation in degrees, X·Y·Z order, pointing local +Z toward to with no roll. Use on a 3D layer or camera Orientation.',
    'lookAt([0, 0, 0], [100, 0, 200])',
  ),
  row(
    'degreesToRadians',
    'degreesToRadians(degrees: number)',
    'number',
    'Convert degrees to radians.',
    'degreesToRadians(180)',
  ),
  row(
    'radiansToDegrees',
    'radiansToDegrees(radians: number)',
    'number',
    'Convert radians to degrees.',
    'radiansToDegrees(Math.PI)',
  ),
  row(
    'parseFloat',
    'parseFloat(text: string)',
    'number',
    'Parse a decimal prefix; invalid input produces NaN, which is not a valid final numeric result.',
    'parseFloat("3.5px")',
  ),
  row(
    'parseInt',
    'parseInt(text: string, radix?: number = 10)',
    'number',
    'Parse an integer prefix in the given radix.',
    'parseInt("ff", 16)',
  ),
  row(
    'Number',
    'Number(value: number | boolean | string | null)',
    'number',
    'Numeric conversion; null and the empty string become zero. Invalid nonnumeric text throws.',
    'Number("42")',
  ),
  row(
    'String',
    'String(value: number | boolean | string | null | undefined | array)',
    'string',
    'Convert plain data to text; arrays are comma-joined; host objects without plain values cannot be converted.',
    'String(42)',
  ),
  row(
    'Boolean',
    'Boolean(value: any)',
    'boolean',
    'Formula truthiness; property refs unwrap their value and arrays are truthy.',
    'Boolean(1)',
  ),
  row(
    'isFinite',
    'isFinite(value: number)',
    'boolean',
    'Test numeric finiteness after numeric coercion. Nonnumeric text throws.',
    'isFinite(1 / 0)',
  ),
  row(
    'isNaN',
    'isNaN(value: number)',
    'boolean',
    'Test NaN after numeric coercion. Nonnumeric text throws.',
    'isNaN(0 / 0)',
  ),
  row(
    'Array.isArray',
    'Array.isArray(value: any)',
    'boolean',
    'Test whether a value or unwrapped property is an array.',
    'Array.isArray([1, 2])',
  ),
  ...['Object.keys', 'Object.values', 'Object.entries'].map(enumeration),
  row(
    'rgba',
    'rgba(r: number, g: number, b: number, a?: number = 1)',
    'number[4]',
    'Construct RGBA; color property outputs clamp channels to 0..1.',
    'rgba(1, 0.2, 0, 1)',
  ),
  ...['red', 'green', 'blue', 'alpha'].map(channel),
  row(
    'rgbToHsl',
    'rgbToHsl(color: number[3] | number[4])',
    'number[4]',
    'Convert to [hue, saturation, lightness, alpha], normalized to 0..1.',
    'rgbToHsl([0.2, 0.4, 0.6, 1])',
  ),
  row(
    'hslToRgb',
    'hslToRgb(color: number[3] | number[4])',
    'number[4]',
    'Convert normalized HSLA to RGBA; hue wraps.',
    'hslToRgb([0.5, 1, 0.5, 1])',
  ),
  row(
    'wiggle',
    'wiggle(frequency?: number = 1, amplitude?: number = 0, octaves?: number = 1, ampMult?: number = 0.5, t?: number = time)',
    'number | number[]',
    'Smooth noise added to the incoming value. Octaves round and clamp to 1..8. Each dimension is seeded; color alpha is unchanged. Copies of a layer move alike; wiggle(2, 50, 1, 0.5, time + index * 10) sets them apart. Also thisProperty.wiggle(...), or ref.wiggle(...), which moves each copy in a way of its own.',
    'wiggle(2, 20)',
  ),
  row(
    'loopOut',
    'loopOut(type?: "cycle" | "pingpong" | "offset" | "continue" = "cycle")',
    'property value',
    "Evaluate this property's keyframes, looping after the last key. Also thisProperty.loopOut(...). Discrete properties should use cycle or pingpong.",
    'loopOut("cycle")',
  ),
  row(
    'loopIn',
    'loopIn(type?: "cycle" | "pingpong" | "offset" | "continue" = "cycle")',
    'property value',
    "Evaluate this property's keyframes, looping before the first key. Also thisProperty.loopIn(...).",
    'loopIn("pingpong")',
  ),
  row(
    'random',
    'random(); random(max: number | number[]); random(min: number | number[], max: number | number[])',
    'number | number[]',
    'Deterministic per modifier, frame and call order. With no arguments returns 0..1; array bounds produce an array.',
    'seedRandom(1, true); random(0, 100)',
  ),
  row(
    'seedRandom',
    'seedRandom(seed: number, timeless?: boolean = false)',
    'undefined',
    'Reseed random and reset its call counter. Timeless removes frame dependence. Finish with another expression.',
    'seedRandom(5, true); random()',
  ),
  row(
    'noise',
    'noise(coordinate: number | number[])',
    'number',
    'Smooth deterministic noise in -1..1; reads up to three coordinates.',
    'noise(time * 2)',
  ),
  row(
    'timeToFrames',
    'timeToFrames(t?: number = time)',
    'number',
    'Floor seconds times composition fps with a small floating-point tolerance.',
    'timeToFrames(time)',
  ),
  row(
    'framesToTime',
    'framesToTime(frames: number)',
    'number',
    'Convert frames to seconds using composition fps.',
    'framesToTime(30)',
  ),
  row(
    'posterizeTime',
    'posterizeTime(fps: number)',
    'number',
    'Positive fps re-evaluates the whole formula at a held time, re-reading incoming keyframes there; it does not bake permanent keyframes.',
    'posterizeTime(12); value',
  ),
  row(
    'valueAtTime',
    'valueAtTime(t: number)',
    'property value',
    "Sample this property's underlying keyframes (not its own formula or earlier modifiers). Also thisProperty.valueAtTime(t). A reference ref.valueAtTime(t) samples that other property's full modifier stack.",
    'valueAtTime(time - 0.1)',
  ),
  row(
    'key',
    'key(n: number)',
    'key { time: number, value: property value }',
    'Read a 1-based keyframe. Keys unwrap to their values. Guard with numKeys before reading an absent key. Also thisProperty.key(n), ref.key(n).',
    'numKeys > 0 ? key(1).value : value',
  ),
  row(
    'thisComp.layer',
    'thisComp.layer(name: string | index: number)',
    'layer',
    'Exact case-sensitive name or 1-based layer index; duplicate names resolve to the first layer. Use the exported reference to avoid ambiguity. A Layer control names a layer, too: thisComp.layer(effect("Rig")("Follow")).',
    'thisComp.layer(1).position',
  ),
  row(
    'effect',
    'effect(name: string | index: number)',
    'effect',
    'Effect on thisLayer, by display name (case-insensitive fallback) or 1-based index. Also layer.effect(...). Effects are callable: effect(name)(parameter).',
    'effect("Blur")("Radius")',
  ),
  row(
    'effect.param',
    'effect(name).param(parameter: string | index: number)',
    'property reference',
    'Parameter display name, alias, stored identifier or 1-based definition index. effect(name)(parameter) is equivalent. Dynamic params can be read by identifier.',
    'effect("Blur").param("radius")',
  ),
  row(
    'thisLayer.prop',
    'thisLayer.prop(path: string)',
    'property reference',
    'Read a stored property path; also layer.property(path). Use paths and identifiers from the exported property catalog. No .mod. settings or prototype paths.',
    'thisLayer.prop("transform.opacity")',
  ),
  row(
    'thisLayer.property',
    'thisLayer.property(path: string)',
    'property reference',
    'Alias for layer.prop(path).',
    'thisLayer.property("transform.opacity")',
  ),
  conversion(
    'toComp',
    'number[2]',
    'Layer-local pixels to comp pixels. On a 3D layer projects through the active camera; camera.toComp projects a world point through that camera.',
  ),
  conversion(
    'fromComp',
    'number[2] | number[3]',
    'Comp pixels to the layer plane. On 3D layers casts a camera ray. Cameras have no surface and cannot use this.',
  ),
  conversion(
    'toCompFromParent',
    'number[2]',
    'Parent-space point to comp pixels. A 3D point is projected through the active camera.',
  ),
  conversion(
    'fromCompToParent',
    'number[2] | number[3]',
    'Comp pixels to the parent plane, via the active camera for 3D layers.',
  ),
  conversion(
    'toWorld',
    'number[2] | number[3]',
    'Local pixels to 3D world coordinates, without a camera. Returns [x,y,z].',
  ),
  conversion(
    'fromWorld',
    'number[2] | number[3]',
    '3D world coordinates to local space, without a camera. Returns [x,y,z].',
  ),
  conversion(
    'fromCompToSurface',
    'number[2] | number[3]',
    "Comp pixels to the layer's local plane (camera ray on 3D layers); not available on cameras.",
  ),
])
