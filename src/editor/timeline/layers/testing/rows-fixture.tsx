import { useLayoutEffect, useState } from 'react'
import { vi } from 'vitest'
import { page } from 'vitest/browser'
import type { Layer } from '../../../../document/records/layer-types.ts'
import { ContextMenu } from '../../../kit/context-menu/context-menu.tsx'
import { mount } from '../../../kit/testing/browser-input.ts'
import { useEditor } from '../../../kit/use-editor.ts'
import { findActiveLayer } from '../../../state/document-lookups.ts'
import { editorStore } from '../../../state/editor-store.ts'
import { TIMELINE_TRACKS_ID, timelineTracks } from '../../element-markers.ts'
import type { LinkMode } from '../../layer-row-types.ts'
import { CulledLayerRow } from '../culled-layer-row.tsx'
import { activeLayers } from '../layer-facts.ts'
import { RowCuller } from '../row-culler.ts'

// The rows of the store's layers in an area that scrolls, without the rest of the timeline.

export const store = () => editorStore.getState()
export const layerOf = (id: string): Layer => findActiveLayer(store().project, id)!

export const reorder = {
  onReorderStart: vi.fn<(layerId: string) => void>(),
  onReorderMove: vi.fn<(clientY: number) => void>(),
  onReorderEnd: vi.fn<(isDropped: boolean) => void>(),
}

/** Pixels per second; time 0 lies at `TRACK_LEFT`. */
const ZOOM = 100
const LABEL_WIDTH = 556
const TRACK_PAD = 20
const TRACK_LEFT = LABEL_WIDTH + TRACK_PAD

function Rows({ linkMode, height }: { linkMode: LinkMode; height: number }) {
  const layers = useEditor(activeLayers)
  const [culler] = useState(() => new RowCuller())
  useLayoutEffect(() => {
    culler.setRoot(timelineTracks())
    return () => culler.setRoot(null)
  }, [culler])
  return (
    <div id={TIMELINE_TRACKS_ID} style={{ height, overflow: 'auto' }}>
      <div style={{ width: 2000 }}>
        {layers.map((layer, index) => (
          <CulledLayerRow
            key={layer.id}
            {...reorder}
            {...{ culler, index, linkMode }}
            layerId={layer.id}
            pxPerSec={ZOOM}
            trackPad={TRACK_PAD}
            labelWidth={LABEL_WIDTH}
            dragging={false}
            replaceTarget={false}
            suppressHover={false}
          />
        ))}
      </div>
    </div>
  )
}

/** In a window that is wide enough for the first seconds. */
export async function mountRows({ linkMode = 'parent' as LinkMode, height = 300 } = {}): Promise<void> {
  await page.viewport(1280, 720)
  mount(
    <>
      <Rows linkMode={linkMode} height={height} />
      <ContextMenu />
    </>,
  )
}

export function lineOf(id: string): HTMLElement {
  return document.querySelector(`[data-layer-main][data-layer-id="${id}"]`)!
}

export function nameOf(id: string): HTMLElement {
  return lineOf(id).querySelector('[data-layer-name]')!
}

/** A control of a layer's line, by its spoken name. */
export function controlOf(id: string, label: string): HTMLElement {
  return lineOf(id).querySelector(`[aria-label="${label}"]`)!
}

/** A point on a layer's line; seconds may lie outside of its bar. */
export function pointAt(id: string, seconds: number): { x: number; y: number } {
  const { left, top } = lineOf(id).getBoundingClientRect()
  return { x: left + TRACK_LEFT + seconds * ZOOM, y: top + 13 }
}
