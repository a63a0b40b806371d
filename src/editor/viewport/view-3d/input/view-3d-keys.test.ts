import { expect, it } from 'vitest'
import { view3DCommandForKey } from './view-3d-keys.ts'

const STEP = Math.PI / 12

it.each([
  ['Numpad7', { kind: 'snap', view: 'top' }],
  ['Meta Digit1', { kind: 'snap', view: 'back' }],
  ['Ctrl Shift Digit3', null],
  ['Alt Numpad1', null],
  ['Ctrl Digit0', null],
  ['Shift Numpad2', { kind: 'orbitStep', axis: 'pitch', angle: -STEP }],
  ['Numpad4', { kind: 'orbitStep', axis: 'yaw', angle: -STEP }],
  ['Shift Digit6', { kind: 'orbitStep', axis: 'roll', angle: STEP }],
  ['Ctrl Shift Numpad8', { kind: 'panStep', dx: 0, dy: -1 }],
  ['Shift Alt KeyZ', { kind: 'overlays' }],
  ['Alt KeyA', { kind: 'deselectAll' }],
  // A German and a French keyboard, and one without Latin letters.
  ['Shift Alt KeyY=Z', { kind: 'overlays' }],
  ['KeyQ=a', { kind: 'selectAll' }],
  ['KeyA=q', null],
  ['KeyA=ф', { kind: 'selectAll' }],
  // These stay the editor's.
  ['Ctrl KeyA', null],
  ['Ctrl Equal', null],
  ['Ctrl Shift KeyC', null],
])('%s', (chord, command) => {
  const keys = chord.split(' ')
  const [ctrlKey, metaKey] = [keys.includes('Ctrl'), keys.includes('Meta')]
  const [shiftKey, altKey] = [keys.includes('Shift'), keys.includes('Alt')]
  const [code, key = ''] = keys.at(-1)!.split('=') as [string, string?]
  expect(view3DCommandForKey({ key, code, ctrlKey, metaKey, shiftKey, altKey, repeat: false })).toEqual(command)
})
