/** The longest name that a layer, effect, composition, asset or folder may be given. */
export const MAX_NAME_LENGTH = 25

/** Never ends in half a character. */
function cutText(text: string, length: number): string {
  return text.slice(0, length).replace(/[\uD800-\uDBFF]$/, '')
}

export function clampName(name: string): string {
  return cutText(name.trim(), MAX_NAME_LENGTH).trimEnd()
}

/** The name of one of several things that are renamed together; the number always fits. */
export function numberedName(base: string, index: number, count: number): string {
  if (count <= 1) return clampName(base)
  const suffix = ` ${index + 1}`
  return cutText(base.trim(), MAX_NAME_LENGTH - suffix.length).trimEnd() + suffix
}

/** "Logo 4" is the fourth Logo, and a plain "Logo" the first. */
function splitNumberedName(name: string): { base: string; number: number } {
  const match = /^([^]*) (\d+)$/.exec(name)
  return match ? { base: match[1]!, number: Number(match[2]) } : { base: name, number: 1 }
}

function usedNumbers(base: string, names: readonly string[]): Set<number> {
  return new Set(
    names.flatMap((name) => {
      const split = splitNumberedName(name)
      if (name === base) return 1
      return split.base === base ? split.number : []
    }),
  )
}

/** The name itself when it is free, else with the smallest free number. For new things. */
export function uniqueName(name: string, names: readonly string[]): string {
  if (!names.includes(name)) return name
  const { base } = splitNumberedName(name)
  const used = usedNumbers(base, names)
  let number = 2
  while (used.has(number)) number++
  return `${base} ${number}`
}

/** The name with one more than the highest number in use. For copies. */
export function nextCopyName(name: string, names: readonly string[]): string {
  const { base, number } = splitNumberedName(name)
  return `${base} ${Math.max(number, ...usedNumbers(base, names)) + 1}`
}

/** The name of a source, numbered behind it when others have it: "Comp 2" would be taken for the layer of that one. */
export function nameAfterSource(sourceName: string, names: readonly string[]): string {
  let name = sourceName
  for (let number = 2; names.includes(name); number++) name = `${sourceName} ${number}`
  return name
}

/** What a layer that was named after its source is called with another one; its own name stays. */
export function nameWithSource(
  name: string,
  oldName: string | undefined,
  newName: string,
  others: readonly string[],
): string {
  if (name === oldName) return newName
  // As the program names the second layer of a source.
  const isNumbered =
    oldName !== undefined && name.startsWith(`${oldName} `) && /^\d+$/.test(name.slice(oldName.length + 1))
  return isNumbered ? nameAfterSource(newName, others) : name
}

const SHAPE_KIND_LABELS: ReadonlyMap<string, string> = new Map([
  ['rectangle', 'Rectangle'],
  ['ellipse', 'Ellipse'],
  ['polygon', 'Polygon'],
  ['star', 'Star'],
  ['path', 'Path'],
])

export function shapeKindLabel(kind: string): string {
  return SHAPE_KIND_LABELS.get(kind) ?? kind
}
