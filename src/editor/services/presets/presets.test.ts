/*
 * Sends effects through the whole way of a preset: snapshot, file text, parsing, library and
 * application to layers of a test composition. Saving and listing run against a fake host stubbed
 * as the global `quorvel`, or without one, where the page's own library in memory settings takes
 * over. The effect catalogue has to be installed first, because both the helpers and the code
 * under test look up definitions. Settings are replaced before each test, which empties the page's
 * library, but the state of `EffectPresetLibrary` stays until the next refresh.
 */
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { createMemorySettings, replaceSettingsStorage } from '../../../base/settings-storage.ts'
import { createFakeDesktopBridge } from '../../../bridge/testing/fake-desktop-bridge.ts'
import { defaultEffectParams } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { createPseudoControl, PSEUDO_CONTROL_TYPES } from '../../../document/effects/pseudo-effects.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import type { EffectInstance, PseudoControl } from '../../../document/records/layer-types.ts'
import { MODIFIER_KINDS } from '../../../document/records/value-kinds.ts'
import { setPresetsDir } from '../../../preview/performance-settings.ts'
import { installEffectCatalogue } from '../../../render/effects/catalogue/builtin-effects.ts'
import { listLayerKeyframeTimes } from '../../state/properties/property-access.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { parsePresetEntry, presetFileText, presetPlace, snapshotEffectsForPreset } from './preset-file.ts'
import { EffectPresetLibrary } from './preset-library.ts'
import { saveEffectsPreset } from './save-preset.ts'

const ALL = { includeKeyframes: true, includeModifiers: true }

beforeAll(installEffectCatalogue)
beforeEach(() => replaceSettingsStorage(createMemorySettings()))
// Removes the stubbed host, so that the next test starts as a page without one.
afterEach(() => vi.unstubAllGlobals())

/**
 * The id follows from the effect's id, which lets tests write paths such as
 * `effects.fx-gaussian-blur.radius` by hand.
 */
function effect(effectId: string, params: EffectInstance['params'] = {}): EffectInstance {
  const defaults = defaultEffectParams(EffectRegistry.get(effectId)!)
  return { id: `fx-${effectId}`, effectId, enabled: true, params: { ...defaults, ...params } }
}

/**
 * Leaves out the flags for keyframes and modifiers, which the parser then reads as included. The
 * blank name makes it fall back to the file's name.
 */
const fileOf = (effects: unknown) => JSON.stringify({ format: 'quorvel-preset', name: '', effects })
/**
 * Goes through real file text rather than handing over the snapshot, so whatever JSON or the
 * checks drop shows up as a difference.
 */
const throughFile = (effects: readonly EffectInstance[], contents = ALL) =>
  parsePresetEntry({
    relPath: 'a.qvelfx',
    contents: presetFileText('a', snapshotEffectsForPreset(effects, contents), contents),
  })

it('reads back every effect of the catalogue but masks and puppets', () => {
  // Counts an effect as lost both when the snapshot leaves it out and when the file is refused,
  // since a null entry has no length that equals 1.
  const lost = [...EffectRegistry.keys()].filter((id) => throughFile([effect(id)])?.effects.length !== 1)
  expect(lost.toSorted()).toEqual(['mask', 'puppet'])
})

it('brings a pseudo effect with its name, keyframes and modifiers into another project', () => {
  openTestComp([testLayer('solid', 'from', { effects: [effect('pseudo-effect')] })])
  const controls: PseudoControl[] = []
  // Each control is made with those before it at hand, and they are added one at a time for that
  // reason.
  for (const { type } of PSEUDO_CONTROL_TYPES) controls.push(createPseudoControl(type, controls))
  actions.setPseudoParams('from', 'fx-pseudo-effect', controls, 'Rig')
  for (const id of ['p1', 'p6']) actions.toggleStopwatch('from', `effects.fx-pseudo-effect.${id}`, 1)
  // Audio and parent modifiers name other layers and are left out of presets, so they would break
  // the comparison with the source below.
  for (const kind of MODIFIER_KINDS.filter((each) => each !== 'audio' && each !== 'parent')) {
    actions.addModifier('from', 'effects.fx-pseudo-effect.p1', kind)
  }
  const [source] = layerNamed('from').effects
  expect(source!.params['p1']!.modifiers!.length).toBeGreaterThan(3)
  // With both choices off, only the plain value remains: no keyframes and no `modifiers` field.
  const bare = throughFile([source!], { includeKeyframes: false, includeModifiers: false })
  expect(bare!.effects[0]!.params['p1']).toEqual(staticProperty(0))

  const { effects } = throughFile([source!])!
  openTestComp([testLayer('shape', 'to')])
  actions.applyEffectPreset(['to'], effects)
  // The second application meets an effect already called "Rig", so its copy has to come out as
  // "Rig 2" with everything but id and name unchanged.
  actions.applyEffectPreset(['to'], effects)
  expect(layerNamed('to').effects).toEqual([
    { ...source, id: expect.any(String) },
    { ...source, id: expect.any(String), name: 'Rig 2' },
  ])
})

it('animates each layer as long after its start as the one that it was saved from', async () => {
  // The source starts at 6, and its keyframes at 6.5 and 7.5 lie 0.5 and 1.5 after that. On a
  // layer that starts at 8 they must land on 8.5 and 9.5.
  const layers = [testLayer('solid', 'from', { inPoint: 6, effects: [effect('gaussian-blur')] })]
  openTestComp([...layers, testLayer('solid', 'early'), testLayer('solid', 'late', { inPoint: 8 })])
  const path = 'effects.fx-gaussian-blur.radius'
  actions.addModifier('from', path, 'wiggle')
  // The modifier's id is generated, so it is read back to build the path of its own frequency.
  // Keyframes inside modifiers have to move along with those of the parameter.
  const { id } = layerNamed('from').effects[0]!.params['radius']!.modifiers![0]!
  actions.addOrUpdateKeyframe('from', `${path}.mod.${id}.frequency`, 7.5, 3)
  actions.addOrUpdateKeyframe('from', path, 6.5, 20)
  const { inPoint, effects } = layerNamed('from')
  // There is no host here, so the preset goes to the page's library. Saving refreshes the library
  // before it resolves, which is why the entry can be read right after.
  await saveEffectsPreset(effects, { name: 'Arrival', layerStart: inPoint, ...ALL })
  const saved = EffectPresetLibrary.get().entries[0]!
  actions.applyEffectPreset(['early', 'late'], saved.effects, saved.layerStart)
  expect(['early', 'late'].map((name) => listLayerKeyframeTimes(layerNamed(name)))).toEqual([
    [0.5, 1.5],
    [8.5, 9.5],
  ])
})

/**
 * Two copies on one layer force a new name for the second rig, and its formula has to follow that
 * name.
 */
const twice = (copy: () => void) => () => [copy(), copy()]
const ids = (layerId: string) => layerNamed(layerId).effects.map(({ id }) => id)

it.each<[string, string, () => void]>([
  ['pasted', 'to', () => (actions.copyEffects('from', ids('from')), actions.pasteEffects(['to']))],
  ['duplicated', 'from', () => actions.duplicateEffects('from', ids('from'))],
  [
    'applied twice',
    'to',
    twice(() => actions.applyEffectPreset(['to'], throughFile(layerNamed('from').effects)!.effects)),
  ],
  [
    'brought by pasted keyframes',
    'to',
    () => {
      // Collects the keyframes of both effects, so that the paste brings the rig as well as the
      // blur that reads it.
      const selected = layerNamed('from').effects.flatMap(({ id, params }) =>
        Object.entries(params).flatMap(([paramId, { keyframes }]) =>
          keyframes.map((key) => ({ layerId: 'from', path: `effects.${id}.${paramId}`, kfId: key.id })),
        ),
      )
      actions.copyKeyframes(selected)
      actions.selectKeyframes([])
      actions.selectLayers(['to'])
      actions.pasteKeyframesAtPlayhead()
    },
  ],
])('effects that are %s follow their own controls', (_how, target, copy) => {
  const rig = { ...effect('pseudo-effect'), id: 'rig' }
  const blur = effect('gaussian-blur')
  openTestComp([testLayer('solid', 'from', { effects: [rig, blur] }), testLayer('solid', 'to')])
  actions.setPseudoParams('from', 'rig', [createPseudoControl('number', [])], 'Lower Third')
  const path = `effects.${blur.id}.radius`
  actions.addModifier('from', path, 'formula')
  const { id } = layerNamed('from').effects.find((each) => each.id === blur.id)!.params['radius']!.modifiers![0]!
  // The formula finds its control by the effect's name, not its id, so a copy that is renamed
  // needs its expression rewritten.
  actions.updateModifier('from', path, id, { expression: 'effect("Lower Third")("p1") / 2' })
  actions.toggleStopwatch('from', path, 0)
  // Gives the rig a keyframe of its own; without one the case of pasted keyframes would have
  // nothing of the rig to copy.
  actions.toggleStopwatch('from', 'effects.rig.p1', 0)
  copy()
  const all = layerNamed(target).effects
  const rigs = all.filter(({ effectId }) => effectId === 'pseudo-effect').map(({ name }) => name)
  // Takes the first quoted text of each expression, which is the name of the effect it reads.
  const read = all.flatMap(({ params }) =>
    Object.values(params).flatMap(({ modifiers }) =>
      (modifiers ?? []).map((each) => /"([^"]*)"/.exec('expression' in each ? String(each.expression) : '')?.[1]),
    ),
  )
  expect(rigs[0]).toBe('Lower Third')
  // Compares in order: the first blur must read the first rig, and the second blur, where there is
  // one, the second rig.
  expect(read).toEqual(rigs)
})

it('leaves behind what names other layers', () => {
  // Numbered slots are recognised by the form of their key, so the second collision slot is
  // covered although the first isn't filled.
  const slots = {
    instanceLayer: staticProperty('a'),
    instanceLayer_1: staticProperty('b'),
    collisionLayer_2: staticProperty('c'),
  }
  openTestComp([testLayer('solid', 'from', { effects: [effect('particle-emitter', slots)] })])
  actions.addModifier('from', 'effects.fx-particle-emitter.bounce', 'audio')
  const { params } = throughFile(layerNamed('from').effects)!.effects[0]!
  expect(Object.keys(slots).map((id) => params[id]!.value)).toEqual(['', '', ''])
  // The audio modifier was the only one, so the parameter comes back without modifiers and with
  // just its value.
  expect(params['bounce']).toEqual(staticProperty(60))
})

it.each([
  ['Glows / Neon Sign', 'Neon Sign', 'Glows/Neon Sign'],
  ['Glows/', 'Preset', 'Glows'],
  ['../..\\up', 'up', 'up'],
  ['.hidden', '.hidden', 'hidden'],
  ['<?>', '<?>', 'Preset'],
])('files the name %s', (typed, name, stem) => expect(presetPlace(typed)).toEqual({ name, stem }))

it('lists the sound files of the folder and leaves out the damaged ones', async () => {
  const curves = effect('curves')
  const withParam = (id: string, property: unknown) => fileOf([{ ...curves, params: { [id]: property } }])
  // Each entry breaks a different rule: unreadable JSON, no effect at all, missing `params`, an
  // incomplete control, a time that is text, a modifier setting that is text, and a number where a
  // curve belongs.
  const damaged = [
    '{',
    fileOf([null]),
    fileOf([{ id: 'a', effectId: 'curves' }]),
    fileOf([{ ...effect('pseudo-effect'), pseudoParams: [{ id: 'p1', type: 'number' }] }]),
    withParam('blend', { value: 0, keyframes: [{ id: 'k', time: 'soon', value: 1, easing: 'hold' }] }),
    withParam('blend', { value: 0, keyframes: [], modifiers: [{ id: 'm', type: 'wiggle', phase: 'x' }] }),
    withParam('rgbCurve', staticProperty(5)),
  ]
  const files = damaged.map((contents, index) => ({ relPath: `${index}.qvelfx`, contents }))
  // The extension in capitals must be cut off as well, because the blank name in the file makes
  // "Warm" come from the path.
  files.push({ relPath: 'Looks/Warm.QVELFX', contents: withParam('blend', staticProperty(5)) })
  vi.stubGlobal('quorvel', createFakeDesktopBridge({ listPresets: async () => files }).bridge)
  // Must come before the refresh: without a folder the library reads the page's own presets, even
  // with a host.
  setPresetsDir('/presets')
  await EffectPresetLibrary.refresh()
  const { entries } = EffectPresetLibrary.get()
  expect(entries).toMatchObject([{ name: 'Warm', folder: ['Looks'], includesKeyframes: true }])
  openTestComp([testLayer('solid', 'to')])
  actions.applyEffectPreset(['to'], entries[0]!.effects)
  // The file holds `blend` alone; applying has to fill the other parameters with their defaults.
  expect(layerNamed('to').effects[0]!.params).toEqual({ ...curves.params, blend: staticProperty(5) })
})

it.each([
  ['Neon Sign', 'Neon Sign'],
  ['', 'neon-sign'],
])('lists a preset by its name, “%s”, or by that of its file', (name, shown) => {
  const contents = presetFileText(name, [], ALL)
  expect(parsePresetEntry({ relPath: 'Looks/neon-sign.qvelfx', contents })!.name).toBe(shown)
})

it('reads modifiers of earlier versions, which have fewer settings, and leaves those of newer ones as they are', () => {
  const number = staticProperty(3)
  const modifiers = [
    { id: 'w', type: 'wiggle', frequency: number, amplitude: number },
    { id: 'd', type: 'time', multiplier: number },
    { id: 'n', type: 'newer' },
  ]
  const contents = fileOf([{ ...effect('curves'), params: { blend: { ...number, modifiers } } }])
  // A missing `phase` becomes 0, and a missing `multiplierY` takes over the value of `multiplier`.
  // The unknown type passes unchanged.
  expect(parsePresetEntry({ relPath: 'a.qvelfx', contents })?.effects[0]!.params['blend']!.modifiers).toEqual([
    { ...modifiers[0], phase: staticProperty(0) },
    { ...modifiers[1], multiplierY: number },
    modifiers[2],
  ])
})

it('numbers a name that is taken, and tells a failure from a cancelled choice', async () => {
  const save = () => saveEffectsPreset([effect('curves')], { name: 'Looks/Warm', layerStart: 0, ...ALL })
  const savePreset = vi.fn<(folder: string, relPath: string) => Promise<string | null>>(
    async (folder, relPath) => `${folder}/${relPath}`,
  )
  // Only the plain name is taken, so the first number tried, 2, is free.
  const fileExists = async (folder: string, name: string) => `${folder}/${name}` === '/presets/Looks/Warm.qvelfx'
  vi.stubGlobal('quorvel', createFakeDesktopBridge({ savePreset, fileExists }).bridge)
  // No folder is set yet and the fake host's chooser yields none, which counts as cancelled rather
  // than failed.
  expect(await save()).toEqual({ ok: false, reason: 'cancelled' })
  setPresetsDir('/presets')
  expect(await save()).toEqual({ ok: true, path: '/presets/Looks/Warm 2.qvelfx' })
  // The host now refuses to write, so the same call has to report a failure.
  savePreset.mockResolvedValue(null)
  expect(await save()).toEqual({ ok: false, reason: 'failed' })
})

it('without a host, and with no way to download, succeeds only when the page keeps the preset', async () => {
  const save = () => saveEffectsPreset([effect('curves')], { name: 'Warm', layerStart: 0, ...ALL })
  await save()
  await save()
  expect(
    EffectPresetLibrary.get()
      .entries.map(({ name }) => name)
      .toSorted(),
  ).toEqual(['Warm', 'Warm 2'])
  // Neither the settings nor a download can take the preset now, so nothing is left to count as
  // success.
  replaceSettingsStorage({ ...createMemorySettings(), set: () => false })
  expect(await save()).toEqual({ ok: false, reason: 'failed' })
})
