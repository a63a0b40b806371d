import { expect, it } from 'vitest'
import { actions, layerNames, openTestComp, testLayer } from '../state/testing/test-store.ts'
import { keepClipboard } from './keep-clipboard.ts'

it('takes copied layers along into the page of the next project', () => {
  openTestComp([testLayer('text', 'name'), testLayer('solid', 'bar')])
  actions.copyLayers(['name', 'bar'])
  const leave = keepClipboard()
  window.dispatchEvent(new Event('pagehide'))
  leave()

  openTestComp([testLayer('solid', 'other')])
  actions.copyLayers(['other'])
  keepClipboard()()
  actions.pasteLayers()
  expect(layerNames()).toEqual(['name', 'bar', 'other'])
})
