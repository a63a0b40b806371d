import type { ComponentType } from 'react'
import { isSameValue } from '../../../base/same-value.ts'
import type { DiscreteOptions } from '../../../document/effects/discrete-options.ts'
import { groupBlendModeOptions, isBlendModeLabel } from '../../../document/effects/blend-mode-menus.ts'
import { findEffectParam } from '../../../document/effects/parameter-rules.ts'
import { countPathVertices } from '../../../document/paths/path-model.ts'
import { isAnglePath, propertyUnit } from '../../../document/records/property-paths.ts'
import { valueTypeOf, type ValueKind } from '../../../document/records/value-kinds.ts'
import type { Color, PathValue, PropertyValue } from '../../../document/records/value-types.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { ScrubField } from '../../kit/scrub-field/scrub-field.tsx'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { editorStore, type EditorState } from '../../state/editor-store.ts'
import { multiEditTargets } from '../../state/multi-edit/multi-edit-targets.ts'
import { paintSlotOfPath } from '../../state/properties/matching-properties.ts'
import { shownPaint } from '../color/layer-paint.ts'
import { readEffectPaint } from '../color/paint-editor/effect-paint.ts'
import { ColorSwatch, type SwatchPaint } from './color-swatch.tsx'
import { EnumOrCheckboxControl } from './enum-or-checkbox-control.tsx'
import { PaintSwatchButton } from './paint-swatch-button.tsx'
import { panelTime } from './panel-time.ts'
import type { PropertyRowProps, ValueEditorProps } from './row-types.ts'
import { VectorFields } from './vector-fields.tsx'
import styles from './property-row.module.css'

/** The control of each kind of value. Kinds without one show nothing, and their rows bring a control of their own. */
const VALUE_EDITORS: Readonly<Partial<Record<ValueKind, ComponentType<ValueEditorProps>>>> = {
  number: NumberEditor,
  vec2: VectorFields,
  vec3: VectorFields,
  color: ColorEditor,
  path: PathSize,
}

export function ValueEditor(props: ValueEditorProps) {
  const { row, reading } = props
  if (row.renderControl) return <>{row.renderControl(reading.displayedValue)}</>
  const menu = menuOf(row, reading.rawValue) ?? reading.menu
  if (menu) return <MenuEditor {...props} menu={menu} />
  const Editor = VALUE_EDITORS[valueTypeOf(reading.rawValue)]
  return Editor ? <Editor {...props} /> : null
}

/** The menu that the row itself asks for. */
function menuOf({ options, optionValues, checkbox, label }: PropertyRowProps, raw: PropertyValue) {
  if (options) {
    const list = options.map((name, index) => ({ value: String(optionValues?.[index] ?? index), label: name }))
    const grouped = isBlendModeLabel(label) ? groupBlendModeOptions(list) : null
    return { kind: 'enum', numeric: typeof raw === 'number', options: grouped ?? list } as const
  }
  return checkbox ? ({ kind: 'checkbox', numeric: true, options: [] } as const) : null
}

function MenuEditor({ row, reading, commit, menu }: ValueEditorProps & { menu: DiscreteOptions }) {
  const isBlendMode =
    row.path === 'blendMode' || (isBlendModeLabel(row.label) && groupBlendModeOptions(menu.options) !== null)
  function preview(value: PropertyValue | null) {
    const { previewLayerStyle, endLayerStylePreview } = editorStore.getState()
    if (value === null) endLayerStylePreview()
    else previewLayerStyle(multiEditTargets(row.layerId), () => commit(value))
  }
  return (
    <EnumOrCheckboxControl
      control={menu}
      value={reading.displayedValue}
      rawValue={reading.rawValue}
      label={row.label}
      disabled={row.disabled}
      onChange={(value) => commit(value)}
      onPreview={isBlendMode && !row.disabled ? preview : undefined}
      appearance={row.menuAppearance}
    />
  )
}

/** Values that change by little with each pixel show a digit more. */
const FINE_DRAG = 0.05

function NumberEditor({ row, reading, commit }: ValueEditorProps) {
  const { label, min, max, perPixel, integer, timecodeFps, path } = row
  const { range } = reading
  const trackStep = row.track ? row.step : undefined
  return (
    <ScrubField
      label={label}
      value={reading.displayedValue as number}
      rawValue={reading.rawValue as number}
      min={min ?? range.min}
      max={max ?? range.max}
      perPixel={perPixel}
      precision={perPixel !== undefined && perPixel < FINE_DRAG ? 2 : 1}
      integer={integer}
      maxDecimals={range.decimals}
      unit={row.unit ?? propertyUnit(path)}
      rotation={row.rotation ?? isAnglePath(path)}
      timecodeFps={timecodeFps}
      step={timecodeFps === undefined ? trackStep : 1 / timecodeFps}
      graphHighlight={row.curveColors?.['v']}
      animated={reading.isKeyed}
      hasModifiers={reading.hasModifiers}
      onChange={(value, source) => commit(value, source)}
    />
  )
}

function PathSize({ reading }: ValueEditorProps) {
  return <span className={styles.note}>{countPathVertices(reading.rawValue as PathValue)} pts</span>
}

/** The gradient, or lack of paint, that shows in place of the colour; null for a plain colour. */
function readPaint(state: EditorState, { layerId, path }: PropertyRowProps): SwatchPaint | null {
  const layer = findActiveLayer(state.project, layerId)
  const slot = paintSlotOfPath(path)
  if (!layer) return null
  if (slot) return shownPaint(layer, slot)
  const paint = readEffectPaint(layer, path, panelTime(state))
  return paint && { type: paint.kind, stops: paint.stops }
}

function ColorEditor(props: ValueEditorProps) {
  const { layerId, path, label, disabled } = props.row
  const paint = useStoreWhenOnScreen((state) => readPaint(state, props.row), false, isSameValue)
  const color = props.reading.displayedValue as Color
  const prop = paintSlotOfPath(path)
  if (!prop) return <ParameterSwatch {...props} paint={paint} />
  return <PaintSwatchButton {...{ layerId, prop, label, color, paint, disabled }} />
}

function isFillEffectColor({ project }: EditorState, { layerId, path }: PropertyRowProps): boolean {
  const layer = findActiveLayer(project, layerId)
  return !!layer && findEffectParam(layer, path)?.instance.effectId === 'fill'
}

function ParameterSwatch({ row, reading, commit, paint }: ValueEditorProps & { paint: SwatchPaint | null }) {
  const { layerId, path, label, disabled } = row
  const isOpen = useStoreWhenOnScreen(
    ({ colorEditor: target }) =>
      !!target && 'effectPath' in target && target.layerId === layerId && target.effectPath === path,
  )
  const isFill = useStoreWhenOnScreen((state) => isFillEffectColor(state, row))
  const { openEffectColorEditor, closeColorEditor } = editorStore.getState()
  return (
    <ColorSwatch
      color={reading.displayedValue as Color}
      paint={paint}
      label={isFill ? 'Edit fill color' : `Edit ${label}`}
      title={`Edit ${label}`}
      disabled={disabled}
      isOpen={isOpen}
      onToggle={() => (isOpen ? closeColorEditor() : openEffectColorEditor(layerId, path, label))}
      onPaste={(color) => commit(color)}
    />
  )
}
