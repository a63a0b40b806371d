import { CornerBrackets } from '../corner-brackets.tsx'
import { OverlayDrawing } from '../overlay-drawing.tsx'
import type { OverlayProps } from '../overlay-types.ts'
import type { DropPreview } from './snap-drop-preview.ts'
import { SnapIndicators } from '../snapping/snap-indicators.tsx'

interface ProjectDropPreviewProps extends Pick<OverlayProps, 'scale' | 'compWidth' | 'compHeight'> {
  preview: DropPreview
}

/** Where dragged project items will land, and what they have snapped to. */
export function ProjectDropPreview({ preview, scale, compWidth, compHeight }: ProjectDropPreviewProps) {
  const { position, sources, lines, point } = preview
  return (
    <OverlayDrawing compWidth={compWidth} compHeight={compHeight} data-project-drop-preview>
      {sources.map(({ item, width, height }) => {
        const [left, right] = [position.x - width / 2, position.x + width / 2]
        const [top, bottom] = [position.y - height / 2, position.y + height / 2]
        const corners = [
          { x: left, y: top },
          { x: right, y: top },
          { x: right, y: bottom },
          { x: left, y: bottom },
        ]
        return (
          <g key={`${item.kind} ${item.id}`} data-project-drop-bounds>
            <CornerBrackets corners={corners} color="var(--primary)" scale={scale} />
          </g>
        )
      })}
      <SnapIndicators lines={lines} point={point} scale={scale} compWidth={compWidth} compHeight={compHeight} />
    </OverlayDrawing>
  )
}
