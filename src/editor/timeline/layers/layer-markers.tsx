import type { Layer } from '../../../document/records/layer-types.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { findComp, getActiveComp } from '../../state/document-lookups.ts'
import { MarkerGlyph, type MarkerGlyphProps } from '../markers/marker-glyph.tsx'
import type { TimeArea } from '../time-drag.ts'

interface LayerMarkersProps {
  layer: Layer
  area: TimeArea
  isLocked: boolean
}

/** The layer's own markers, and those of the composition that it shows, in step with it. */
export function LayerMarkers({ layer, area, isLocked }: LayerMarkersProps) {
  const { props, markers } = layer
  const fps = useStoreWhenOnScreen(({ project }) => getActiveComp(project)?.fps ?? 30)
  const nestedId = props.type === 'precomp' && !props.precomp.timeRemap ? props.precomp.compId : null
  const nested = useStoreWhenOnScreen(({ project }) => (nestedId ? findComp(project, nestedId) : null))
  const shared = { ...area, fps, variant: 'layer', locked: isLocked } satisfies Partial<MarkerGlyphProps>
  const timeOffset = props.type === 'precomp' ? layer.inPoint - props.precomp.timeOffset : 0
  return (
    <>
      {nested &&
        nested.duration > 0 &&
        nested.markers?.map((marker) => (
          <MarkerGlyph
            key={marker.id}
            {...shared}
            marker={marker}
            target={{ kind: 'comp', compId: nested.id }}
            timeOffset={timeOffset}
            minTime={timeOffset}
            maxTime={timeOffset + nested.duration}
            synced
          />
        ))}
      {markers?.map((marker) => (
        <MarkerGlyph key={marker.id} {...shared} marker={marker} target={{ kind: 'layer', layerId: layer.id }} />
      ))}
    </>
  )
}
