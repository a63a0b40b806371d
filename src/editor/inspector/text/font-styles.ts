export interface FontStyle {
  weight: number
  italic: boolean
}

/** The first row of which a name holds a word tells its weight. */
const WEIGHTS: readonly (readonly [weight: number, ...words: string[]])[] = [
  [100, 'thin', 'hairline'],
  [200, 'extralight', 'ultralight'],
  [600, 'semibold', 'demibold'],
  [800, 'extrabold', 'ultrabold'],
  [300, 'light'],
  [500, 'medium'],
  [700, 'bold'],
  [900, 'black', 'heavy'],
]

/** What the name of a style means, such as "SemiBold Italic". */
export function styleNameToWeight(name: string): FontStyle {
  const text = name.toLowerCase().replaceAll(/[\s_-]/g, '')
  const found = WEIGHTS.find(([, ...words]) => words.some((word) => text.includes(word)))
  return { weight: found?.[0] ?? 400, italic: /italic|oblique/.test(text) }
}

/**
 * One name for each weight and slant, which are all that a text keeps of its style: the plainest, as "Bold" is drawn for
 * "Condensed Bold", too.
 */
export function distinctStyleNames(names: readonly string[]): string[] {
  const plainest = new Map<string, string>()
  for (const name of names) {
    const { weight, italic } = styleNameToWeight(name)
    const known = plainest.get(`${weight} ${italic}`)
    if (!known || name.length < known.length) plainest.set(`${weight} ${italic}`, name)
  }
  return names.filter((name) => [...plainest.values()].includes(name))
}

/** The name among those of a family that comes closest to a weight and a slant. */
export function nearestStyleName(names: readonly string[], { weight, italic }: FontStyle): string {
  let nearest = { name: 'Regular', distance: Infinity }
  for (const name of names) {
    const style = styleNameToWeight(name)
    const distance = Math.abs(style.weight - weight) + (style.italic === italic ? 0 : 1000)
    if (distance < nearest.distance) nearest = { name, distance }
  }
  return nearest.name
}
