/*
 * Runs the MCP tools through the dispatcher on a live editor store, and compares what a client is
 * told with what the project then holds. Each test starts from a fresh composition of three
 * layers, whose names also serve as their ids. Steps of the user are played with store actions and
 * steps of a client with tool calls, so that the tests can tell how the two affect each other.
 * Many checks compare the project by identity, which relies on undo bringing back the same object.
 */
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { createPseudoControl } from '../document/effects/pseudo-effects.ts'
import { styleRunsAt } from '../document/text/style-snapshots.ts'
import { SavedFileStore } from '../editor/services/feedback/saved-file.ts'
import { dropBootScreen } from '../editor/services/session/boot-screen.ts'
import { editorStore } from '../editor/state/editor-store.ts'
import { enterModalWindow } from '../editor/state/modal-gate.ts'
import { getPropertyAtPath } from '../editor/state/properties/property-access.ts'
import { actions, layerNamed, layerNames, openTestComp, testLayer } from '../editor/state/testing/test-store.ts'
import { beginUndoBatch, endUndoBatch } from '../editor/state/undo-history.ts'
import { installFormulas } from '../formulas/install-formulas.ts'
import { installEffectCatalogue } from '../render/effects/catalogue/builtin-effects.ts'
import { McpToolDispatcher } from './tool-dispatcher.ts'

// The boot screen has to go first: while it is active the dispatcher holds back each edit, and
// refuses it after ten seconds.
beforeAll(() => {
  installEffectCatalogue()
  installFormulas()
  dropBootScreen()
})

// The order gives Star index 0, Title 1 and Back 2. Title is a child of Star, which the parenting
// loop needs, and Back is locked to test refusals.
beforeEach(() =>
  openTestComp([
    testLayer('shape', 'Star', { outPoint: 5 }, { shapeKind: 'star' }),
    testLayer('text', 'Title', { parentId: 'Star' }),
    testLayer('solid', 'Back', { locked: true }),
  ]),
)

// Runs even when a test with fake timers fails. Left in place, they would stall the waiting of
// later edits.
afterEach(() => void vi.useRealTimers())

const project = () => editorStore.getState().project

/**
 * Returns failures as data. A successful result carries no `isError`, hence the default.
 */
async function answer(name: string, args: unknown, options?: { readOnly: boolean }) {
  const { content, isError = false } = await McpToolDispatcher(name, args, options)
  return { text: content[0]?.type === 'text' ? content[0].text : '', isError }
}

/**
 * Throws the error text of a failed call, so that an unexpected refusal fails the test with its
 * message and an expected one can be matched with `rejects`.
 */
async function call(name: string, args: object = {}) {
  const { text, isError } = await answer(name, args)
  if (isError) throw new Error(text)
  return JSON.parse(text)
}

const star = (path: string, more: object = {}) => ({ layerId: 'Star', path, ...more })
/**
 * Wraps a zero in as many arrays as `depth` says: nested(2) is [[0]].
 */
const nested = (depth: number): unknown => (depth === 0 ? 0 : [nested(depth - 1)])

/**
 * Returns the path prefix of the new effect. Appending a dot and a parameter id gives the path of
 * that parameter.
 */
async function addEffect(effectId: string): Promise<string> {
  return `effects.${(await call('add_effect', { layerId: 'Star', effectId })).instanceId}`
}

// The effects are added before the project is remembered, so that the comparison at the end covers
// the refused calls alone.
it('refuses what is malformed or not allowed, and changes nothing', async () => {
  const [ramp, map, puppet] = [await addEffect('color-ramp'), await addEffect('blur-map'), await addEffect('mesh-warp')]
  const set = (path: string, value: unknown) => ['set_property', star(path, { value })] as const
  // Names like `constructor`, `toString` and `__proto__` exist on ordinary objects and must not
  // pass for tools, arguments or points. Several cases pair a valid change with an invalid one,
  // such as a new name with a parenting loop, to show that no half of a call is applied. Limits
  // are tried from both sides: 16 nested arrays are too complex, while 15 get as far as the check
  // for a number.
  const cases: (readonly [name: string, args: unknown, message: string])[] = [
    ['constructor', {}, 'Unknown tool "constructor".'],
    ['get_layer', {}, '"layerId" is required.'],
    ['get_project', { toString: 1 }, 'Unknown argument "toString" for get_project.'],
    ['create_composition', { width: 1.5 }, '"width" must be integer.'],
    ['create_composition', { duration: 0 }, '"duration" is outside its permitted range.'],
    ['update_composition', { name: 'New', bgColor: 'red' }, 'Colors must be'],
    ['add_layer', { type: 'solid', text: 'a' }, 'only supported for text layers'],
    ['remove_layers', { layerIds: [] }, 'needs at least 1 item(s).'],
    ['remove_layers', { layerIds: ['Star', 'Back'] }, 'Layer "Back" is locked'],
    ['update_layer', { layerId: 'Back', visible: false }, 'Layer "Back" is locked'],
    ['update_layer', { layerId: 'Star', name: 'New', parentId: 'Title' }, 'parenting loop'],
    ['update_layer', { layerId: 'Star', name: 'New', inPoint: 3, outPoint: 3 }, 'must be before'],
    ['update_layer', { layerId: 'Star', startAt: -1e9 }, 'outside its permitted range'],
    [...set('transform.opacity', nested(16)), 'too complex'],
    [...set('transform.opacity', nested(15)), 'This property takes a number.'],
    [
      ...set(
        'transform.opacity',
        Array.from({ length: 1025 }, () => 0),
      ),
      'must not exceed 1024 items',
    ],
    [...set('transform.position', [1e10, 0]), 'within ±1 billion'],
    [...set('transform.position', JSON.parse('{"__proto__":1}')), 'Unsafe object key "__proto__".'],
    [...set('transform.position', 5), 'Points must be'],
    [...set('transform.position.x', 5), 'Invalid property path'],
    [...set('props.constructor', 5), 'Invalid property path'],
    [...set('props.text.content', 'a'), 'has no property'],
    [...set('blendMode', 'nonsense'), 'Unknown option "nonsense". Options: Normal, '],
    [...set(`${ramp}.ramp`, []), 'at least two stops'],
    [...set(`${ramp}.ramp`, [{ pos: 0 }, { pos: 1 }]), 'must match the existing shape'],
    [...set(`${map}.mapLayer`, 'Star'), 'cannot be chosen'],
    [...set(`${puppet}.meshData`, {}), 'A mesh cannot be set'],
    ['add_keyframe', star(`${map}.mapLayer`, { time: 0 }), 'cannot be animated'],
    ['add_keyframe', star('props.shape.strokeCap', { time: 0, value: 'pointed' }), 'Unknown option'],
    ['set_keyframe_easing', star('transform.scale', { preset: 'hold' }), 'has no keyframes'],
    ['set_formula', { layerId: 'Title', path: 'props.text.content', expression: '1' }, 'does not accept a formula'],
    ['add_effect', { layerId: 'Star', effectId: 'text-path' }, 'cannot be applied to layer "Star" (shape).'],
    ['run_command', { commandId: 'file.save' }, 'not allowed over MCP'],
    ['run_command', { commandId: 'edit.delete' }, '"Delete" is not available right now'],
  ]
  const before = project()
  for (const [name, args, message] of cases) {
    expect(await answer(name, args)).toEqual({ isError: true, text: expect.stringContaining(message) })
  }
  // The time is malformed as well, yet the answer speaks of access: that is checked before the
  // arguments are.
  expect((await answer('set_time', { time: 'soon' }, { readOnly: true })).text).toContain('Read-only access')
  // Identity is stricter than equality here: replacing the project by an equal copy would fail
  // too.
  expect(project()).toBe(before)
})

it('stores each value in the form and range of its property', async () => {
  const mask = await addEffect('blur-map')
  // Short hex digits are doubled, so the alpha of #f008 is 0x88, which is 136 / 255 or 8 / 15. In
  // the list form 51 / 255 gives 0.2, and an alpha of 2 is held at 1. A flat layer drops the third
  // coordinate. Options are accepted by label in any case or by stored id, and an empty string
  // clears the chosen layer.
  const cases: [path: string, given: unknown, stored: unknown][] = [
    ['props.shape.fill', ' #f008', { r: 1, g: 0, b: 0, a: 8 / 15 }],
    ['props.shape.fill', [255, 51, 0, 2], { r: 1, g: 0.2, b: 0, a: 1 }],
    ['transform.position', [10, 20, 30], { x: 10, y: 20 }],
    ['props.shape.points', 1e9, 24],
    ['blendMode', 'color BURN', 'color-burn'],
    ['blendMode', 'hard-mix', 'hard-mix'],
    ['props.shape.fillOverStroke', 'Fill over Stroke', true],
    ['props.shape.fillOverStroke', false, false],
    [`${mask}.mapLayer`, 'Title', 'Title'],
    [`${mask}.mapLayer`, '', ''],
  ]
  for (const [path, value, stored] of cases) {
    const result = await call('set_property', star(path, { value }))
    // Compares the answer and the store with the same expectation, so that a client is never told
    // a value other than the stored one.
    expect([result.value, getPropertyAtPath(layerNamed('Star'), path)?.value]).toEqual([stored, stored])
    // Only the point count of 1e9 is reported as clamped, although the alpha of 2 was limited as
    // well. For the other cases `false || undefined` expects the field to be absent.
    expect(result.clamped).toBe(value === 1e9 || undefined)
  }
  const { params } = await call('add_effect', { layerId: 'Star', effectId: 'color-ramp' })
  // This dropdown stores the position of its option: the second label, given in capitals, becomes
  // 1. A number that belongs to no option is refused and not clamped.
  const { path, options } = params.find(({ type }: { type: string }) => type === 'enum')
  expect((await call('set_property', star(path, { value: options[1].toUpperCase() }))).value).toBe(1)
  await expect(call('set_property', star(path, { value: 99 }))).rejects.toThrow('Unknown option "99"')
})

it('leaves the depth alone that a client does not give', async () => {
  // Only layers with depth have a third coordinate that could be lost.
  actions.setLayersThreeD(['Star'], true)
  const scale = await call('set_property', star('transform.scale', { value: [50, 50] }))
  expect(scale.value).toEqual({ x: 50, y: 50, z: 100 })
  await call('add_keyframe', star('transform.position', { time: 0, value: [0, 0, 0] }))
  await call('add_keyframe', star('transform.position', { time: 4, value: [0, 0, 400] }))
  // Leaves out the depth at time 1. Between 0 at time 0 and 400 at time 4 the linear value there
  // is 100, and this is what the new keyframe has to keep. Keyframes are sorted by time, so it
  // comes second.
  const { keyframes } = await call('add_keyframe', star('transform.position', { time: 1, value: [10, 20] }))
  expect(keyframes[1].value).toEqual({ x: 10, y: 20, z: 100 })
})

it('changes what is seen: styled words keep their style in a new text, and what covers a value gives way to it', async () => {
  const setText = (name: string, value: unknown) =>
    call('set_property', { layerId: 'Title', path: `props.text.${name}`, value })
  // The check of the type narrows the union of layer props; for another kind of layer the list
  // would be empty and the comparison fail.
  const shownText = () => {
    const { props } = layerNamed('Title')
    return props.type === 'text' ? [props.text.content.value, props.text.styleRuns] : []
  }
  await setText('content', 'Hello World')
  const ownStyle = { italic: true, fontSize: 20, tracking: 5, fill: { r: 1, g: 0, b: 0, a: 1 } }
  // Characters 6 to 11 are the word World, with the end excluded.
  actions.setTextRangeStyle('Title', ownStyle, { start: 6, end: 11 })
  await setText('content', 'Good evening,\r\nWorld')
  // The line break is stored as a single character. "Good evening," takes 13 characters and the
  // break one more, so World moves to 14 and ends at 19 with its style intact.
  expect(shownText()).toEqual(['Good evening,\nWorld', [{ start: 14, end: 19, ...ownStyle }]])
  await setText('fontSize', 50)
  await setText('letterSpacing', 1)
  await setText('fill', '#00f')
  // Size, tracking and fill of the run would hide the values just set for the whole text, so they
  // are removed from it. Italic stays, because nothing was set that it covers.
  expect(shownText()[1]).toEqual([{ start: 14, end: 19, italic: true }])

  // Reads through the tool and not from the store, since the aim is to see what a client is shown
  // at the playhead.
  const read = async (layerId: string, wanted: string) => {
    const { sections } = await call('get_layer', { layerId })
    const properties: { path: string }[] = sections.flatMap((section: { properties: unknown[] }) => section.properties)
    return properties.find(({ path }) => path === wanted)
  }
  const keyed = { layerId: 'Title', path: 'props.text.content' }
  await call('add_keyframe', { ...keyed, time: 0 })
  await call('add_keyframe', { ...keyed, time: 2, value: 'Good night' })
  // Time 2 comes first: the size is set to 80 for the text keyed there. Back at time 0 nothing is
  // set, and the earlier 50 must still be reported.
  for (const [time, value] of [
    [2, 80],
    [0, 50],
  ]) {
    await call('set_time', { time })
    // Zero is falsy, so the round at time 0 only reads.
    if (time) await setText('fontSize', value)
    expect(await read('Title', 'props.text.fontSize')).toMatchObject({ value })
  }

  const fillOfStar = () => read('Star', 'props.shape.fill')
  const fill = (more: object) => star('props.shape.fill', more)
  // A gradient covers the plain color, so each tool that writes the color has to remove it, or its
  // change would not be seen.
  for (const [tool, args] of [
    ['set_property', fill({ value: '#0f0' })],
    ['set_formula', fill({ expression: 'value' })],
    ['add_keyframe', fill({ time: 0, value: '#0f0' })],
  ] as const) {
    // Puts the gradient back in each round, because the tool of the round before has removed it.
    actions.setLayerPaint('Star', 'fill', { type: 'linear' })
    expect(await fillOfStar()).toMatchObject({ paint: 'linear' })
    await call(tool, args)
    expect(await fillOfStar()).not.toHaveProperty('paint')
  }
})

it('sets what another text of a keyed layer looks like, and leaves the one at the playhead alone', async () => {
  const content = { layerId: 'Title', path: 'props.text.content' }
  const red = { r: 1, g: 0, b: 0, a: 1 }
  await call('set_property', { ...content, value: 'Hello' })
  actions.setTextRangeStyle('Title', { fill: red }, { start: 0, end: 5 })
  await call('add_keyframe', { ...content, time: 0 })
  await call('add_keyframe', { ...content, time: 2, value: 'Hello you' })
  await call('set_time', { time: 1 })
  // Aims at time 2 while the playhead stands at 1, so a tool that went by the playhead would
  // restyle the wrong text.
  await call('set_property', { layerId: 'Title', path: 'props.text.fill', value: '#00f', time: 2 })
  const { props } = layerNamed('Title')
  if (props.type !== 'text') throw new Error('Not a text')
  // No keyframe may appear at time 1.
  expect(props.text.content.keyframes.map(({ time }) => time)).toEqual([0, 2])
  // The red run of the first text survives. The run list at time 2 is empty, as a red run would
  // cover the new blue there.
  expect([0, 2].map((time) => styleRunsAt(props.text, time))).toEqual([[{ start: 0, end: 5, fill: red }], []])
})

it('makes one undo step of a call with many changes, and tells how many steps there were', async () => {
  const before = project()
  // The new in point 6 lies beyond the old out point 5, so the two have to be checked as a pair
  // and not one after the other. The lock arrives in the same call and must not stop the other
  // changes.
  const changes = { name: 'Moved', visible: false, blendMode: 'screen', inPoint: 6, outPoint: 8, locked: true }
  // An index of 999 ends at 2, the last place among three layers.
  expect(await call('update_layer', { layerId: 'Star', index: 999, ...changes })).toMatchObject({
    index: 2,
    ...changes,
  })
  // Three steps are asked for but one is applied, which shows that all six changes and the move
  // made a single step.
  expect(await call('history', { action: 'undo', steps: 3 })).toEqual({ action: 'undo', steps: 3, applied: 1 })
  expect(project()).toBe(before)
  // Unlocking in the same call lets the other changes through, which are refused for a locked
  // layer otherwise. Times before zero are accepted.
  const earlier = { locked: false, inPoint: -2, outPoint: -1 }
  expect(await call('update_layer', { layerId: 'Back', ...earlier })).toMatchObject(earlier)
})

it('leaves the colors alone that the user chose for new layers', async () => {
  const chosen = { r: 0, g: 0, b: 1, a: 1 }
  // Done as the user, this also sets the color that later layers start with. The red that the
  // client sets next must leave that choice alone.
  actions.setPropertyValue('Star', 'props.shape.fill', chosen)
  await call('set_property', star('props.shape.fill', { value: '#f00' }))
  expect(getPropertyAtPath(layerNamed(actions.addLayer('shape')), 'props.shape.fill')!.value).toEqual(chosen)
})

it('leaves the work of the user in reach of undo, however much it does', async () => {
  const before = project()
  actions.renameLayer('Star', 'Sun')
  // Each of the 70 values differs from the one before, so each call makes a step of its own.
  for (let value = 0; value < 70; value++) await call('set_property', star('transform.opacity', { value }))
  const done = project()
  // 71 steps are the 70 edits of the client and the one rename before them. Were old steps dropped
  // or merged wrongly, this would not end at the project from the start.
  for (let step = 0; step < 71; step++) actions.undo()
  expect(project()).toBe(before)
  for (let step = 0; step < 71; step++) actions.redo()
  expect(project()).toBe(done)
})

it('changes only the keyframe that is meant, whatever the user has selected', async () => {
  const opacity = (more: object = {}) => star('transform.opacity', more)
  // Without a value the keyframe takes the current one, which is 100.
  await call('add_keyframe', opacity({ time: 0 }))
  const { keyframes, valueAtPlayhead } = await call('add_keyframe', opacity({ time: 1, value: 50 }))
  // The playhead is still at 0, so the value there is 100 although the keyframe just added holds
  // 50.
  expect(valueAtPlayhead).toBe(100)
  // Selects both keyframes as the user could. The next call may still change the one at time 1
  // alone.
  actions.selectKeyframes(keyframes.map(({ id }: { id: string }) => ({ ...opacity(), kfId: id })))
  expect((await call('set_property', opacity({ time: 1, value: 0 }))).keyframes).toMatchObject([
    { value: 100 },
    { value: 0 },
  ])
  // An unknown id does not fail the call: the known keyframe is eased and the other id is reported
  // back.
  const eased = await call('set_keyframe_easing', opacity({ preset: 'hold', keyframeIds: [keyframes[0].id, 'gone'] }))
  expect(eased).toMatchObject({ keyframes: [{ easing: 'hold' }, { easing: 'linear' }], unknownKeyframeIds: ['gone'] })
  // An empty list removes nothing, whereas leaving the list out removes all keyframes, as the last
  // call here does.
  expect((await call('remove_keyframes', opacity({ keyframeIds: [] }))).animated).toBe(true)
  // Behind the last keyframe the property is 0. Once the keyframes are gone it keeps this value
  // from the playhead, not the 100 it had at the start.
  await call('set_time', { time: 99 })
  expect(await call('remove_keyframes', opacity())).toMatchObject({ animated: false, value: 0 })
})

it('stores a formula that fails, and says why it fails', async () => {
  const formula = (expression: string | null) => call('set_formula', star('transform.rotation', { expression }))
  // A formula that cannot be parsed is kept like any other, so that the client can read it again
  // and correct it.
  expect(await formula('value +')).toMatchObject({ formula: 'value +', formulaError: expect.any(String) })
  expect((await formula('thisComp.layer("Nobody").rotation')).formulaError).toContain('Nobody')
  const working = { path: 'transform.rotation', value: 0, animated: false }
  // The stored value stays 0 and the result of the formula is told beside it. An exact match also
  // rules out a `formulaError`.
  expect(await formula('thisLayer.opacity')).toEqual({
    ...working,
    modifiedValueAtPlayhead: 100,
    modifiers: ['formula'],
    formula: 'thisLayer.opacity',
  })
  const { id } = getPropertyAtPath(layerNamed('Star'), 'transform.rotation')!.modifiers![0]!
  // Switched off by the user, the formula must stay off when a client replaces its expression.
  // That is why no modified value is expected below.
  actions.updateModifier('Star', 'transform.rotation', id, { enabled: false })
  expect(await formula('time')).toEqual({
    ...working,
    modifiers: ['formula'],
    formula: 'time',
    disabled: true,
  })
  expect(await formula(null)).toEqual(working)
  // 500 times four characters and one more make 2001, above the 1500 at which other values are
  // left out. Expressions are exempt, as a client could not edit what it cannot read.
  const long = `${'1 + '.repeat(500)}1`
  expect((await formula(long)).formula).toBe(long)
})

it('tells of formulas that fail later, and which layers the parameters of effects name', async () => {
  const map = await addEffect('blur-map')
  await call('set_property', star(`${map}.mapLayer`, { value: 'Title' }))
  // Works at first, and fails only once Title is removed further down. No call touches the formula
  // in between, so the error has to come from reading the layer.
  await call('set_formula', star('transform.rotation', { expression: 'thisComp.layer("Title").opacity' }))
  const listed = async () => {
    const { sections } = await call('get_layer', { layerId: 'Star' })
    return sections.flatMap(({ properties }: { properties: { path: string }[] }) => properties)
  }
  const about = async (path: string) => (await listed()).find((each: { path: string }) => each.path === path)
  expect(await about('transform.rotation')).not.toHaveProperty('formulaError')
  expect(await about(`${map}.mapLayer`)).toMatchObject({ value: 'Title' })
  await call('remove_layers', { layerIds: ['Title'] })
  expect((await about('transform.rotation')).formulaError).toContain('"Title" was not found')
  const pseudo = { id: 'rig', effectId: 'pseudo-effect', enabled: true, params: {} }
  // Replaces the composition, as the pseudo effect needs its own parameters. Its section comes
  // last in the answer, and an unset layer parameter reads as an empty string.
  openTestComp([testLayer('shape', 'Star', { effects: [pseudo] })])
  actions.setPseudoParams('Star', 'rig', [createPseudoControl('layer', [])], 'Rig')
  expect((await listed()).at(-1)).toMatchObject({ path: 'effects.rig.p1', value: '' })
  const { sections } = await call('get_layer', { layerId: 'Star' })
  expect(sections.at(-1)).toMatchObject({ section: 'Rig', controls: [{ id: 'p1', type: 'layer' }] })
})

it('calls a project as its file', async () => {
  // The file name without its extension takes precedence over the name in the project, until the
  // saved file is forgotten.
  SavedFileStore.markSaved('Bakery.qvel', 0)
  expect(await call('get_project')).toMatchObject({ name: 'Bakery' })
  SavedFileStore.resetSavedFile(0)
  expect(await call('get_project')).toMatchObject({ name: project().name })
})

it('tells what a command has made, and which formulas could not stay', async () => {
  // Star is moved into a new composition while Title stays behind, so this formula could no longer
  // find the layer it names.
  await call('set_formula', star('transform.rotation', { expression: 'thisComp.layer("Title").opacity / 2' }))
  await call('select_layers', { layerIds: ['Star'] })
  const { addedCompositions, addedLayers, replacedFormulas } = await call('run_command', {
    commandId: 'layer.precompose',
  })
  expect(addedCompositions).toHaveLength(1)
  // The layer that stands for the new composition is in the one that was open, whose id is `comp`.
  expect(addedLayers).toMatchObject([{ type: 'precomp', compId: 'comp' }])
  expect(replacedFormulas).toEqual([{ layerId: 'Star', path: 'transform.rotation' }])
})

it('runs commands on the selection, and says where a layer went or that nothing happened', async () => {
  // Back is locked, so the selection leaves it out without failing.
  expect(await call('select_layers', { layerIds: ['Title', 'Back'] })).toEqual({ selectedLayerIds: ['Title'] })
  expect((await call('run_command', { commandId: 'layer.split' })).changed).toBe(false)
  // Naming a layer twice makes one copy. It takes index 1, directly above its original.
  const { layers } = await call('duplicate_layers', { layerIds: ['Title', 'Title'] })
  expect(layers).toMatchObject([{ name: 'Title 2', index: 1 }])
  await call('run_command', { commandId: 'layer.precompose' })
  // The copy now lives in a composition that is not open, and the error has to tell the client how
  // to reach it.
  await expect(call('get_layer', { layerId: layers[0].id })).rejects.toThrow('Call open_composition first.')
  // Writes the state directly, because the selection tool would leave the locked layer out. The
  // delete command must then spare Back by itself.
  editorStore.setState({ selectedLayerIds: ['Title', 'Back'] })
  await call('run_command', { commandId: 'edit.delete' })
  expect(layerNames()).toEqual(['Star', expect.any(String), 'Back'])
  // A fixed count, so that a change to the commands offered to clients does not go unnoticed.
  expect((await call('list_commands')).commands).toHaveLength(25)
})

it('adds each kind of layer to the composition that is open, and adopts no selected layer', async () => {
  const { id: compId } = await call('create_composition')
  // Names no composition, so this also shows that a newly created one is opened. The spaces around
  // the name are trimmed.
  expect(await call('update_composition', { fps: 50, name: ' Second ' })).toMatchObject({ fps: 50, name: 'Second' })
  const types = ['text', 'null', 'adjustment', 'camera', 'camera']
  for (const type of types) await call('add_layer', { type, name: type, ...(type === 'text' && { text: 'Hi' }) })
  await call('open_composition', { compId: 'comp' })
  // Reads the new composition while the other one is open. New layers go on top, so the list runs
  // backwards, and the array match demands four entries: the second camera adds no layer.
  const { layers } = await call('get_composition', { compId })
  const kinds = ['camera', 'adjustment', 'null', 'text']
  expect(layers).toMatchObject(kinds.map((kind) => ({ kind, name: kind, parentId: null })))
  await call('open_composition', { compId })
  const layerId = layers[3].id
  const { instanceId } = await call('add_effect', { layerId, effectId: 'fill' })
  const listed = async () => (await answer('get_layer', { layerId })).text
  // `[^]*` also spans line breaks, so this checks that the text comes before the effect in the
  // answer.
  expect(await listed()).toMatch(new RegExp(`"value": "Hi"[^]*effects.${instanceId}`))
  expect(await call('remove_effect', { layerId, instanceId })).toEqual({ removed: true })
  expect(await listed()).not.toContain(instanceId)
  expect(await call('remove_layers', { layerIds: [layerId] })).toEqual({ removed: [layerId] })
})

it('waits for a preview, drag or tool window of the user to end, and refuses when it does not', async () => {
  // The dispatcher waits by looking again every 50 ms and by comparing Date.now with a limit. Fake
  // timers move both, so the test need not wait for real.
  vi.useFakeTimers()
  actions.previewLayerStyle(['Star'], () => actions.setLayerBlendMode('Star', 'screen'))
  // Not awaited yet: the edit cannot finish before the preview has ended, and awaiting it here
  // would hang.
  const waiting = addEffect('color-ramp')
  await vi.advanceTimersByTimeAsync(1000)
  actions.endLayerStylePreview()
  await vi.advanceTimersByTimeAsync(1000)
  await waiting
  expect(layerNamed('Star').effects).toHaveLength(1)

  const startDrag = () => (beginUndoBatch(), endUndoBatch)
  // Each entry starts something that blocks edits and returns the function that ends it: an open
  // undo step as in a drag, then a window that owns playback.
  for (const begin of [startDrag, () => enterModalWindow({ ownsPlayback: true })]) {
    const end = begin()
    const refused = answer('remove_layers', { layerIds: ['Star'] })
    // Twenty seconds are well past the ten that the dispatcher waits, so the refusal exists before
    // the block is lifted.
    await vi.advanceTimersByTimeAsync(20_000)
    end()
    expect(await refused).toEqual({ isError: true, text: expect.stringContaining('Nothing was changed') })
  }
  expect(layerNames()).toContain('Star')
})

it('edits behind a dialog, but starts no playback that the user could not stop', async () => {
  // Opened without `ownsPlayback`, so it does not hold back edits as the window in the test above
  // does.
  const close = enterModalWindow()
  expect(await call('set_time', { time: 1 })).toMatchObject({ currentTime: 1 })
  // The time may change behind the dialog while playback may not start. The same call succeeds
  // once the dialog is closed.
  await expect(call('set_time', { playing: true })).rejects.toThrow('a dialog is open')
  close()
  expect(await call('set_time', { playing: true })).toMatchObject({ isPlaying: true })
})
