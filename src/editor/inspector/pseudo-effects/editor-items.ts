import type { PseudoControl } from '../../../document/records/layer-types.ts'

// The controls of a pseudo effect as the editor lists them. Nothing here changes what it is given.

export interface PseudoSubpanel {
  kind: 'group'
  id: string
  /** In upper case. */
  name: string
  params: readonly PseudoControl[]
}

type PseudoEditorItem = { kind: 'param'; param: PseudoControl } | PseudoSubpanel
export type PseudoItems = readonly PseudoEditorItem[]

export interface PseudoItemRef {
  kind: PseudoEditorItem['kind']
  id: string
}

/** The place before which an item is put. */
export interface PseudoDropPosition {
  /** The id of a subpanel; null for the top level. */
  container: string | null
  index: number
}

export const controlRef = ({ id }: PseudoControl): PseudoItemRef => ({ kind: 'param', id })
export const controlItem = (param: PseudoControl): PseudoEditorItem => ({ kind: 'param', param })
export const refOfItem = (item: PseudoEditorItem): PseudoItemRef =>
  item.kind === 'param' ? controlRef(item.param) : { kind: 'group', id: item.id }
export const isSameRef = (a: PseudoItemRef | null, b: PseudoItemRef) => a?.kind === b.kind && a.id === b.id

export function allPseudoControls(items: PseudoItems): PseudoControl[] {
  return items.flatMap((item) => (item.kind === 'param' ? item.param : item.params))
}

export function pseudoSubpanels(items: PseudoItems): PseudoSubpanel[] {
  return items.filter((item) => item.kind === 'group')
}

export function findPseudoControl(items: PseudoItems, id: string): PseudoControl | undefined {
  return allPseudoControls(items).find((control) => control.id === id)
}

/** From top to bottom, without the controls of collapsed subpanels. */
export function pseudoNavigationOrder(items: PseudoItems, collapsed?: ReadonlySet<string>): PseudoItemRef[] {
  return items.flatMap((item) => [
    refOfItem(item),
    ...(item.kind === 'group' && !collapsed?.has(item.id) ? item.params.map(controlRef) : []),
  ])
}

export function locatePseudoItem(items: PseudoItems, ref: PseudoItemRef): PseudoDropPosition | null {
  for (const [index, item] of items.entries()) {
    if (isSameRef(ref, refOfItem(item))) return { container: null, index }
    if (item.kind === 'param' || ref.kind === 'group') continue
    const inner = item.params.findIndex(({ id }) => id === ref.id)
    if (inner >= 0) return { container: item.id, index: inner }
  }
  return null
}

export function subpanelIndex(items: PseudoItems, id: string): number {
  return items.findIndex((item) => item.kind === 'group' && item.id === id)
}

export function updateSubpanel(
  items: PseudoItems,
  id: string,
  update: (subpanel: PseudoSubpanel) => Partial<PseudoSubpanel>,
): PseudoItems {
  return items.map((item) => (item.kind === 'group' && item.id === id ? { ...item, ...update(item) } : item))
}

export function insertPseudoControl(
  items: PseudoItems,
  control: PseudoControl,
  { container, index }: PseudoDropPosition,
): PseudoItems {
  if (container === null) return items.toSpliced(index, 0, controlItem(control))
  return updateSubpanel(items, container, ({ params }) => ({ params: params.toSpliced(index, 0, control) }))
}

function replaceControl(items: PseudoItems, id: string, replace: (control: PseudoControl) => PseudoControl[]) {
  const each = (control: PseudoControl) => (control.id === id ? replace(control) : [control])
  return items.flatMap((item): PseudoEditorItem[] =>
    item.kind === 'param' ? each(item.param).map(controlItem) : [{ ...item, params: item.params.flatMap(each) }],
  )
}

export function removePseudoControl(items: PseudoItems, id: string): PseudoItems {
  return replaceControl(items, id, () => [])
}

export function updatePseudoControl(
  items: PseudoItems,
  id: string,
  update: (control: PseudoControl) => PseudoControl,
): PseudoItems {
  return replaceControl(items, id, (control) => [update(control)])
}

/** A member that is undefined takes the field away. */
export type ControlPatch = { [Field in keyof PseudoControl]?: PseudoControl[Field] | undefined }

export function patchedControl(control: PseudoControl, patch: ControlPatch): PseudoControl {
  const fields = Object.entries({ ...control, ...patch }).filter(([, value]) => value !== undefined)
  return Object.fromEntries(fields) as unknown as PseudoControl
}

/** The target counts the item at its present place. Subpanels never go into subpanels. */
export function movePseudoItem(items: PseudoItems, ref: PseudoItemRef, target: PseudoDropPosition): PseudoItems {
  const from = locatePseudoItem(items, ref)
  if (!from || (ref.kind === 'group' && target.container !== null)) return items
  const isSameContainer = from.container === target.container
  const index = isSameContainer && target.index > from.index ? target.index - 1 : target.index
  if (isSameContainer && index === from.index) return items
  if (ref.kind === 'group') return items.toSpliced(from.index, 1).toSpliced(index, 0, items[from.index]!)
  const control = findPseudoControl(items, ref.id)!
  return insertPseudoControl(removePseudoControl(items, ref.id), control, { container: target.container, index })
}

/** Where one step takes an item: over subpanels, and at their ends out of them. */
export function stepMoveTarget(
  items: PseudoItems,
  ref: PseudoItemRef,
  direction: 'up' | 'down',
): PseudoDropPosition | null {
  const from = locatePseudoItem(items, ref)
  if (!from) return null
  const { container, index } = from
  const isUp = direction === 'up'
  const count = pseudoSubpanels(items).find(({ id }) => id === container)?.params.length ?? items.length
  if (isUp ? index > 0 : index < count - 1) return { container, index: isUp ? index - 1 : index + 2 }
  return container === null ? null : { container: null, index: subpanelIndex(items, container) + (isUp ? 0 : 1) }
}

const storedName = (name: string) => name.trim().toUpperCase()

export function uniqueSubpanelName(wanted: string, existing: readonly string[]): string {
  const name = storedName(wanted) || 'SUBPANEL'
  const taken = new Set(existing.map(storedName))
  let candidate = name
  for (let number = 2; taken.has(candidate); number++) candidate = `${name} ${number}`
  return candidate
}

/** Only neighbours of the same group share a subpanel. */
export function pseudoItemsFromControls(controls: readonly PseudoControl[], makeId: () => string): PseudoItems {
  const items: PseudoEditorItem[] = []
  let groupBefore = ''
  for (const { group: stored = '', ...control } of structuredClone(controls)) {
    const group = stored.trim()
    const last = items.at(-1)
    if (!group) items.push(controlItem(control))
    else if (group === groupBefore && last?.kind === 'group') last.params = [...last.params, control]
    else {
      const names = pseudoSubpanels(items).map(({ name }) => name)
      items.push({ kind: 'group', id: makeId(), name: uniqueSubpanelName(group, names), params: [control] })
    }
    groupBefore = group
  }
  return items
}

function storedControl(control: PseudoControl, group?: string): PseudoControl {
  const options = control.options?.map((option) => option.trim()).filter(Boolean)
  return patchedControl(control, {
    group,
    name: control.name.trim(),
    tooltip: control.tooltip?.trim() || undefined,
    options: control.type === 'popup' ? options : undefined,
  })
}

/** What the effect stores. Empty subpanels leave no trace. */
export function pseudoControlsFromItems(items: PseudoItems): PseudoControl[] {
  return items.flatMap((item) =>
    item.kind === 'param'
      ? storedControl(item.param)
      : item.params.map((control) => storedControl(control, storedName(item.name))),
  )
}
