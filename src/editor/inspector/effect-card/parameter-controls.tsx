/*
 * Chooses the control for each effect parameter and defines those that are too small for a file of
 * their own. ParameterEditor is the entry: it looks in a table by effect and parameter, then by
 * colour configuration or type, and falls back to the plain ParameterRow. Most of the controls
 * wrap ParameterRow and replace its inline control, its lower part or its commit, while the layer
 * and mask menus draw a RowLine through MenuRow. Values live in the editor store, and edits go
 * back through the property functions there.
 */
import type { ComponentType, KeyboardEvent } from 'react'
import { isSameValue } from '../../../base/same-value.ts'
import type { EffectParamType } from '../../../document/effects/effect-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isShapeLike, isVec2 } from '../../../document/records/value-predicates.ts'
import type { PropertyValue, Vec2 } from '../../../document/records/value-types.ts'
import { HeldTextField } from '../../kit/held-text-field.tsx'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { SelectMenu } from '../../kit/select-menu/select-menu.tsx'
import type { SelectOption } from '../../kit/select-menu/select-options.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { setLayerRefOnSelection, setPropertyOnSelection } from '../../state/multi-edit/property-edits.ts'
import { getPropertyAtPath } from '../../state/properties/property-access.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import { FrequencyBandControl } from '../../properties/frequency-band/frequency-band-control.tsx'
import { useLayerChoices } from '../../properties/rows/layer-choices.tsx'
import { panelTime } from '../../properties/rows/panel-time.ts'
import { RowLine } from '../../properties/rows/row-line.tsx'
import { CurveRow } from './curve-row.tsx'
import { EdgeCollisionToggles } from './edge-collision-toggles.tsx'
import { GradientStopsRow } from './gradient-stops-row.tsx'
import { LayerSlotList } from './layer-slot-list.tsx'
import { LutFileStatus } from './lut-file.tsx'
import { OcioParameter } from './ocio-select.tsx'
import { ParameterRow, paramPath, writeHere, type ParameterProps } from './parameter-row.tsx'
import styles from './parameter-controls.module.css'

/**
 * Controls share one set of props, so any of them can stand in for another in the tables below.
 */
type ParameterControl = ComponentType<ParameterProps>

/** The controls of parameters that are more than property rows: by effect and parameter, and else by type. */
const CONTROLS_BY_PARAM: Readonly<Partial<Record<string, ParameterControl>>> = {
  'lens-blur.mode': LensBlurModeRow,
  'sand.shape': SandShapeRow,
  'sand.instanceLayer': LayerSlotList,
  'particle-emitter.instanceLayer': LayerSlotList,
  'particle-emitter.collisionLayer': LayerSlotList,
  'particle-emitter.collideLeft': EdgeCollisionToggles,
  'lut.file': LutFileStatus,
  'ocio-file.file': LutFileStatus,
}

/**
 * The components named in both tables are function declarations further down, which are hoisted.
 * Turned into const arrows, they would be read before they are initialised and the module would
 * fail to load.
 */
const CONTROLS_BY_TYPE: Readonly<Partial<Record<EffectParamType, ParameterControl>>> = {
  layer: LayerParameter,
  mask: MaskParameter,
  text: TextParameter,
  gradient: GradientStopsRow,
  curve: CurveRow,
  freqBand: BandParameter,
}

/** The control that a parameter gets in an effect's card. */
export function ParameterEditor(props: ParameterProps) {
  const { definition, param } = props
  // A parameter that names a colour configuration entry gets the menu for it whatever its type.
  const byType = param.ocio ? OcioParameter : CONTROLS_BY_TYPE[param.type]
  // The most specific match wins: "lut.file" is found by its full name before its type is
  // considered, and a parameter in neither table gets a plain row.
  const Control = CONTROLS_BY_PARAM[`${definition.id}.${param.id}`] ?? byType ?? ParameterRow
  return <Control {...props} />
}

function SandShapeRow(props: ParameterProps) {
  const { layerId, fxId } = props
  // Choosing a shape also sets the effect's mode to 0. Both writes use the same time and share one
  // undo batch, so a single undo takes back the pair.
  function choose(value: PropertyValue, time: number) {
    runInUndoBatch(() => {
      // The property is written as a number even if the menu delivers text, so "2" is stored as 2.
      setPropertyOnSelection(layerId, paramPath(props), Number(value), time)
      setPropertyOnSelection(layerId, `effects.${fxId}.mode`, 0, time)
    })
  }
  return <ParameterRow {...props} more={{ onCommit: choose }} />
}

/** Its handles on the canvas appear when the menu is used. */
function LensBlurModeRow(props: ParameterProps) {
  // Runs in the capture phase, before the row's own controls see the press, so a control that
  // stops the event cannot prevent the selection.
  function select() {
    const { selectedEffectIds, selectEffects } = editorStore.getState()
    // An effect that is already selected leaves the selection alone, so others selected with it
    // stay selected.
    if (!selectedEffectIds.includes(props.fxId)) selectEffects([props.fxId])
  }
  return (
    <div onPointerDownCapture={select}>
      <ParameterRow {...props} />
    </div>
  )
}

/**
 * A text field that commits on leaving. Enter and Escape both end in a blur, so onBlur is the one
 * place that writes.
 */
function TextParameter(props: ParameterProps) {
  const { layerId, param, disabled } = props
  // Reads the store at the moment of the call instead of the rendered value, so the comparison on
  // blur is made with what is stored then.
  function currentText(): string {
    const layer = findActiveLayer(editorStore.getState().project, layerId)
    const property = layer && getPropertyAtPath(layer, paramPath(props))
    // Text is held, not blended: with keys at 0 and 2 and the panel at 1, the key at 0 counts.
    // Before the first key, that first key counts, and without keys the plain value or the default
    // does.
    const held = property?.keyframes.findLast((key) => key.time <= panelTime()) ?? property?.keyframes[0]
    return (held?.value ?? property?.value ?? param.default) as string
  }
  function leaveByKey(event: KeyboardEvent<HTMLInputElement>) {
    // During composition, Enter and Escape belong to the input method, so the field must not be
    // left.
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Escape') {
      event.preventDefault()
      event.stopPropagation()
      // The stored text is put back before the blur below. The comparison in onBlur then finds no
      // difference and nothing is written.
      event.currentTarget.value = currentText()
    }
    if (event.key === 'Escape' || event.key === 'Enter') event.currentTarget.blur()
  }
  const control = (shown: PropertyValue) => (
    <HeldTextField
      className={styles.text}
      text={shown as string}
      disabled={disabled}
      aria-label={param.name}
      onKeyDown={leaveByKey}
      onBlur={({ target }) => {
        // Leaving the field without a change writes nothing, so merely tabbing through it makes no
        // edit.
        if (target.value !== currentText()) writeHere(props, target.value)
      }}
    />
  )
  return <ParameterRow {...props} more={{ renderControl: control }} />
}

/** The id that the parameter names; empty for none. */
function useNamedId(layerId: string, path: string): string {
  // Looks at the plain value of the property and not at its keyframes. A missing layer or
  // property, or a value that is not text, gives the empty id.
  return useStoreWhenOnScreen(({ project }) => {
    const layer = findActiveLayer(project, layerId)
    const value = layer && getPropertyAtPath(layer, path)?.value
    return typeof value === 'string' ? value : ''
  })
}

/**
 * Offers the other layers of the project that the parameter's definition admits, and writes the
 * choice as a layer reference on the selection.
 */
function LayerParameter(props: ParameterProps) {
  const { layerId, param, disabled } = props
  const value = useNamedId(layerId, paramPath(props))
  const options = useLayerChoices(({ layers }) =>
    layers.filter((layer) => {
      // A layer cannot refer to itself, and a parameter that needs a path takes shape-like layers
      // only. These two conditions hold even for the layer that is chosen now.
      if (layer.id === layerId || (param.layerFilter === 'path' && !isShapeLike(layer))) return false
      // The chosen layer stays in the list when its type is not admitted, so the menu still has an
      // entry for the stored id.
      return !param.layerTypes || param.layerTypes.includes(layer.type) || layer.id === value
    }),
  )
  return (
    <MenuRow
      {...{ param, disabled, value, options }}
      choose={(id) => setLayerRefOnSelection(layerId, paramPath(props), id, editorStore.getState().currentTime)}
    />
  )
}

function MaskParameter(props: ParameterProps) {
  const { layerId, param, disabled } = props
  const value = useNamedId(layerId, paramPath(props))
  // masksOf builds new objects on each run, so isSameValue is passed as the comparison.
  const masks = useStoreWhenOnScreen(({ project }) => masksOf(findActiveLayer(project, layerId)), false, isSameValue)
  const options = [{ value: '', label: 'None' }, ...masks]
  return <MenuRow {...{ param, disabled, value, options }} choose={(id) => writeHere(props, id)} />
}

/**
 * Filtering comes before numbering, so a fallback name counts masks and not effects: after a blur
 * and one mask, an unnamed second mask is called "Mask 2".
 */
const masksOf = (layer: Layer | null) =>
  (layer?.effects ?? [])
    .filter(({ effectId }) => effectId === 'mask')
    .map(({ id, name }, index) => ({ value: id, label: name || `Mask ${index + 1}` }))

interface MenuRowProps extends Pick<ParameterProps, 'param' | 'disabled'> {
  value: string
  options: readonly SelectOption[]
  choose: (id: string) => void
}

/**
 * Draws its line directly instead of through ParameterRow, and leaves it to the caller how a
 * choice is written.
 */
function MenuRow({ param, disabled, value, options, choose }: MenuRowProps) {
  return (
    <RowLine label={param.name} title={param.tooltip} disabled={disabled}>
      <SelectMenu
        value={value}
        options={options}
        ariaLabel={param.name}
        disabled={disabled}
        className={styles.select}
        onChange={choose}
      />
    </RowLine>
  )
}

/**
 * Used when the stored value is not a pair. In a band, x is the lower and y the upper frequency.
 */
const DEFAULT_BAND: Vec2 = { x: 20, y: 2000 }

function BandParameter(props: ParameterProps) {
  // The audio source is named by another parameter of the same effect, and the id is empty while
  // none is set.
  const sourceLayerId = useNamedId(props.layerId, `effects.${props.fxId}.audioLayer`)
  const band = (value: PropertyValue) => {
    const { x, y } = isVec2(value) ? value : DEFAULT_BAND
    return (
      <FrequencyBandControl
        low={x}
        high={y}
        sourceLayerId={sourceLayerId}
        disabled={props.disabled}
        onCommit={({ low, high }) => writeHere(props, { x: low, y: high })}
      />
    )
  }
  // The band control needs more room than the row's line has, so the inline control is left out
  // and the band goes below.
  return <ParameterRow {...props} more={{ renderControl: () => null, below: band }} />
}
