import type { Color as PsdColor, LayerEffectShadow, LayerEffectSolidFill, LayerEffectsInfo } from 'ag-psd'
import { clamp } from '../../base/clamp.ts'
import { BLEND_MODES } from '../../document/effects/blend-mode-menus.ts'
import type { BlendMode } from '../../document/records/layer-types.ts'
import type { Color } from '../../document/records/value-types.ts'
import type { ImportedEffect } from './psd-types.ts'

type Note = (text: string) => void

const OTHER_BLEND_NAMES = new Map([
  ['pass through', 'normal'],
  ['linear dodge', 'add'],
  ['subtraction', 'subtract'],
])
const DEFAULT_LIGHT_ANGLE = 120

/** Null for a mode that layers don't have. */
export function mapPsdBlendMode(name = 'normal'): BlendMode | null {
  const wanted = OTHER_BLEND_NAMES.get(name) ?? name.replaceAll(' ', '-')
  return BLEND_MODES.find((mode) => mode === wanted) ?? null
}

function psdColorToRgba(color: PsdColor | undefined): Color | null {
  if (!color) return null
  if ('r' in color) return { r: color.r / 255, g: color.g / 255, b: color.b / 255, a: 1 }
  if ('fr' in color) return { r: color.fr, g: color.fg, b: color.fb, a: 1 }
  return 'k' in color && !('c' in color) ? { r: color.k / 255, g: color.k / 255, b: color.k / 255, a: 1 } : null
}

function enabledEntries<Entry extends { enabled?: boolean }>(entries: Entry | Entry[] | undefined): Entry[] {
  return (Array.isArray(entries) ? entries : entries ? [entries] : []).filter(({ enabled }) => enabled !== false)
}

/** In the order in which they are drawn. `globalAngle` is that of the document's light. */
export function mapLayerStyles(
  styles: LayerEffectsInfo | undefined,
  globalAngle: number | undefined,
  note: Note,
): ImportedEffect[] {
  if (!styles || styles.disabled) return []
  // The reader gives the scale as a factor.
  const { solidFill, dropShadow, innerShadow, scale = 1, disabled: _disabled, ...others } = styles
  const shadows = (effectId: string, entries: LayerEffectShadow[] | undefined) =>
    enabledEntries(entries).flatMap((shadow) => {
      note('shadows use editable Quorvel effects; Photoshop contours, spread, and compositing may differ.')
      const params = shadowParams(shadow, shadow.useGlobalLight ? globalAngle : shadow.angle, scale)
      if (!params) note('a shadow color could not be converted.')
      return params ? [{ effectId, params }] : []
    })
  const effects = [
    ...enabledEntries(solidFill).flatMap((overlay) => mapColorOverlay(overlay, note) ?? []),
    // Before the drop shadow, which would otherwise count as a part of the shape.
    ...shadows('inner-shadow', innerShadow),
    ...shadows('drop-shadow', dropShadow),
  ]
  for (const [kind, entries] of Object.entries(others)) {
    if (typeof entries !== 'object' || enabledEntries<{ enabled?: boolean }>(entries).length === 0) continue
    note(`Photoshop ${kind} layer style is not reproduced in the editable composition.`)
  }
  return effects
}

function mapColorOverlay(overlay: LayerEffectSolidFill, note: Note): ImportedEffect | null {
  const { blendMode = 'normal', opacity = 1 } = overlay
  const color = psdColorToRgba(overlay.color)
  if (!color) {
    note('a Color Overlay color could not be converted.')
    return null
  }
  if (blendMode !== 'normal') note(`Color Overlay blend mode “${blendMode}” is approximated with Normal.`)
  return opacity >= 1 ? { effectId: 'fill', params: { fillType: 0, color } } : mixWith(color, clamp(opacity, 0, 1))
}

/** A fill that is not opaque would let the ground through in place of the layer's own colours. */
function mixWith({ r, g, b }: Color, share: number): ImportedEffect {
  const ranges = Object.entries({ red: r, green: g, blue: b }).flatMap(([channel, value]): [string, number][] => [
    [`${channel}OutputBlack`, value * share],
    [`${channel}OutputWhite`, value * share + 1 - share],
  ])
  return { effectId: 'levels-rgba', params: Object.fromEntries(ranges) }
}

function shadowParams(shadow: LayerEffectShadow, angle = DEFAULT_LIGHT_ANGLE, scale: number) {
  const shadowColor = psdColorToRgba(shadow.color)
  return (
    shadowColor && {
      shadowColor,
      opacity: (shadow.opacity ?? 1) * 100,
      // The angle is that of the light, anticlockwise from the right; the direction is the shadow's, clockwise from up.
      direction: (630 - angle) % 360,
      distance: (shadow.distance?.value ?? 0) * scale,
      softness: (shadow.size?.value ?? 0) * scale,
      blend: mapPsdBlendMode(shadow.blendMode) ?? 'multiply',
    }
  )
}
