import type { EffectDefinition, EffectParamDefinition } from '../../../document/effects/effect-types.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import { PropertyRow } from '../../properties/rows/property-row.tsx'
import type { PropertyRowProps } from '../../properties/rows/row-types.ts'
import { editorStore } from '../../state/editor-store.ts'

/** What a control in an effect's card is told. */
export interface ParameterProps {
  layerId: string
  /** The id of the effect's instance. */
  fxId: string
  definition: EffectDefinition
  param: EffectParamDefinition
  min: number | undefined
  disabled: boolean
  /** In place of the parameter's help. */
  title?: string
}

export const paramPath = ({ fxId, param }: Pick<ParameterProps, 'fxId' | 'param'>) => `effects.${fxId}.${param.id}`

/** Writes to this layer alone. */
export function writeHere({ layerId, ...props }: ParameterProps, value: PropertyValue): void {
  // The time is read when the value is written, not when the control was drawn, so the write goes
  // to where the playhead is now.
  const { setPropertyValue, currentTime } = editorStore.getState()
  setPropertyValue(layerId, paramPath(props), value, currentTime)
}

const ANGLE_NAME = /rotation|roll|pitch|yaw|angle|direction|phase|evolution/i

function isRotation({ type, name, rotation, min = 0, max = 0 }: EffectParamDefinition): boolean {
  // An explicit flag decides in both directions: `false` keeps a parameter with "angle" in its
  // name an ordinary number.
  if (rotation !== undefined) return rotation
  if (type !== 'number') return false
  // A hue counts as an angle only if its range is wide enough: -180 to 180 spans 360 and does, 0
  // to 100 doesn't. Missing bounds count as 0, so a hue without them stays a plain number.
  return ANGLE_NAME.test(name) || (/hue/i.test(name) && Math.abs(max - min) >= 180)
}

function rowSettings({ fxId, param, min, disabled, title }: ParameterProps): Omit<PropertyRowProps, 'layerId'> {
  const rotation = isRotation(param)
  // Sets the drag speed: a range of 0 to 200 gives 200 / 200 = 1 per pixel. Without bounds, 0 to
  // 100 is assumed, which gives 0.5.
  const spread = (param.max || 100) - (param.min || 0)
  return {
    path: `effects.${fxId}.${param.id}`,
    label: param.name,
    disabled,
    rotation,
    min: rotation ? undefined : min,
    max: rotation ? undefined : param.max,
    perPixel: param.perPixel ?? (rotation || param.name === 'Evolution' ? 1 : spread / 200),
    title: title ?? param.tooltip,
    track: param.track && `linear-gradient(to right, ${param.track.join(', ')})`,
    step: param.step,
    options: param.type === 'enum' ? param.options : undefined,
    optionValues: param.optionValues,
    checkbox: param.type === 'checkbox',
    integer: param.integer,
    unit: param.unit,
    animatable: !param.static,
    linkParamPath: param.linkParam && `effects.${fxId}.${param.linkParam}`,
  }
}

/** The property row of a parameter; `more` replaces what a special control does otherwise. */
export function ParameterRow({ more, ...props }: ParameterProps & { more?: Partial<PropertyRowProps> }) {
  return <PropertyRow layerId={props.layerId} {...rowSettings(props)} {...more} />
}
