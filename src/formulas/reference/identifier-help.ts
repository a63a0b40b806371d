import { FORMULA_FUNCTION_DOCS } from './function-docs.ts'

/** Of names that are no documented functions. */
const NAME_HELP: ReadonlyMap<string, string> = new Map([
  ['value', 'The incoming value of this property (after earlier modifiers).'],
  ['time', 'Current composition time in seconds.'],
  ['index', "This layer's 1-based index in the composition."],
  ['thisComp', 'The current composition.'],
  ['thisLayer', 'The layer that owns this formula.'],
  ['thisProperty', 'The property that owns this formula.'],
  ['inPoint', 'Layer in point, in seconds.'],
  ['outPoint', 'Layer out point, in seconds.'],
  ['layer', 'layer("Name" | index): a layer of the composition.'],
  ['numLayers', 'Number of layers in the composition.'],
  ['width', 'Width in px.'],
  ['height', 'Height in px.'],
  ['duration', 'Duration in seconds.'],
  ['frameDuration', 'Duration of one frame in seconds.'],
  ['frameRate', 'Frames per second.'],
  ['position', 'Layer position (comp space when baking parenting).'],
  ['rotation', 'Layer rotation in degrees.'],
  ['scale', 'Layer scale in percent [x, y].'],
  ['opacity', 'Layer opacity in percent.'],
  ['anchorPoint', 'Layer anchor point, in layer px.'],
  ['transform', "The layer's transform group."],
  ['parent', 'The parent layer.'],
  ['hasParent', 'True when the layer has a parent.'],
  ['localValue', 'The raw parent-space value, ignoring baked parenting.'],
  ['velocity', 'Rate of change per second.'],
  ['numKeys', 'Number of keyframes.'],
  ['Math', 'Math functions: sin, cos, atan2, sqrt, pow, min, max, abs, floor, round, ...'],
  ['Array', 'Array.isArray(v): true when v is an array.'],
  ['Object', 'Object.keys / values / entries of an object.'],
  ['name', "The layer's name."],
  ['startTime', 'Layer start time, in seconds.'],
  ['enabled', 'True when the layer or effect is enabled.'],
  ['active', 'True when the layer is visible at the current time.'],
  ['isArray', 'Array.isArray(v): true when v is an array.'],
  ['keys', "Object.keys(obj): the object's keys."],
  ['values', "Object.values(obj): the object's values."],
  ['entries', 'Object.entries(obj): [key, value] pairs.'],
  ['x', 'The X component.'],
  ['y', 'The Y component.'],
  ['z', 'The Z component.'],
])

/** What the code editor tells of a name. */
export const FORMULA_IDENTIFIER_HELP: ReadonlyMap<string, string> = new Map([
  ...NAME_HELP,
  ...[...FORMULA_FUNCTION_DOCS].map(
    ([name, { signature, returns, description, example }]) =>
      [name, `${signature} → ${returns}. ${description}\nExample: ${example}`] as const,
  ),
])
