import { isSameValue } from '../../base/same-value.ts'
import { createStore } from '../../base/observable-store.ts'
import { settingsStorage } from '../../base/settings-storage.ts'
import { useStore } from '../kit/use-store.ts'
import { bindingFromEvent, formatBinding, type KeyBinding } from './key-bindings.ts'
import { isStepCommand, SHORTCUT_COMMANDS, type ShortcutCommand, type ShortcutCommandId } from './shortcut-commands.ts'

/** The most bindings that one command holds. */
export const MAX_SHORTCUT_BINDINGS = 3

const STORAGE_KEY = 'quorvel-shortcuts-v3'
const EARLIER_KEY = 'quorvel-shortcuts-v2'

/** Command ids to bindings. A command without an entry has its defaults; with an empty one it has no keys. */
export type Overrides = ReadonlyMap<string, readonly KeyBinding[]>

const commands: ReadonlyMap<string, ShortcutCommand> = new Map(
  SHORTCUT_COMMANDS.map((command) => [command.id, command]),
)

function normalizeBindings(stored: unknown): KeyBinding[] {
  const list: unknown[] = typeof stored === 'string' ? [stored] : Array.isArray(stored) ? stored : []
  const texts = list.filter((item): item is string => typeof item === 'string' && item !== '')
  return [...new Set(texts)].slice(0, MAX_SHORTCUT_BINDINGS)
}

function readOverrides(): Overrides {
  const overrides = new Map<string, KeyBinding[]>()
  try {
    const text = settingsStorage.get(STORAGE_KEY) ?? settingsStorage.get(EARLIER_KEY) ?? '{}'
    for (const [id, stored] of Object.entries(JSON.parse(text) as object)) {
      const bindings = normalizeBindings(stored)
      if (bindings.length || (Array.isArray(stored) && !stored.length)) overrides.set(id, bindings)
    }
  } catch {
    // Damaged settings leave the defaults.
  }
  return overrides
}

const store = createStore({ overrides: readOverrides() })

/** Components pass what `useShortcutOverrides` answers, here and below, so that they follow a change. */
export function bindingsFor(id: string, overrides = store.get().overrides): readonly KeyBinding[] {
  return overrides.get(id) ?? commands.get(id)?.defaultBindings ?? []
}

/** What menus show; empty for a command without keys. */
export function shortcutLabel(id: ShortcutCommandId, overrides = store.get().overrides): string {
  return formatBinding(bindingsFor(id, overrides)[0] ?? '')
}

/** Whether a key press is this command. To be asked at each press: the user may change the keys at any time. */
export function matchesShortcut(event: KeyboardEvent, id: ShortcutCommandId): boolean {
  return bindingsFor(id).includes(bindingFromEvent(event))
}

const withoutShift = (binding: KeyBinding) => binding.replace('Shift+', '')

const holdsIgnoringShift = (id: string, binding: KeyBinding) =>
  bindingsFor(id).map(withoutShift).includes(withoutShift(binding))

/** For commands that Shift makes stronger: ten frames instead of one. Another command may have those very keys. */
export function matchesShortcutIgnoringShift(event: KeyboardEvent, id: ShortcutCommandId): boolean {
  const binding = bindingFromEvent(event)
  return holdsIgnoringShift(id, binding) && (matchesShortcut(event, id) || holdersOf(binding, id).length === 0)
}

function holdersOf(binding: KeyBinding, exceptId: string): ShortcutCommand[] {
  return SHORTCUT_COMMANDS.filter(({ id }) => id !== exceptId && bindingsFor(id).includes(binding))
}

/** Another command with the same keys, or one that takes them as its own with Shift. */
export function findShortcutConflict(id: string, binding: KeyBinding): ShortcutCommand | null {
  const takesItWithShift = ({ id: other }: ShortcutCommand) =>
    other !== id && isStepCommand(other) && holdsIgnoringShift(other, binding)
  return holdersOf(binding, id)[0] ?? SHORTCUT_COMMANDS.find(takesItWithShift) ?? null
}

/** Null brings the defaults back. */
function writeShortcutOverride(id: string, bindings: readonly KeyBinding[] | null) {
  const overrides = new Map(store.get().overrides)
  const normal = bindings && normalizeBindings(bindings)
  if (!normal || isSameValue(normal, commands.get(id)?.defaultBindings)) overrides.delete(id)
  else overrides.set(id, normal)
  settingsStorage.set(STORAGE_KEY, JSON.stringify(Object.fromEntries(overrides)))
  store.set({ overrides })
}

/** Puts the binding into one slot of the command, or at the end. */
export function setShortcutBinding(id: string, binding: KeyBinding, slot = 0): void {
  const rest = bindingsFor(id).filter((other, index) => other !== binding || index === slot)
  writeShortcutOverride(id, slot < rest.length ? rest.with(slot, binding) : [...rest, binding])
}

function takeBindingFrom(holders: readonly ShortcutCommand[], binding: KeyBinding) {
  for (const { id } of holders) {
    writeShortcutOverride(
      id,
      bindingsFor(id).filter((held) => held !== binding),
    )
  }
}

/** As `setShortcutBinding`, and no other command keeps the binding. */
export function assignShortcut(id: string, binding: KeyBinding, slot = 0): void {
  takeBindingFrom(holdersOf(binding, id), binding)
  setShortcutBinding(id, binding, slot)
}

export function removeShortcutBinding(id: string, index: number): void {
  const bindings = bindingsFor(id)
  if (index in bindings) writeShortcutOverride(id, bindings.toSpliced(index, 1))
}

/** Commands that were given its keys since lose them; some share theirs from the start. */
export function resetShortcut(id: string): void {
  writeShortcutOverride(id, null)
  for (const binding of bindingsFor(id)) {
    const isNewHolder = ({ defaultBindings }: ShortcutCommand) => !defaultBindings.includes(binding)
    takeBindingFrom(holdersOf(binding, id).filter(isNewHolder), binding)
  }
}

export function resetAllShortcuts(): void {
  settingsStorage.remove(STORAGE_KEY)
  settingsStorage.remove(EARLIER_KEY)
  store.set({ overrides: new Map() })
}

export function isShortcutCustomized(id: string, overrides = store.get().overrides): boolean {
  return !isSameValue(bindingsFor(id, overrides), commands.get(id)?.defaultBindings ?? [])
}

/** Redraws the component when the user changes any shortcut. */
export function useShortcutOverrides(): Overrides {
  return useStore(store, ({ overrides }) => overrides)
}
