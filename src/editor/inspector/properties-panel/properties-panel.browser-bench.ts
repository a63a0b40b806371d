import { createElement } from 'react'
import { flushSync } from 'react-dom'
import { bench, describe } from 'vitest'
import { defaultEffectParams } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { installEffectCatalogue } from '../../../render/effects/catalogue/builtin-effects.ts'
import { mount } from '../../kit/testing/browser-input.ts'
import { actions, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { PropertiesPanel } from './properties-panel.tsx'

// A layer with 40 open effects, several hundred rows in all.

const OPTIONS = { time: 1000 }

installEffectCatalogue()
openTestComp([testLayer('shape', 'busy'), testLayer('solid', 'plain')])
const effects = [...EffectRegistry.values()].filter(
  ({ audioOnly, textOnly, params }) => !audioOnly && !textOnly && params.length > 5,
)
for (const effect of effects.slice(0, 40)) actions.addEffect('busy', effect.id, defaultEffectParams(effect))
actions.selectLayers(['busy'])
mount(createElement('div', { style: { width: 320, height: 800 } }, createElement(PropertiesPanel)))

/** Everything up to the finished layout. */
function settle() {
  flushSync(() => {})
  document.body.getBoundingClientRect()
}

describe('the properties panel', () => {
  let value = 0
  bench(
    'one step of a dragged value',
    () => {
      value = (value + 1) % 100
      actions.setPropertyValue('busy', 'transform.opacity', value)
      settle()
    },
    OPTIONS,
  )

  bench(
    'another layer selected, and back',
    () => {
      for (const id of ['plain', 'busy']) {
        actions.selectLayers([id])
        settle()
      }
    },
    OPTIONS,
  )
})
