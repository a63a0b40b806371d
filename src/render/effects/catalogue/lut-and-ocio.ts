import { checkbox, choice, number, text, type EffectRecord } from './param-records.ts'

/** The library's interpolations; an effect stores the place in this list. */
export const LUT_INTERPOLATIONS = ['best', 'nearest', 'linear', 'tetrahedral', 'cubic'] as const
const LUT_INTERPOLATION_LABELS: readonly string[] = ['Best', 'Nearest', 'Linear', 'Tetrahedral', 'Cubic']

/** In any letter case. */
export const LUT_FILE_EXTENSIONS: readonly string[] = [
  '.cube',
  '.3dl',
  '.spi1d',
  '.spi3d',
  '.spimtx',
  '.csp',
  '.clf',
  '.ctf',
  '.cc',
  '.ccc',
  '.cdl',
  '.lut',
  '.mga',
  '.m3d',
  '.cub',
  '.vf',
  '.hdl',
  '.itx',
  '.look',
]

const DIRECTION = choice('direction', 'Direction', 0, ['Forward', 'Inverse'], { static: true })
const INTERPOLATION = choice('interpolation', 'Interpolation', 0, LUT_INTERPOLATION_LABELS, { static: true })
const MIX = number('mix', 'Mix', 100, [0, 100, 1], { unit: '%' })

export const LUT_OCIO_EFFECTS: readonly EffectRecord[] = [
  {
    id: 'lut',
    name: 'LUT',
    category: 'Color',
    aliases: ['Apply Color LUT', 'Lookup Table', 'Color LUT'],
    params: [text('file', 'File', { static: true, ocio: 'lutFile' }), DIRECTION, INTERPOLATION, MIX],
  },
  {
    id: 'ocio-colorspace',
    name: 'OCIO Color Space Transform',
    category: 'Color',
    aliases: ['OCIO Color Space Transform', 'OCIOColorSpace', 'Color Space Transform'],
    params: [
      text('inputSpace', 'Input Space', { static: true, ocio: 'colorSpace' }),
      text('outputSpace', 'Output Space', { static: true, ocio: 'colorSpace' }),
      MIX,
    ],
  },
  {
    id: 'ocio-display',
    name: 'OCIO Display Transform',
    category: 'Color',
    aliases: ['OCIO Display Transform', 'OCIODisplay', 'Display View Transform'],
    params: [
      text('inputSpace', 'Input Space', { static: true, ocio: 'colorSpace' }),
      text('display', 'Display', { static: true, ocio: 'display' }),
      text('view', 'View', { static: true, ocio: 'view' }),
      checkbox('invert', 'Invert', 0, { static: true }),
      MIX,
    ],
  },
  {
    id: 'ocio-look',
    name: 'OCIO Look Transform',
    category: 'Color',
    aliases: ['OCIO Look Transform', 'OCIOLookTransform'],
    params: [
      text('look', 'Look', { static: true, ocio: 'look' }),
      text('inputSpace', 'Input Space', { static: true, ocio: 'colorSpace' }),
      text('outputSpace', 'Output Space', { static: true, ocio: 'colorSpace' }),
      DIRECTION,
      MIX,
    ],
  },
  {
    id: 'ocio-file',
    name: 'OCIO File Transform',
    category: 'Color',
    aliases: ['OCIO File Transform', 'OCIOFileTransform'],
    params: [
      text('file', 'File', { static: true, ocio: 'lutFile' }),
      DIRECTION,
      INTERPOLATION,
      text('workingSpace', 'Working Space', { static: true, ocio: 'colorSpace' }),
      MIX,
    ],
  },
]

/** The effects that the colour-management stage draws instead of passes. */
export const OCIO_EFFECT_IDS: ReadonlySet<string> = new Set(LUT_OCIO_EFFECTS.map(({ id }) => id))
