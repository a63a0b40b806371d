import { isLayer3D } from '../../../document/geometry/three-d-switch.ts'
import type { Asset, Composition } from '../../../document/records/document-types.ts'
import type { Layer, ShapeProps } from '../../../document/records/layer-types.ts'
import {
  isBornAdjustment,
  isConnectorOrHull,
  isShapeLike,
  shapePropsOf,
} from '../../../document/records/value-predicates.ts'
import { shapeKindLabel } from '../../state/names.ts'
import type { PinnedGroupName } from '../../state/properties/pinned-groups.ts'
import type { PropertyRowProps } from '../../properties/rows/row-types.ts'
import type { SwitchedSectionName } from '../layer-kinds/section-switches.tsx'
import type { SpecialRowsName } from './special-rows.tsx'

// What the properties panel shows of a layer above its effects, as plain data. The panel is only redrawn when this
// changes; values are read by the rows.

type RowSettings = Omit<PropertyRowProps, 'layerId' | 'renderControl' | 'onCommit'>
export type RowPlan = RowSettings

export interface GroupPlan {
  /** The end of the key under which the project remembers whether it is open. */
  id: string
  title: string
  isClosedAtFirst?: boolean
  rows: readonly RowPlan[]
}

export interface SectionPlan {
  /** As that of a group. */
  id: string
  title: string
  /** Its header can be selected like an effect's. */
  pinned?: PinnedGroupName
  /** Rows of the layer's kind that are no property rows, above the others. */
  special?: readonly SpecialRowsName[]
  rows: readonly RowPlan[]
  /** The same below them. */
  specialBelow?: readonly SpecialRowsName[]
  groups?: readonly GroupPlan[]
  /** Its header switches it on and off, and locks it. */
  switches?: SwitchedSectionName
}

const at = (root: string, name: string, label: string, more: Partial<RowSettings> = {}): RowPlan => ({
  path: root + name,
  label,
  ...more,
})
const transform = (name: string, label: string, more?: Partial<RowSettings>) =>
  at('transform.', name, label, { perPixel: 0.5, ...more })
const shapeRow = (name: string, label: string, more?: Partial<RowSettings>) => at('props.shape.', name, label, more)
const cameraRow = (name: string, label: string, more?: Partial<RowSettings>) => at('props.camera.', name, label, more)

const PERCENT = { min: 0, max: 100, perPixel: 0.25 }

const PLACE_ROWS = [
  transform('anchor', 'Anchor', { perPixel: 1 }),
  transform('position', 'Position', { perPixel: 1 }),
  transform('scale', 'Scale', { ratioLock: true }),
]
const ROWS_2D = [...PLACE_ROWS, transform('rotation', 'Rotation')]
const ROWS_3D = [
  ...PLACE_ROWS,
  transform('orientation', 'Orientation'),
  transform('xRotation', 'X Rotation'),
  transform('yRotation', 'Y Rotation'),
  transform('rotation', 'Z Rotation'),
]
const BLENDING_ROWS = [
  transform('opacity', 'Opacity', { min: 0, max: 100 }),
  { path: 'blendMode', label: 'Blend Mode' } satisfies RowPlan,
]

function transformSection(layer: Layer): SectionPlan {
  const isSpatial = layer.type === 'camera' || isLayer3D(layer)
  const placing = isSpatial ? ROWS_3D : isConnectorOrHull(layer) ? [] : ROWS_2D
  const rows = layer.type === 'camera' ? placing : [...placing, ...BLENDING_ROWS]
  return { id: 'transform', title: 'Transform', pinned: 'transform', rows }
}

function cameraSections(layer: Layer): SectionPlan[] {
  if (layer.props.type !== 'camera') return []
  const { projection, lensShift } = layer.props.camera
  const isFlat = projection === 'orthographic'
  const lens = isFlat ? cameraRow('orthoScale', 'Orthographic Scale') : cameraRow('zoom', 'Zoom')
  const rows = lensShift ? [lens, cameraRow('lensShift', 'Lens Shift')] : [lens]
  const aperture: GroupPlan = {
    id: 'depthOfField.aperture',
    title: 'Aperture',
    rows: [
      cameraRow('fStop', 'F-Stop', { perPixel: 0.05 }),
      cameraRow('blades', 'Blades', {
        perPixel: 0.1,
        integer: true,
        title: '0 = circular bokeh, 3 or more = a polygon with that many sides',
      }),
      cameraRow('apertureRotation', 'Rotation', { perPixel: 0.5 }),
      cameraRow('apertureRatio', 'Ratio', { perPixel: 0.01 }),
    ],
  }
  return [
    { id: 'camera', title: 'Camera Options', special: ['cameraType'], rows, specialBelow: ['fieldOfView'] },
    {
      id: 'depthOfField',
      title: 'Depth of Field',
      switches: 'depthOfField',
      special: ['focus'],
      rows: [],
      groups: [aperture],
    },
  ]
}

const MIN_LOOP_SOURCES = 3

function sourceSections(layer: Layer): SectionPlan[] {
  if (layer.props.type === 'connector') {
    const canClose = (layer.props.shape.layerIds ?? []).filter(Boolean).length >= MIN_LOOP_SOURCES
    const title = canClose ? 'Joins the last anchor back to the first.' : 'Needs at least three layers to form a loop.'
    const rows = [shapeRow('closed', 'Closed', { disabled: !canClose, title })]
    return [{ id: 'connector', title: 'Connector', special: ['shapeSources'], rows }]
  }
  if (layer.props.type !== 'convexHull') return []
  const title = "Also wraps the copies drawn by each source's Linear, Radial and Path Array effects."
  const rows = [shapeRow('respectArrays', 'Include Array Copies', { title })]
  return [{ id: 'convexHull', title: 'Convex Hull', special: ['shapeSources'], rows }]
}

function shapeRows({ type }: Layer, { kind, strokePaint }: ShapeProps): RowPlan[] {
  const rows: RowPlan[] = []
  if (kind !== 'path' && type === 'shape') rows.push(shapeRow('size', 'Size', { min: 0, ratioLock: true }))
  if (kind === 'path' && type === 'shape') rows.push(shapeRow('path', 'Path'))
  rows.push(
    shapeRow('fill', 'Fill'),
    shapeRow('stroke', 'Stroke'),
    shapeRow('strokeWidth', 'Stroke Width', { min: 0, perPixel: 0.25 }),
  )
  if (strokePaint?.type === 'path') rows.push(shapeRow('gradientOffset', 'Gradient Offset'))
  if (type !== 'shape') return rows
  if (kind === 'rectangle') rows.push(shapeRow('cornerRadius', 'Corner Radius', { min: 0, perPixel: 0.5 }))
  if (kind === 'polygon' || kind === 'star') {
    rows.push(shapeRow('points', 'Points', { min: 3, max: 24, perPixel: 0.05, integer: true }))
  }
  if (kind === 'star') rows.push(shapeRow('innerRadius', 'Inner Radius', { min: 0.05, max: 1, perPixel: 0.005 }))
  return rows
}

const STROKE_MENUS = [
  shapeRow('strokeCap', 'Stroke Ends'),
  shapeRow('strokeJoin', 'Stroke Joints'),
  shapeRow('strokePosition', 'Stroke Position'),
  shapeRow('fillOverStroke', 'Paint Order'),
]
const TRIM_ROWS = [
  shapeRow('trimStart', 'Trim Start', PERCENT),
  shapeRow('trimEnd', 'Trim End', PERCENT),
  shapeRow('trimOffset', 'Trim Offset', { perPixel: 0.5 }),
  shapeRow('dash', 'Dash', { min: 0, perPixel: 0.25 }),
  shapeRow('dashGap', 'Dash Gap', { min: 0, perPixel: 0.25 }),
  shapeRow('dashOffset', 'Dash Offset', { perPixel: 0.5 }),
]
const TAPER_ROWS = [
  shapeRow('taperStart', 'Start Length', PERCENT),
  shapeRow('taperStartWidth', 'Start Width', PERCENT),
  shapeRow('taperStartEase', 'Start Ease', PERCENT),
  shapeRow('taperEnd', 'End Length', PERCENT),
  shapeRow('taperEndWidth', 'End Width', PERCENT),
  shapeRow('taperEndEase', 'End Ease', PERCENT),
]

function shapeSection(layer: Layer): SectionPlan[] {
  const shape = shapePropsOf(layer)
  const isNull = layer.isNull ?? layer.name === 'Null'
  if (!shape || !isShapeLike(layer) || isNull || isBornAdjustment(layer)) return []
  const groups: GroupPlan[] = [
    {
      id: 'shape:stroke',
      title: 'Stroke',
      isClosedAtFirst: true,
      rows: [...STROKE_MENUS, ...TRIM_ROWS],
    },
    { id: 'shape:taper', title: 'Taper', isClosedAtFirst: true, rows: TAPER_ROWS },
  ]
  const title = isConnectorOrHull(layer) ? 'Appearance' : shapeKindLabel(shape.kind)
  return [{ id: 'options', title, pinned: 'shape', rows: shapeRows(layer, shape), groups }]
}

function solidOrTextSection({ props }: Layer): SectionPlan[] {
  if (props.type === 'solid') {
    const rows: RowPlan[] = [{ path: 'props.solid.color', label: 'Color' }]
    return [{ id: 'options', title: 'Solid', pinned: 'solid', rows }]
  }
  if (props.type !== 'text') return []
  const rows: RowPlan[] = props.text.boxSize
    ? [{ path: 'props.text.boxSize', label: 'Box Size', min: 16, perPixel: 1 }]
    : []
  return [{ id: 'options', title: 'Text', pinned: 'text', special: ['sourceText'], rows, specialBelow: ['textStyle'] }]
}

const DECIBELS = { min: -60, max: 60, perPixel: 0.25 }

function mediaSections({ props }: Layer, comp: Composition, assets: readonly Asset[]): SectionPlan[] {
  if (props.type !== 'audio' && props.type !== 'video' && props.type !== 'precomp') return []
  const sections: SectionPlan[] = []
  const root = `props.${props.type}.`
  const media = props.type === 'audio' ? props.audio : props.type === 'video' ? props.video : props.precomp
  if (media.timeRemap) {
    const row = at(root, 'timeRemap', 'Retime', { min: 0, perPixel: 1 / comp.fps, timecodeFps: comp.fps })
    sections.push({ id: 'timeremap', title: 'Retime', pinned: 'retime', rows: [row] })
  }
  if (props.type === 'video') {
    const { opticalFlow, tracking } = props.video
    if (opticalFlow) {
      const engine = at(root, 'opticalFlow.engine', 'Engine', { disabled: opticalFlow.locked === true })
      sections.push({
        id: 'optical-flow',
        title: 'Optical Flow',
        pinned: 'optical-flow',
        switches: 'opticalFlow',
        rows: [engine],
      })
    }
    if (tracking?.stabilize?.enabled && tracking.stabilize.strength) {
      const strength = at(root, 'tracking.stabilize.strength', 'Strength', PERCENT)
      sections.push({
        id: 'stabilization',
        title: 'Stabilization',
        pinned: 'stabilization',
        special: ['scaleToFit'],
        rows: [strength],
      })
    }
  }
  const isSilent = props.type === 'video' && assets.find(({ id }) => id === props.video.assetId)?.hasAudio === false
  if (isSilent) return sections
  const rows = [
    at(root, 'volume', 'Volume', DECIBELS),
    at(root, 'bass', 'Bass', DECIBELS),
    at(root, 'treble', 'Treble', DECIBELS),
  ]
  return [...sections, { id: 'audiofx', title: 'Audio', pinned: 'audio', rows }]
}

/** The sections of a layer in the order of the panel. */
export function planSections(layer: Layer, comp: Composition, assets: readonly Asset[]): SectionPlan[] {
  return [
    ...(layer.type === 'audio' ? [] : [transformSection(layer)]),
    ...cameraSections(layer),
    ...sourceSections(layer),
    ...shapeSection(layer),
    ...solidOrTextSection(layer),
    ...mediaSections(layer, comp, assets),
  ]
}
