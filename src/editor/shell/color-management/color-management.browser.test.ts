import { expect, it } from 'vitest'
import { DEFAULT_OCIO_CONFIG, loadColorConfig } from '../../../render/compositor/color/color-configs.ts'
import { adaptColorSettings, pipelineFailure } from './color-choices.ts'
import { readOcioConfigFolder } from './read-ocio-config-folder.ts'

const picked = (path: string, text = 'x', size = text.length) => ({
  name: path.split('/').at(-1)!,
  size,
  webkitRelativePath: path.includes('/') ? path : '',
  arrayBuffer: () => new Blob([text]).arrayBuffer(),
})

it('takes the topmost configuration of a folder with the color files beside it', async () => {
  const paths = ['sub/deep.ocio', 'other.ocio', 'config.ocio', 'luts/a.CUBE', '.hidden.cube', 'readme.md'].map(
    (path) => `all/pkg/${path}`,
  )
  const config = await readOcioConfigFolder([...paths, 'all/outside.cube'].map((path) => picked(path)))
  const files = ['sub/deep.ocio', 'other.ocio', 'config.ocio', 'luts/a.CUBE'].map((path) => ({ path, data: btoa('x') }))
  expect(config).toEqual({ kind: 'custom', name: 'pkg', configPath: 'config.ocio', files })
  await expect(readOcioConfigFolder([picked('a.cube')])).rejects.toThrow('No .ocio config file')
  await expect(readOcioConfigFolder([picked('a.ocio', 'x', 2 ** 26 + 1)])).rejects.toThrow('larger than 64 MB')
})

it('keeps the choices that another configuration knows, and replaces those that would fail the frame', async () => {
  const config = { kind: 'builtin', name: DEFAULT_OCIO_CONFIG } as const
  const loaded = await loadColorConfig(config)
  const defaults = adaptColorSettings(loaded, config, undefined)
  const unknown = { enabled: false, config, workingSpace: '?', display: '?', view: '?', look: '?', authoringSpace: '?' }
  expect(adaptColorSettings(loaded, config, unknown)).toEqual(defaults)
  const known = { ...defaults, display: loaded.info.displays.at(-1)!, view: 'Raw' }
  expect(adaptColorSettings(loaded, config, { ...known, workingSpace: 'LIN_AP0' })).toEqual({
    ...known,
    workingSpace: 'ACES2065-1',
  })
})

it('tells of a view that needs a missing file, before frames fail', async () => {
  const text = `ocio_profile_version: 2
search_path: luts
roles: {default: raw}
displays:
  Monitor:
    - !<View> {name: Film, colorspace: film}
    - !<View> {name: Plain, colorspace: raw}
colorspaces:
  - !<ColorSpace> {name: raw}
  - !<ColorSpace> {name: film, from_scene_reference: !<FileTransform> {src: film.cube}}
`
  const config = await readOcioConfigFolder([picked('all/config.ocio', text)])
  const loaded = await loadColorConfig(config)
  const settings = adaptColorSettings(loaded, config, undefined)
  expect(pipelineFailure(loaded, settings)).toBe("The specified file reference 'film.cube' could not be located.")
  expect(pipelineFailure(loaded, { ...settings, view: 'Plain' })).toBeNull()
})
