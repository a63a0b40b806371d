import { settingsStorage } from '../../../../base/settings-storage.ts'
import { compileFormula } from '../../../../formulas/compile-formula.ts'
import { showStatusMessage } from '../../../services/feedback/status-message.ts'

export interface FormulaPreset {
  readonly id: string
  readonly name: string
  readonly expression: string
}

export const MAX_PRESET_NAME_LENGTH = 160
const MAX_EXPRESSION_LENGTH = 100_000
const KEY = 'quorvel.formula.customPresets'

const isFilled = (text: unknown, most: number) => typeof text === 'string' && text.trim() !== '' && text.length <= most

function isValidFormulaPreset(record: unknown): record is FormulaPreset {
  const { id, name, expression } = (record ?? {}) as Record<string, unknown>
  return (
    typeof id === 'string' &&
    id !== '' &&
    isFilled(name, MAX_PRESET_NAME_LENGTH) &&
    isFilled(expression, MAX_EXPRESSION_LENGTH)
  )
}

function parseRecords(text: string | null): unknown[] | null {
  try {
    const stored: unknown = JSON.parse(text ?? '[]')
    return Array.isArray(stored) ? stored : null
  } catch {
    return null
  }
}

let lastRead: { text: string | null; presets: readonly FormulaPreset[]; isDamaged: boolean } = {
  text: null,
  presets: [],
  isDamaged: false,
}
const listeners = new Set<() => void>()

/** The oldest first. It is the same list for as long as the stored text is the same. */
export function readFormulaPresets(): readonly FormulaPreset[] {
  const text = settingsStorage.get(KEY)
  if (text !== lastRead.text) {
    const records = parseRecords(text)
    const presets = records?.filter(isValidFormulaPreset) ?? []
    lastRead = { text, presets, isDamaged: presets.length !== records?.length }
  }
  return lastRead.presets
}

/** Also tells of what other windows change. */
export function subscribeFormulaPresets(listener: () => void): () => void {
  const follow = ({ key }: StorageEvent) => {
    if (key === KEY || key === null) listener()
  }
  listeners.add(listener)
  window.addEventListener('storage', follow)
  return () => {
    listeners.delete(listener)
    window.removeEventListener('storage', follow)
  }
}

function fail(message: string): false {
  showStatusMessage(message, 'error')
  return false
}

/** Reads afresh, as another window may have changed the list. */
function changePresets(
  change: (presets: readonly FormulaPreset[]) => readonly FormulaPreset[],
  message: string,
): boolean {
  const presets = change(readFormulaPresets())
  const { text, isDamaged } = lastRead
  if (isDamaged && text !== null) settingsStorage.set(`${KEY}.backup`, text)
  if (!settingsStorage.set(KEY, JSON.stringify(presets))) {
    // The storage would go on answering what it has refused, until the page closes.
    if (text === null) settingsStorage.remove(KEY)
    else settingsStorage.set(KEY, text)
    return fail('The formula presets could not be updated.')
  }
  for (const listener of listeners) listener()
  showStatusMessage(message)
  return true
}

export function isSavableFormula(expression: string): boolean {
  return isFilled(expression, MAX_EXPRESSION_LENGTH) && compileFormula(expression).ok
}

/** Answers false after telling the user why it failed. */
export function saveFormulaPreset(name: string, expression: string): boolean {
  const compiled = compileFormula(expression)
  if (!compiled.ok) return fail(compiled.error)
  const preset = { id: crypto.randomUUID(), name: name.trim(), expression }
  if (!isValidFormulaPreset(preset)) return fail('Invalid formula preset.')
  return changePresets((presets) => [...presets, preset], `Saved preset ${preset.name}`)
}

export function removeFormulaPreset({ id, name }: FormulaPreset): boolean {
  return changePresets((presets) => presets.filter((preset) => preset.id !== id), `Deleted preset ${name}`)
}
