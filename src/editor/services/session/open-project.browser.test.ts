import { expect, it, vi } from 'vitest'
import { createComposition, createProject } from '../../../document/layers/layer-factory.ts'
import { importNotices } from '../../../media/import/import-notices.ts'
import { testLayer } from '../../state/testing/test-store.ts'
import { installProject } from './open-project.ts'

it('names missing media and fonts when a project opens', async () => {
  const title = testLayer('text', 'title')
  if (title.props.type === 'text') title.props.text.fontFamily = 'Nowhere Sans'
  const comp = { ...createComposition(), layers: [title] }
  const assets = [{ id: 'film', name: 'Film', type: 'video' as const }]
  installProject({ ...createProject(), compositions: [comp], assets }, null)
  await vi.waitFor(() =>
    expect(importNotices.get().notice?.text).toBe(
      '1 media file is missing. Reimport it from the Project panel. Missing fonts are replaced: Nowhere Sans.',
    ),
  )
})
