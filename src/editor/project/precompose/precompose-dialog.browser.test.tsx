import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { setAudioAnalysis } from '../../../document/evaluation/evaluation-context.ts'
import { installAudioAnalysis } from '../../../sound/audio-analysis.ts'
import { mount, mouse, unmount } from '../../kit/testing/browser-input.ts'
import { editorStore } from '../../state/editor-store.ts'
import { followOpenProject } from '../../state/page-evaluation.ts'
import { activeComp, layerNames, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { getPropertyAtPath } from '../../state/properties/property-access.ts'
import { PrecomposeDialogHost } from './precompose-dialog.tsx'

const store = () => editorStore.getState()
const named = (name: string) => document.querySelector<HTMLElement>(`[aria-label="${name}"]`)
const choices = () => [...document.querySelectorAll<HTMLButtonElement>('[role="radio"]')]
const compNames = () => store().project.compositions.map(({ name }) => name)

beforeEach(() => {
  openTestComp([testLayer('shape', 'a', { inPoint: 2, outPoint: 5 }), testLayer('solid', 'b')], { name: 'Precomp 1' })
  mount(<PrecomposeDialogHost />)
})
afterEach(unmount)

async function open(...layerIds: string[]) {
  store().selectLayers(layerIds)
  store().openPrecomposeDialog(layerIds)
  await vi.waitFor(() => expect(document.activeElement).toBe(named('Precomposition name')))
}

it('keeps one layer in its place, or moves it into a composition as long as the layer', async () => {
  await open('a')
  expect(named('Precomposition duration')).toBeNull()
  await userEvent.keyboard('{Enter}')
  expect(compNames()).toEqual(['Precomp 1', 'Precomp 2'])
  expect(layerNames()).toEqual(['a', 'b'])
  expect(activeComp().layers[0]).toMatchObject({ id: 'a', inPoint: 2, outPoint: 5 })
  store().undo()

  await open('a')
  await userEvent.keyboard('Titles')
  await mouse.click(choices()[1]!)
  expect(named('Precomposition duration')!.textContent).toBe('Trim to Contents')
  named('Precomposition name')!.focus()
  await userEvent.keyboard('{Enter}')
  expect(store().project.compositions[1]).toMatchObject({ name: 'Titles', duration: 3 })
  expect(named('Pre-compose')).toBeNull()
})

it('offers the full length first for layers that run on the time of their composition', async () => {
  store().addModifier('a', 'transform.rotation', 'formula')
  const formula = activeComp().layers[0]!.transform.rotation.modifiers![0]!
  store().updateModifier('a', 'transform.rotation', formula.id, { expression: 'posterizeTime(4); time * 20' })
  await open('a')
  await mouse.click(choices()[1]!)
  expect(named('Precomposition duration')!.textContent).toBe('Match Parent Composition')
})

it('names the layers that can no longer follow each other', async () => {
  store().addOrUpdateKeyframe('b', 'transform.rotation', 0, 1)
  store().addOrUpdateKeyframe('b', 'transform.rotation', 90, 2)
  store().setLayerParent('a', 'b')
  const note = '‘a’ will no longer follow ‘b’.'
  await open('a')
  expect(document.body.textContent).not.toContain(note)
  await mouse.click(choices()[1]!)
  expect(document.body.textContent).toContain(note)
})

it('names the layers in space that are parted from the camera, and says when they are from each other', async () => {
  openTestComp(['flat', 'house', 'pump'].map((id) => testLayer('shape', id, { threeD: id !== 'flat' })))
  store().addLayer('camera')
  const { id: camera } = activeComp().layers[0]!
  const note = (who: string) => `${who} will get a copy of ‘Camera’ and not follow its later changes.`
  await open('flat', 'pump')
  expect(document.body.textContent).toContain(note('‘pump’'))
  expect(document.body.textContent).toContain('will be flat')
  await userEvent.keyboard('{Escape}')
  await open(camera, 'pump')
  expect(document.body.textContent).toContain(note('‘house’'))
  await userEvent.keyboard('{Escape}')
  await open(camera, 'house', 'pump')
  expect(document.body.textContent).not.toMatch(/will get a copy|will be flat/)
})

it('names the layers that no longer act on those below them, which stay', async () => {
  openTestComp([
    testLayer('shape', 'glass', { adjustment: true }),
    testLayer('shape', 'tint'),
    testLayer('solid', 'sky'),
  ])
  store().setLayerBlendMode('tint', 'multiply')
  const note = 'will not act on the layers below'
  await open('glass', 'tint')
  expect(document.body.textContent).toContain(`‘glass’ and ‘tint’ ${note}`)
  await userEvent.keyboard('{Escape}')
  await open('glass', 'tint', 'sky')
  expect(document.body.textContent).not.toContain(note)
})

it('names the layers that stay behind when the composition with their film is moved', async () => {
  openTestComp([testLayer('shape', 'ring'), testLayer('shape', 'title'), testLayer('video', 'film', { outPoint: 6 })])
  store().setLayerParentStabilized('ring', 'film')
  store().splitLayers(['film'], 3)
  const [later] = store().selectedLayerIds
  const note = '‘ring’ will follow ‘film’ only until the new composition is moved'
  await open(later!)
  expect(document.body.textContent).toContain(`${note} in time.`)
  await userEvent.keyboard('{Escape}')
  await open('title', later!)
  expect(document.body.textContent).toContain(`${note}.`)
  await userEvent.keyboard('{Escape}')
  await open('ring', later!)
  expect(document.body.textContent).not.toContain(note)
})

it('names the music that stays lowered where it is when the composition with the voice is moved', async () => {
  openTestComp([testLayer('text', 'subtitles'), testLayer('audio', 'music'), testLayer('audio', 'voice')])
  store().addModifier('music', 'props.audio.volume', 'audio')
  const { id } = getPropertyAtPath(activeComp().layers[1]!, 'props.audio.volume')!.modifiers![0]!
  store().updateModifier('music', 'props.audio.volume', id, { layerId: 'voice' })
  await open('subtitles', 'voice')
  expect(document.body.textContent).toContain('‘music’ will follow ‘voice’ only until the new composition is moved.')
})

it('names the layers whose formulas become keyframes, as they read a control on the other side', async () => {
  const formula = (path: string) => {
    store().addModifier('a', path, 'formula')
    const { id } = getPropertyAtPath(activeComp().layers[0]!, path)!.modifiers![0]!
    store().updateModifier('a', path, id, { expression: 'thisComp.layer("b").transform.opacity' })
  }
  const note = '‘a’ will get keyframes and not follow later changes of ‘b’.'
  formula('transform.rotation')
  await open('a')
  expect(document.body.textContent).not.toContain(note)
  await mouse.click(choices()[1]!)
  expect(document.body.textContent).toContain(note)
  await userEvent.keyboard('{Escape}')
  formula('props.shape.strokeWidth')
  await open('a')
  expect(document.body.textContent).toContain(note)
})

it('waits until it is known how loud the sounds are that layers follow', async () => {
  setAudioAnalysis({ averagedBandLevel: () => 0, isBandReady: () => false })
  store().addAsset({ id: 'song', name: 'song', type: 'audio', duration: 5 })
  const song = store().addLayer('audio', { assetId: 'song' })
  store().addModifier('b', 'transform.rotation', 'audio')
  const modifier = activeComp().layers.at(-1)!.transform.rotation.modifiers![0]!
  store().updateModifier('b', 'transform.rotation', modifier.id, { layerId: song })
  const unfollow = followOpenProject()
  await open('b')
  expect(document.body.textContent).toContain('Analyzing audio…')
  await userEvent.keyboard('{Enter}')
  expect(compNames()).toEqual(['Precomp 1'])
  unfollow()
  installAudioAnalysis()
})

it('only moves several layers, and closes without a change when the selection changes', async () => {
  await open('a', 'b')
  expect(choices().map((choice) => [choice.disabled, choice.ariaChecked])).toEqual([
    [true, 'false'],
    [false, 'true'],
  ])
  store().selectLayers(['a'])
  await vi.waitFor(() => expect(named('Pre-compose')).toBeNull())
  expect(compNames()).toEqual(['Precomp 1'])
})
