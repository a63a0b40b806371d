import { afterEach, expect, it, vi } from 'vitest'
import { defaultEffectParams } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { createLayer, createProject, staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Project } from '../../../document/records/document-types.ts'
import { importNotices } from '../../../media/import/import-notices.ts'
import { installEffectCatalogue } from '../../../render/effects/catalogue/builtin-effects.ts'
import { completeProject } from './complete-project.ts'
import { encryptProjectText } from './container.ts'
import { jsonPieces } from './json-pieces.ts'
import { readProjectFile } from './project-payload.ts'

installEffectCatalogue()
afterEach(() => vi.restoreAllMocks())

const key = (time: number, value: unknown) => ({ id: `key${time}`, time, value, easing: 'linear' })

it('leaves every kind of layer and effect as it was saved', () => {
  const project = createProject()
  const comp = project.compositions[0]!
  const types = [
    'shape',
    'connector',
    'convexHull',
    'solid',
    'text',
    'image',
    'video',
    'precomp',
    'audio',
    'camera',
  ] as const
  comp.layers = types.map((type) => createLayer(type, comp))
  Object.assign(comp.layers[0]!, { blendMode: staticProperty('add'), bornAdjustment: undefined, name: '“Ünï” 🎬' })
  comp.layers[0]!.effects = [...EffectRegistry.values()].map((definition) => {
    const params = defaultEffectParams(definition)
    for (const param of Object.values(params)) param.keyframes = [key(1, param.value)] as never
    return { id: definition.id, effectId: definition.id, enabled: true, params }
  })
  const text = [...jsonPieces(project, 4)].join('')
  expect(text).toBe(JSON.stringify(project))
  const read = JSON.parse(text) as Project
  completeProject(read)
  expect(read).toEqual(project)
})

const COMP = 'compositions.0'
const LAYER = `${COMP}.layers.0`

/** Opens a file in which the field at this path has that value, and answers what it has then. */
async function openWith(path: string, value: unknown): Promise<unknown> {
  const project = createProject()
  project.compositions[0]!.layers = [createLayer('shape', project.compositions[0]!)]
  project.colorManagement = { enabled: true, workingSpace: 'w', display: 'd', view: 'v' } as never
  const names = path.split('.')
  const last = names.pop()!
  const ownerIn = (root: object) => names.reduce((owner, name) => Reflect.get(owner, name) as object, root)
  Reflect.set(ownerIn(project), last, value)
  const opened = await readProjectFile(await encryptProjectText(JSON.stringify(project)))
  return Reflect.get(ownerIn(opened.project), last)
}

it.each([
  [`${COMP}.motionBlur`, undefined, expect.objectContaining({ samples: 16 })],
  [`${COMP}.bgColor`, undefined, expect.objectContaining({ a: 1 })],
  [`${COMP}.markers`, [null], []],
  [`${LAYER}.transform`, undefined, expect.objectContaining({ opacity: staticProperty(100) })],
  [`${LAYER}.transform.rotation`, { value: 5 }, staticProperty(5)],
  [`${LAYER}.transform.scale.value`, { x: NaN, y: 5 }, { x: 100, y: 100 }],
  [`${LAYER}.transform.rotation.keyframes`, [key(2, 0), null, key(3, NaN), key(1, 9)], [key(1, 9), key(2, 0)]],
  [
    `${LAYER}.effects`,
    [{ id: 'fx', effectId: 'gaussian-blur', params: { radius: { value: 3 }, quality: null } }],
    [{ id: 'fx', effectId: 'gaussian-blur', enabled: true, params: { radius: staticProperty(3) } }],
  ],
  [
    `${LAYER}.transform.rotation.modifiers`,
    [{ id: 'm', type: 'framedrop', frameRate: staticProperty(NaN) }],
    [{ id: 'm', type: 'framedrop', frameRate: staticProperty(12) }],
  ],
  [
    `${LAYER}.transform.position.modifiers`,
    [
      { id: 'drift', type: 'time', axis: 'unlinked', multiplier: staticProperty(30) },
      { id: 'link', type: 'parent', source: { layerId: 'other' } },
    ],
    [
      expect.objectContaining({ multiplierY: staticProperty(30) }),
      expect.objectContaining({ source: null, multiplierY: staticProperty(1) }),
    ],
  ],
  [
    LAYER,
    { type: 'shape', isNull: true, props: { type: 'shape', shape: {} } },
    expect.objectContaining({
      props: { type: 'shape', shape: expect.objectContaining({ fill: staticProperty({ r: 1, g: 0, b: 0, a: 0 }) }) },
    }),
  ],
  [
    LAYER,
    {
      type: 'video',
      props: { type: 'video', video: { tracking: { trackers: [{ id: 'corner' }] } } },
      effects: [{ effectId: 'corner-pin', cornerPinTracking: {} }],
    },
    expect.objectContaining({
      props: {
        type: 'video',
        video: expect.objectContaining({ tracking: { trackers: [{ id: 'corner', samples: {} }] } }),
      },
      effects: [expect.objectContaining({ cornerPinTracking: { layerId: null, corners: {} } })],
    }),
  ],
  ['colorManagement.config', undefined, expect.objectContaining({ kind: 'builtin' })],
  [`${COMP}.width`, 1e9, 30_000],
  [`${COMP}.duration`, 1e15, 86_400],
  [`${COMP}.fps`, 0, 30],
  ['appVersion', 5, undefined],
])('completes %s: %j', async (path, value, completed) => {
  expect(await openWith(path, value)).toEqual(completed)
})

it('leaves out layers of a newer version, with all that names them, and tells so', async () => {
  const project = createProject()
  const comp = project.compositions[0]!
  const newer = { id: 'newer', type: 'hologram', props: { type: 'hologram' } }
  const title = { ...createLayer('text', comp), parentId: 'newer', matteLayerId: 'newer' }
  comp.layers = [newer as never, title]
  const opened = await readProjectFile(await encryptProjectText(JSON.stringify(project)))
  const { compositions } = opened.project
  expect(compositions[0]!.layers).toMatchObject([{ id: title.id, parentId: null, matteLayerId: null }])
  expect(importNotices.get().notice?.text).toMatch(/^1 layer/)
})

it('gives a project without compositions one to begin with', async () => {
  const stored = { ...createProject(), compositions: [], activeCompId: 'gone' }
  const { project } = await readProjectFile(await encryptProjectText(JSON.stringify(stored)))
  expect(project.compositions.map(({ id }) => id)).toEqual([project.activeCompId])
})

it.each([
  ['folders', 'x'],
  ['name', {}],
  ['assets', [{ id: 'a', type: 'image', name: {} }]],
  ['colorManagement', { enabled: true, workingSpace: 'w', display: 'd', view: 5 }],
  [`${COMP}.id`, '__proto__'],
  [`${COMP}.fps`, -30],
  [`${COMP}.fps`, 'x'],
  [`${COMP}.width`, 0],
  [`${LAYER}.name`, {}],
  [`${LAYER}.type`, 5],
  [`${LAYER}.props.type`, 'text'],
  [`${LAYER}.transform.position.keyframes`, [key(1, 'x')]],
  [`${LAYER}.transform.rotation.modifiers`, [{ id: 'm', type: 'framedrop', frameRate: 'x' }]],
])('refuses %s: %j', async (path, value) => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await expect(openWith(path, value)).rejects.toThrow('The project file appears to be damaged')
})
