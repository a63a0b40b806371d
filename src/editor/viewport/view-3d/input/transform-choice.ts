import type { GizmoOrientation } from '../../../../document/layers/gizmo-frame.ts'
import { type GizmoConstraint, type GizmoOperation, isAxisConstraint } from '../../gizmo/gizmo-types.ts'
import { keyNameOf, VIEW3D_TRANSFORM_KEYS } from './view-3d-keys.ts'

/** What a transform does. */
export interface TransformChoice {
  operation: GizmoOperation
  constraint: GizmoConstraint
  /** Whether an axis stands for the plane on it. */
  planeLock: boolean
  space: GizmoOrientation
}

export const VIEW_PLANE = 3
const TRACKBALL = 7
const LONGEST_TYPED = 16
const AXIS_KEYS: ReadonlyMap<string, 0 | 1 | 2> = new Map([
  ['KeyX', 0],
  ['KeyY', 1],
  ['KeyZ', 2],
])

/** The typed number after a key; null for a key that types nothing. */
export function typedAfterKey(typed: string, key: string): string | null {
  if (/^\d$/.test(key)) return typed.length < LONGEST_TYPED ? typed + key : typed
  if (key === '.' || key === ',') return typed.includes('.') ? typed : `${typed}.`
  if (key === '-') return typed.startsWith('-') ? typed.slice(1) : `-${typed}`
  if (key === '+') return typed.replace(/^-/, '')
  if (key === 'Backspace') return typed.slice(0, -1)
  return key === 'Delete' ? '' : null
}

/** A sign or a point alone changes nothing yet. */
export function typedValue(typed: string, operation: GizmoOperation): number | undefined {
  if (typed === '') return undefined
  const value = Number(typed)
  return Number.isFinite(value) ? value : operation === 'scale' ? 1 : 0
}

/** An axis key goes from global to local to free. Null for a key that chooses nothing. */
export function choiceAfterKey(
  choice: TransformChoice,
  event: KeyboardEvent,
  firstSpace: GizmoOrientation,
): TransformChoice | null {
  const free: TransformChoice = { ...choice, constraint: VIEW_PLANE, planeLock: false, space: firstSpace }
  const { shiftKey } = event
  const name = keyNameOf(event)
  const axis = AXIS_KEYS.get(name)
  if (axis !== undefined) {
    const planeLock = shiftKey && choice.operation !== 'rotate'
    const isSame = choice.constraint === axis && choice.planeLock === planeLock
    if (!isSame) return { ...choice, constraint: axis, planeLock, space: 'global' }
    return choice.space === 'local' ? free : { ...choice, space: 'local' }
  }
  const operation = shiftKey ? undefined : VIEW3D_TRANSFORM_KEYS.get(name)
  if (!operation) return null
  if (operation !== choice.operation) return { ...free, operation }
  if (operation !== 'rotate') return null
  return { ...choice, constraint: choice.constraint === TRACKBALL ? VIEW_PLANE : TRACKBALL, planeLock: false }
}

const WORDS = { move: ['Move', ''], rotate: ['Rotate', '°'], scale: ['Scale', '×'] } as const

export function transformStatus({ operation, constraint, planeLock, space }: TransformChoice, typed: string): string {
  const [name, unit] = WORDS[operation]
  let limit = constraint === TRACKBALL ? ' · Trackball' : ''
  if (isAxisConstraint(constraint)) {
    const axes = ['X', 'Y', 'Z'].filter((_, axis) => (axis === constraint) !== planeLock).join('')
    limit = ` · ${space === 'local' ? 'Local' : 'Global'} ${axes}`
  }
  return name + limit + (typed && `: ${typed}${unit}`)
}
