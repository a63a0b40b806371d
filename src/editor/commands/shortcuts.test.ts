import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { followKeyboardLayout } from '../kit/keyboard-layout.ts'
import { bindingFromEvent, formatBinding } from './key-bindings.ts'
import { SHORTCUT_COMMANDS } from './shortcut-commands.ts'

let restore = () => {}
let storage: typeof import('../../base/settings-storage.ts')
let shortcuts: typeof import('./shortcuts.ts')

/** As a page that starts with these settings. */
async function startWith(settings: Record<string, string>) {
  restore()
  vi.resetModules()
  storage = await import('../../base/settings-storage.ts')
  restore = storage.replaceSettingsStorage(storage.createMemorySettings(settings))
  shortcuts = await import('./shortcuts.ts')
}
beforeEach(() => startWith({}))
afterEach(() => {
  restore()
  restore = () => {}
  vi.resetModules()
  vi.unstubAllGlobals()
})

const onMac = () => vi.stubGlobal('navigator', { platform: 'MacIntel' })
const press = (key: string, code: string, ...held: ('ctrl' | 'meta' | 'alt' | 'shift')[]) => {
  const modifiers = { ctrlKey: false, metaKey: false, altKey: false, shiftKey: false }
  for (const name of held) modifiers[`${name}Key`] = true
  return { key, code, ...modifiers } as KeyboardEvent
}

describe('a key press', () => {
  it.each([
    ['the letter that the layout types', press('z', 'KeyW', 'ctrl'), 'Mod+KeyZ'],
    ['Cmd as Ctrl', press('Z', 'KeyZ', 'meta', 'shift'), 'Mod+Shift+KeyZ'],
    ['the digit under a symbol', press('*', 'Digit8', 'shift'), 'Shift+Digit8'],
    ['the key under a letter that Alt changed', press('∆', 'KeyJ', 'alt'), 'Alt+KeyJ'],
    ['a key of the number pad', press('*', 'NumpadMultiply'), 'NumpadMultiply'],
    ['modifiers alone', press('Alt', 'AltLeft', 'ctrl', 'alt'), 'Mod+Alt'],
  ])('is read as %s', (_reading, event, binding) => {
    expect(bindingFromEvent(event)).toBe(binding)
  })

  it('is shown as the platform writes it', () => {
    const texts = () =>
      ['Mod+Shift+KeyZ', 'Alt+Shift+Digit8', 'NumpadEqual', 'Delete', 'Mod+Space', ''].map(formatBinding)
    expect(texts()).toEqual(['Ctrl+⇧+Z', 'Alt+⇧+8', 'Numpad=', 'Del', 'Ctrl+Space', ''])
    onMac()
    expect(texts()).toEqual(['⌘⇧Z', '⌥⇧8', 'Numpad=', 'Del', '⌃Space', ''])
  })

  it('is shown as the keyboard is printed', async () => {
    const german = new Map(Object.entries({ BracketLeft: 'ü', BracketRight: '+', Minus: 'ß', Slash: '-', KeyZ: 'y' }))
    vi.stubGlobal('navigator', { platform: 'Linux', keyboard: { getLayoutMap: async () => german } })
    vi.stubGlobal('window', new EventTarget())
    const stop = followKeyboardLayout()
    await vi.waitFor(() => expect(formatBinding('BracketLeft')).toBe('Ü'))
    const bindings = ['Mod+BracketRight', 'Minus', 'Slash', 'Mod+KeyZ', 'PageUp']
    expect(bindings.map(formatBinding)).toEqual(['Ctrl++', 'ß', '−', 'Ctrl+Z', 'PageUp'])
    german.clear()
    stop()
  })

  it('is a command by any of its bindings, also with Shift where that strengthens it', () => {
    expect(shortcuts.matchesShortcut(press('Delete', 'Delete'), 'edit.delete')).toBe(true)
    const tenFrames = press('PageDown', 'PageDown', 'shift')
    expect(shortcuts.matchesShortcut(tenFrames, 'playback.frameForward')).toBe(false)
    expect(shortcuts.matchesShortcutIgnoringShift(tenFrames, 'playback.frameForward')).toBe(true)
  })
})

describe('shortcuts', () => {
  it('are unique but for the key that shows positions or starts the puppet tool', () => {
    expect(new Set(SHORTCUT_COMMANDS.map(({ id }) => id)).size).toBe(SHORTCUT_COMMANDS.length)
    const conflicts = SHORTCUT_COMMANDS.flatMap(({ id }) =>
      shortcuts.bindingsFor(id).flatMap((binding) => shortcuts.findShortcutConflict(id, binding)?.id ?? []),
    )
    expect(conflicts).toEqual(['tools.puppet', 'layers.position'])
    expect(SHORTCUT_COMMANDS.some(({ id }) => shortcuts.isShortcutCustomized(id))).toBe(false)
  })

  it('are read from earlier versions, and whole or not at all when damaged', async () => {
    const earlier = '{"a":"KeyQ","b":["KeyQ","KeyQ","KeyW","KeyE","KeyR"],"edit.undo":[],"edit.redo":["",5]}'
    await startWith({ 'quorvel-shortcuts-v2': earlier })
    expect(['a', 'b', 'edit.undo', 'edit.redo'].map((id) => shortcuts.bindingsFor(id))).toEqual([
      ['KeyQ'],
      ['KeyQ', 'KeyW', 'KeyE'],
      [],
      ['Mod+Shift+KeyZ'],
    ])
    await startWith({ 'quorvel-shortcuts-v2': earlier, 'quorvel-shortcuts-v3': '{' })
    expect(shortcuts.bindingsFor('edit.undo')).toEqual(['Mod+KeyZ'])
  })

  it('leave the commands that had the key before', () => {
    shortcuts.assignShortcut('edit.undo', 'KeyP')
    const stored = () => JSON.parse(storage.settingsStorage.get('quorvel-shortcuts-v3') ?? 'null') as unknown
    expect(stored()).toEqual({ 'edit.undo': ['KeyP'], 'layers.position': [], 'tools.puppet': [] })
    expect(shortcuts.shortcutLabel('layers.position')).toBe('')
    shortcuts.resetShortcut('layers.position')
    shortcuts.setShortcutBinding('edit.undo', 'Mod+KeyZ')
    expect(stored()).toEqual({ 'tools.puppet': [] })
    shortcuts.resetAllShortcuts()
    expect([stored(), shortcuts.bindingsFor('tools.puppet')]).toEqual([null, ['KeyP']])
  })

  it('that are a command’s own again leave the one that had taken them', () => {
    shortcuts.assignShortcut('timeline.split', 'Mod+KeyD')
    shortcuts.resetShortcut('edit.duplicate')
    expect(['edit.duplicate', 'timeline.split'].map((id) => shortcuts.bindingsFor(id))).toEqual([['Mod+KeyD'], []])
  })

  it('of a step are its own with Shift too, until another command is given those very keys', () => {
    const conflict = (binding: string) => shortcuts.findShortcutConflict('edit.undo', binding)?.id
    expect(['Shift+PageDown', 'Shift+ArrowUp', 'Shift+Home'].map(conflict)).toEqual([
      'playback.frameForward',
      'layers.nudgeUp',
      undefined,
    ])
    shortcuts.assignShortcut('edit.undo', 'Shift+PageDown')
    const steps = (...held: 'shift'[]) =>
      shortcuts.matchesShortcutIgnoringShift(press('PageDown', 'PageDown', ...held), 'playback.frameForward')
    expect([steps(), steps('shift')]).toEqual([true, false])
  })

  it('fill at most three slots', () => {
    for (const key of ['KeyQ', 'KeyW', 'KeyE']) shortcuts.setShortcutBinding('edit.undo', key, 9)
    expect(shortcuts.bindingsFor('edit.undo')).toEqual(['Mod+KeyZ', 'KeyQ', 'KeyW'])
    shortcuts.setShortcutBinding('edit.undo', 'KeyW', 0)
    expect(shortcuts.bindingsFor('edit.undo')).toEqual(['KeyW', 'KeyQ'])
    shortcuts.removeShortcutBinding('edit.undo', 5)
    shortcuts.removeShortcutBinding('edit.undo', 0)
    expect(shortcuts.bindingsFor('edit.undo')).toEqual(['KeyQ'])
  })
})
