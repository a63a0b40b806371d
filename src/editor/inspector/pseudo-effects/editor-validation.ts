import { pseudoAuxParamNames } from '../../../document/effects/pseudo-effects.ts'
import type { PseudoControl } from '../../../document/records/layer-types.ts'
import { allPseudoControls, pseudoSubpanels, type PseudoItems } from './editor-items.ts'

/** The one message of each control or subpanel that keeps the list from being applied, by its id. */
export type PseudoIssues = ReadonlyMap<string, string>

function settingsIssue({ type, limitRange, min = -Infinity, max = Infinity, options }: PseudoControl): string | null {
  const hasRange = type === 'number' || (type === 'angle' && limitRange)
  if (hasRange && min > max) return 'Minimum must not exceed maximum.'
  return type === 'popup' && !options?.some((option) => option.trim()) ? 'Add at least one item.' : null
}

function nameIssue(name: string, taken: ReadonlySet<string>, companions: ReadonlySet<string>): string | null {
  if (!name) return 'Name is required.'
  if (taken.has(name)) return 'Another property already uses this name.'
  return companions.has(name) ? "This name is used by a color property's type or gradient." : null
}

export function validatePseudoItems(items: PseudoItems): PseudoIssues {
  const issues = new Map<string, string>()
  const controls = allPseudoControls(items)
  const companions = new Set(controls.flatMap(pseudoAuxParamNames).map((name) => name.toLowerCase()))
  const taken = new Set<string>()
  for (const control of controls) {
    const name = control.name.trim().toLowerCase()
    const ofName = nameIssue(name, taken, companions)
    if (!ofName) taken.add(name)
    const issue = settingsIssue(control) ?? ofName
    if (issue) issues.set(control.id, issue)
  }
  const titles = new Set<string>()
  for (const { id, name } of pseudoSubpanels(items)) {
    const title = name.trim()
    if (!title) issues.set(id, 'Subpanel name is required.')
    else if (titles.has(title)) issues.set(id, 'Another subpanel already uses this name.')
    titles.add(title)
  }
  return issues
}
