import { expect, it } from 'vitest'
import { editorStore } from '../../state/editor-store.ts'
import { actions, activeComp, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import type { KeyCommand } from './command-record.ts'
import { LAYER_COMMANDS } from './layer-commands.ts'
import { MARKER_COMMANDS, PLAYBACK_COMMANDS } from './time-commands.ts'

function press(id: string) {
  const commands: readonly KeyCommand[] = [...PLAYBACK_COMMANDS, ...MARKER_COMMANDS, ...LAYER_COMMANDS]
  commands.find((each) => each.id === id)!.run!({ shiftKey: false } as KeyboardEvent)
}

it('comes back onto the frames from a time between two of them', () => {
  const fps = 30_000 / 1001
  openTestComp([], { fps })
  // Where a sound ends, for example.
  actions.setTime(1)
  press('markers.add')
  expect(activeComp().markers).toMatchObject([{ time: 30 / fps }])
  press('playback.frameForward')
  expect(editorStore.getState().currentTime).toBe(31 / fps)
})

it('goes to the first and last frame of a layer, also when it begins and ends between two', () => {
  for (const [inPoint, outPoint, first, last] of [
    [0, 2, 0, 59],
    [0.51, 1.04, 16, 31],
  ] as const) {
    openTestComp([testLayer('audio', 'song', { inPoint, outPoint })], { fps: 30 })
    actions.selectLayers(['song'])
    press('layers.jumpIn')
    expect(editorStore.getState().currentTime).toBe(first / 30)
    press('layers.jumpOut')
    expect(editorStore.getState().currentTime).toBe(last / 30)
  }
})
