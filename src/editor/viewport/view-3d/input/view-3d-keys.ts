import { keyToken } from '../../../commands/key-bindings.ts'
import type { GizmoOperation } from '../../gizmo/gizmo-types.ts'
import type { OrbitAxis, ViewFace } from '../view-navigator.ts'

export type View3DCommand =
  | { kind: 'snap'; view: ViewFace }
  | { kind: 'orbitStep'; axis: OrbitAxis; angle: number }
  | { kind: 'panStep'; dx: number; dy: number }
  | { kind: 'zoomStep'; factor: number }
  | { kind: 'ortho' | 'camera' | 'flip' | 'frameSelected' | 'frameAll' | 'walk' | 'overlays' }
  | { kind: 'selectAll' | 'deselectAll' }

type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'altKey' | 'repeat'>

/** Letters by what they type, as in the whole program; digits and signs by their place on the keyboard. */
export function keyNameOf(event: KeyPress): string {
  const token = keyToken(event)
  return token.startsWith('Key') ? token : event.code
}

/** Radians. */
const VIEW3D_ORBIT_STEP = Math.PI / 12
const ZOOM_STEP = 1.2

export const VIEW3D_TRANSFORM_KEYS: ReadonlyMap<string, GizmoOperation> = new Map([
  ['KeyG', 'move'],
  ['KeyR', 'rotate'],
  ['KeyS', 'scale'],
])

export function transformKeyFor(event: KeyPress): GizmoOperation | null {
  const { ctrlKey, metaKey, altKey, shiftKey, repeat } = event
  if (ctrlKey || metaKey || altKey || shiftKey || repeat) return null
  return VIEW3D_TRANSFORM_KEYS.get(keyNameOf(event)) ?? null
}

export const isConfirmKey = ({ code }: Pick<KeyPress, 'code'>) =>
  code === 'Enter' || code === 'NumpadEnter' || code === 'Space'

const FACE_DIGITS: Readonly<Record<string, readonly [plain: ViewFace, withCtrl: ViewFace]>> = {
  1: ['front', 'back'],
  3: ['right', 'left'],
  7: ['top', 'bottom'],
}
const SWITCH_DIGITS: Readonly<Record<string, 'ortho' | 'camera' | 'flip'>> = { 5: 'ortho', 0: 'camera', 9: 'flip' }
const ARROW_DIGITS: Readonly<Record<string, { dx: number; dy: number }>> = {
  2: { dx: 0, dy: 1 },
  8: { dx: 0, dy: -1 },
  4: { dx: -1, dy: 0 },
  6: { dx: 1, dy: 0 },
}

function commandForDigit(digit: string, ctrl: boolean, shift: boolean): View3DCommand | null {
  const arrow = ARROW_DIGITS[digit]
  if (arrow) {
    if (ctrl) return { kind: 'panStep', ...arrow }
    const axis = arrow.dy !== 0 ? 'pitch' : shift ? 'roll' : 'yaw'
    return { kind: 'orbitStep', axis, angle: (arrow.dx - arrow.dy) * VIEW3D_ORBIT_STEP }
  }
  if (shift) return null
  const faces = FACE_DIGITS[digit]
  if (faces) return { kind: 'snap', view: faces[ctrl ? 1 : 0] }
  return ctrl ? null : { kind: SWITCH_DIGITS[digit]! }
}

export function view3DCommandForKey(event: KeyPress): View3DCommand | null {
  const { ctrlKey, metaKey, shiftKey, altKey } = event
  const name = keyNameOf(event)
  const digit = /^(?:Digit|Numpad)(\d)$/.exec(name)?.[1]
  if (digit) return altKey ? null : commandForDigit(digit, ctrlKey || metaKey, shiftKey)
  if (ctrlKey || metaKey) return null
  const isPlain = !altKey && !shiftKey
  switch (name) {
    case 'NumpadAdd':
    case 'Equal':
      return isPlain ? { kind: 'zoomStep', factor: 1 / ZOOM_STEP } : null
    case 'NumpadSubtract':
    case 'Minus':
      return isPlain ? { kind: 'zoomStep', factor: ZOOM_STEP } : null
    case 'NumpadDecimal':
    case 'Period':
      return isPlain ? { kind: 'frameSelected' } : null
    case 'Home':
      return { kind: 'frameAll' }
    case 'KeyC':
      return shiftKey && !altKey ? { kind: 'frameAll' } : null
    case 'Backquote':
      return shiftKey ? { kind: 'walk' } : null
    case 'KeyZ':
      return shiftKey && altKey ? { kind: 'overlays' } : null
    case 'KeyA':
      return shiftKey ? null : { kind: altKey ? 'deselectAll' : 'selectAll' }
    default:
      return null
  }
}
