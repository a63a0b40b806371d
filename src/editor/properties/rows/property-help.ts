import type { ModifierKind } from '../../../document/records/property-types.ts'
import { modifierSettingHelp } from '../modifiers/modifier-descriptions.ts'

const HELP: ReadonlyMap<string, string> = new Map([
  ['transform.anchor', 'The point of the layer that sits at its position, and around which it turns and scales.'],
  ['transform.position', 'Where the layer’s anchor point lies in the composition.'],
  ['transform.scale', 'The size of the layer in percent of its own.'],
  ['transform.orientation', 'How the layer is turned in space, always by the shortest way between keyframes.'],
  ['transform.opacity', 'How solid the layer is; at 0 % nothing of it is seen.'],
  ['blendMode', 'How the layer’s colours mix with those of the layers below.'],
  ['props.shape.strokeWidth', 'How thick the outline is, in pixels.'],
  ['props.shape.strokePosition', 'Whether the outline lies inside, on or outside the edge of the shape.'],
  ['props.shape.strokeCap', 'How open lines and dashes end.'],
  ['props.shape.strokeJoin', 'How the outline goes round corners.'],
  ['props.shape.fillOverStroke', 'Whether the fill or the outline lies on top.'],
  ['props.shape.cornerRadius', 'How far the corners are rounded, in pixels.'],
  ['props.shape.innerRadius', 'How deep the star is cut between its points.'],
  ['props.shape.trimStart', 'Hides the outline before this part of its length.'],
  ['props.shape.trimEnd', 'Hides the outline after this part of its length.'],
  ['props.shape.trimOffset', 'Moves the visible part along the outline.'],
  ['props.shape.dash', 'The length of each dash; at 0 the line is solid.'],
  ['props.shape.dashGap', 'The space between dashes.'],
  ['props.shape.dashOffset', 'Moves the dashes along the outline.'],
  ['props.shape.gradientOffset', 'Moves the gradient along the outline.'],
  ['props.shape.taperStart', 'How much of the outline grows thicker from its start.'],
  ['props.shape.taperStartWidth', 'How thick the outline begins, in percent of its width.'],
  ['props.shape.taperStartEase', 'How gently the outline reaches its full width.'],
  ['props.shape.taperEnd', 'How much of the outline grows thinner towards its end.'],
  ['props.shape.taperEndWidth', 'How thick the outline ends, in percent of its width.'],
  ['props.shape.taperEndEase', 'How gently the outline leaves its full width.'],
  ['props.camera.zoom', 'The distance, in pixels, at which layers appear at their own size.'],
  ['props.camera.lensShift', 'How far from the middle of the picture the lens looks straight ahead, in pixels.'],
  ['props.camera.orthoScale', 'The width of the view in pixels.'],
  ['props.camera.focusDistance', 'The distance from the camera at which layers are sharp.'],
  ['props.camera.fStop', 'The opening of the lens: smaller numbers blur more.'],
  ['props.text.boxSize', 'The frame in which lines of text wrap.'],
  [
    'props.video.opticalFlow.engine',
    'How in-between frames are made: faded into each other, or by following motion roughly or in fine detail.',
  ],
  ['props.video.tracking.stabilize.strength', 'How much of the camera’s shaking is taken out.'],
])

const MEDIA_HELP: ReadonlyMap<string, string> = new Map([
  ['volume', 'How loud the layer plays, in decibels; 0 leaves it as recorded.'],
  ['bass', 'Raises or lowers the low tones.'],
  ['treble', 'Raises or lowers the high tones.'],
  ['timeRemap', 'The moment of the source that is shown; with keyframes it runs faster, slower or backwards.'],
])

/** What a property does, or a setting of a modifier; undefined where its name says it all. */
export function propertyHelpText(path: string, modifierKind?: ModifierKind): string | undefined {
  const setting = path.slice(path.lastIndexOf('.') + 1)
  if (modifierKind) return modifierSettingHelp(modifierKind, setting)
  const mediaMember = /^props\.(?:audio|video|precomp)\.(\w+)$/.exec(path)?.[1]
  return HELP.get(path) ?? MEDIA_HELP.get(mediaMember ?? '')
}
