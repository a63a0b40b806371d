import { userEvent } from 'vitest/browser'
import { afterEach, expect, it } from 'vitest'
import { mount, unmount } from '../../kit/testing/browser-input.ts'
import { actions, activeComp, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { StaggeringSection } from './staggering-section.tsx'

afterEach(() => unmount())

it('staggers the selected layers, or puts them one after the other', async () => {
  openTestComp(['a', 'b', 'c'].map((id) => testLayer('shape', id, { inPoint: 1, outPoint: 3 })))
  actions.selectLayers(['a', 'b', 'c'])
  const host = mount(<StaggeringSection />)
  const buttonNamed = (text: string) =>
    [...host.querySelectorAll('button')].find(({ textContent }) => textContent === text)!
  const starts = () => activeComp().layers.map(({ inPoint }) => Number(inPoint.toFixed(3)))
  await userEvent.click(buttonNamed('Apply Stagger'))
  expect(starts()).toEqual([1, 1.08, 1.16])
  actions.undo()
  await userEvent.click(buttonNamed('Sequence'))
  await userEvent.click(buttonNamed('Desc'))
  await userEvent.click(buttonNamed('Apply Sequence'))
  expect(starts()).toEqual([5, 3, 1])
})
