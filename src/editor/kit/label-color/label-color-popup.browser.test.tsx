import { afterEach, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { LABEL_COLOR_BY_NAME } from '../../state/label-colors.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { mount, mouse, unmount } from '../testing/browser-input.ts'
import { LabelColorPopup } from './label-color-popup.tsx'

afterEach(unmount)

const anchor = { left: 40, top: 40, bottom: 52 }
const swatch = (name: string) => document.querySelector(`[aria-label="Label color ${name}"]`)!
const colors = () => ['a', 'b', 'c'].map((id) => layerNamed(id).labelColor)

it('labels the whole selection in one step, or only a layer outside it', async () => {
  openTestComp(['a', 'b', 'c'].map((id) => testLayer('solid', id, { labelColor: '#c58867' })))
  actions.selectLayers(['a', 'b'])
  const onClose = vi.fn<() => void>()
  mount(<LabelColorPopup layerId="a" current="#c58867" anchor={anchor} onClose={onClose} />)
  expect(document.querySelector('[aria-checked="true"]')).toBe(swatch('Sand'))
  await mouse.click(swatch('Lime'))
  expect(onClose).toHaveBeenCalledOnce()
  const { Lime, Pink } = LABEL_COLOR_BY_NAME
  expect(colors()).toEqual([Lime, Lime, '#c58867'])
  actions.undo()
  expect(colors()).toEqual(['#c58867', '#c58867', '#c58867'])
  mount(<LabelColorPopup layerId="c" anchor={anchor} onClose={onClose} />)
  await mouse.click(swatch('Pink'))
  expect(colors()).toEqual(['#c58867', '#c58867', Pink])
})

it('hands the colour to whoever asked, and closes alone on Escape', async () => {
  const calls: string[] = []
  mount(
    <div onClick={() => calls.push('row')} onKeyDown={() => calls.push('key')}>
      <LabelColorPopup
        layerId=""
        anchor={anchor}
        onPick={(color) => calls.push(color)}
        onClose={() => calls.push('close')}
      />
    </div>,
  )
  await mouse.click(swatch('Red'))
  await userEvent.keyboard('{ArrowRight}{Escape}')
  expect(calls).toEqual([LABEL_COLOR_BY_NAME.Red, 'close', 'close'])
  expect(document.activeElement).toBe(swatch('Orange'))
})
