import type { Layer } from '../records/layer-types.ts'

const familiesByLayer = new WeakMap<Layer, ReadonlySet<string>>()

/** The fonts of a text layer: of the text, its styled parts and the styles that its keyframes carry. */
export function fontFamiliesOf(layer: Layer): ReadonlySet<string> {
  const known = familiesByLayer.get(layer)
  if (known) return known
  const families = new Set<string>()
  if (layer.props.type === 'text') collectFamilies(layer.props.text, families)
  familiesByLayer.set(layer, families)
  return families
}

function collectFamilies(value: unknown, families: Set<string>) {
  if (typeof value !== 'object' || value === null) return
  const { fontFamily } = value as { fontFamily?: unknown }
  if (typeof fontFamily === 'string' && fontFamily) families.add(fontFamily)
  for (const member of Object.values(value)) collectFamilies(member, families)
}
