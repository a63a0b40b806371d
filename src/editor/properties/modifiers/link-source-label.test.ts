import { expect, it } from 'vitest'
import { testLayer } from '../../state/testing/test-store.ts'
import { linkSourceLabel } from './link-source-label.ts'

it('says what a link follows', () => {
  const label = (layerId: string, path: string) => linkSourceLabel([testLayer('shape', 'Box')], { layerId, path })
  expect(linkSourceLabel([], null)).toBe('None')
  expect(label('gone', 'transform.position')).toBe('(missing)')
  expect(label('Box', 'props.shape.strokeWidth')).toBe('Box › Stroke Width')
  expect(label('Box', 'tracking.t1.point')).toBe('(missing)')
  expect(label('Box', 'effects.fx.blurSize.mod.m.frequency')).toBe('Box › Effect → Blur Size → Frequency')
})
