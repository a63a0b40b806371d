/** The text animators whose instances carry an offset for each axis of a variable font. */
export const TEXT_ANIMATOR_EFFECT_IDS: ReadonlySet<string> = new Set([
  'text-random-letter',
  'text-random-word',
  'text-transform-letter',
  'text-transform-word',
])

const PREFIX = 'axis_'
const TAG_LENGTH = 4

export function variableAxisSlug(family: string): string {
  return family.toLowerCase().replace(/[^a-z0-9]/g, '')
}

function familyPrefix(family: string): string {
  return `${PREFIX}${variableAxisSlug(family)}_`
}

/** The parameter that offsets one axis of one font family; the tag is the font's own, such as "wght". */
export function variableAxisParamId(family: string, tag: string): string {
  return familyPrefix(family) + tag
}

export function isVariableAxisParamId(id: string): boolean {
  return /^axis_[a-z0-9]*_[\x20-\x7e]{4}$/.test(id)
}

export function variableAxisTags(params: Readonly<Record<string, unknown>>, family: string): string[] {
  const prefix = familyPrefix(family)
  return Object.keys(params)
    .filter((id) => id.startsWith(prefix) && id.length === prefix.length + TAG_LENGTH)
    .map((id) => id.slice(prefix.length))
}

/** The name of an axis parameter for people; other ids stay as they are. */
export function variableAxisLabel(
  id: string,
  families: readonly string[],
  tagLabel?: (family: string, tag: string) => string | undefined,
): string {
  if (!isVariableAxisParamId(id)) return id
  const slug = id.slice(PREFIX.length, -TAG_LENGTH - 1)
  const tag = id.slice(-TAG_LENGTH)
  const family = families.find((name) => variableAxisSlug(name) === slug) ?? slug
  return `${family} ${tagLabel?.(family, tag) ?? tag}`
}
