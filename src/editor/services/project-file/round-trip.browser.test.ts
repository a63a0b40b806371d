import { afterAll, beforeAll, expect, it } from 'vitest'
import { createMemoryKeyValueStore, replaceKeyValueStore } from '../../../base/key-value-store.ts'
import { layerContentSize } from '../../../document/layers/content-box.ts'
import type { Project } from '../../../document/records/document-types.ts'
import type { CameraTrack } from '../../../document/records/tracking-types.ts'
import { MODIFIER_KINDS } from '../../../document/records/value-kinds.ts'
import { installEffectCatalogue } from '../../../render/effects/catalogue/builtin-effects.ts'
import { editorStore } from '../../state/editor-store.ts'
import { activeComp, actions, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { SessionStore } from './autosave.ts'
import { encodeProjectFile, readProjectFile } from './project-payload.ts'

const SOLVE: CameraTrack = {
  startFrame: 0,
  fps: 25,
  size: [640, 360],
  method: 'auto',
  methodUsed: 'typical',
  averageError: 0.3,
  frames: [0, 1].map((frame) => ({ rot: [0, frame / 50, 0], center: [frame / 10, 0, 0], focal: 800, solved: true })),
  points: [{ id: 0, pos: [1, 0, 2], error: 0.2, first: 0, last: 1 }],
}

function track() {
  actions.addAsset({ id: 'clip', name: 'clip', type: 'video', fps: 25, duration: 10, width: 640, height: 360 })
  const trackerId = actions.addTracker('tracked')
  actions.writeTrackerSamples('tracked', trackerId, { 3: { x: 5, y: 6, ok: true }, 4: { x: 0, y: 0, ok: false } })
  actions.setStabilization('tracked', { enabled: true, positionTrackerId: trackerId })
  actions.setLayerParentTracker('title', 'tracked', trackerId)
  actions.setCameraTrack('solved', SOLVE)
  actions.addLayer('camera')
}

function rig() {
  actions.addEffect('title', 'pseudo-effect', {})
  // Named like the members of a property.
  const controls = (['number', 'color', 'point', 'layer'] as const).map((type, index) => {
    return { id: ['value', 'keyframes'][index] ?? type, name: type, type }
  })
  actions.setPseudoParams('title', layerNamed('title').effects[0]!.id, controls)
  actions.addOrUpdateKeyframe('title', 'props.text.content', 1, 'Two')
  actions.addModifier('title', 'props.text.content', 'textvar')
  for (const kind of MODIFIER_KINDS) actions.addModifier(actions.addLayer('solid'), 'transform.position', kind)
  actions.precompose(['outline'], { mode: 'leave' })
}

function grade() {
  // Long enough for the file to be made in slices.
  actions.addLutFile({ id: 'lut', name: 'Warm.cube', data: btoa('0 0 0\n'.repeat(50_000)) })
  const config = {
    kind: 'custom' as const,
    name: 'Studio',
    configPath: 'a.ocio',
    files: [{ path: 'a.ocio', data: 'eA==' }],
  }
  actions.setColorManagement({ enabled: true, config, workingSpace: 'linear', display: 'sRGB', view: '' })
}

function bake() {
  actions.setRigidBody(['body'], { enabled: true, type: 'active' })
  const poses = [0, 1, 2].map((frame) => ({ frame, position: { x: 5, y: frame ** 2 }, rotation: frame }))
  expect(actions.bakeRigidBodySimulation('comp', [{ layerId: 'body', poses }])).toBeTruthy()
}

let project: Project
let restoreStore: () => void
beforeAll(() => {
  installEffectCatalogue()
  restoreStore = replaceKeyValueStore(createMemoryKeyValueStore())
  const films = ['tracked', 'solved'].map((id) => testLayer('video', id, {}, { assetId: 'clip' }))
  openTestComp([testLayer('text', 'title'), testLayer('shape', 'outline'), testLayer('shape', 'body'), ...films])
  for (const step of [track, rig, grade, bake]) step()
  project = editorStore.getState().project
})
afterAll(() => restoreStore())

it('opens a project with tracks, rigs, colour files and a bake just as it was saved', async () => {
  const members = ['stabilize', 'parentTrackerId', 'averageError', 'pseudoParams', 'expression', 'holdsSource']
  for (const member of members) expect(JSON.stringify(project)).toContain(`"${member}"`)
  expect((await readProjectFile(await encodeProjectFile(project))).project).toEqual(project)
})

it('does not collapse a precomp on opening that was made of a picture with hard pixel edges', async () => {
  openTestComp([testLayer('image', 'sprite', { rasterize: false })])
  actions.precompose(['sprite'], { mode: 'leave' })
  const opened = await readProjectFile(await encodeProjectFile(editorStore.getState().project))
  const layers = opened.project.compositions.flatMap((comp) => comp.layers)
  expect(layers.find(({ type }) => type === 'precomp')).toMatchObject({ continuousRaster: false })
  expect(layers.find(({ type }) => type === 'image')).toMatchObject({ rasterize: false })
})

it('shows a film in its size and place that an earlier version had fitted to each new file', async () => {
  const film = testLayer('video', 'film', {}, { assetId: 'clip' })
  Object.assign(film, { earlierPictures: [{ width: 800, height: 800, pinScale: 1.25 }] })
  openTestComp([film, testLayer('text', 'label', { parentId: 'film' })])
  actions.addAsset({ id: 'clip', name: 'clip', type: 'video', fps: 25, duration: 10, width: 640, height: 360 })
  actions.setPropertyValue('film', 'transform.scale', { x: 50, y: 50 }, 0)
  actions.setPropertyValue('film', 'transform.anchor', { x: 24, y: 60 }, 0)
  actions.setPropertyValue('label', 'transform.scale', { x: 200, y: 200 }, 0)
  actions.addTracker('film', { x: 160, y: 180 })
  const { project: stored } = editorStore.getState()
  const { project: opened } = await readProjectFile(await encodeProjectFile(stored))
  expect(opened).toEqual(stored)
  const sizeIn = (shown: Project) => layerContentSize(layerNamed('film'), activeComp(), shown, 0)
  expect(sizeIn(opened)).toEqual({ x: 640, y: 360 })
  const layers = activeComp().layers.map(({ transform }) => transform)
  actions.replaceAsset('clip', { width: 320, height: 180 })
  expect(sizeIn(editorStore.getState().project)).toEqual({ x: 640, y: 360 })
  expect(activeComp().layers.map(({ transform }) => transform)).toEqual(layers)
})

it('restores such a project from the last session', async () => {
  await new SessionStore().save(project)
  expect(await new SessionStore().load()).toEqual(project)
})
