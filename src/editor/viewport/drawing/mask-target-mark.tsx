import { useMemo } from 'react'
import { layerBox } from '../../../document/layers/layer-bounds.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { useStore } from '../../kit/use-store.ts'
import { LabelColorOverrides, layerLabelColor } from '../../state/label-colors.ts'
import { CornerBrackets } from '../corner-brackets.tsx'
import { useActiveComp } from '../use-active-comp.ts'

interface MaskTargetMarkProps {
  scale: number
  /** The layer that the tool would give a mask now. */
  findLayer: (comp: Composition, selectedIds: readonly string[], time: number) => Layer | null
}

/** Marks the layer that drawing would give a mask. */
export function MaskTargetMark({ scale, findLayer }: MaskTargetMarkProps) {
  const comp = useActiveComp((active) => active)
  const time = useEditor(({ currentTime }) => currentTime)
  const selectedIds = useEditor(({ selectedLayerIds }) => selectedLayerIds)
  const { colors } = useStore(LabelColorOverrides)
  const project = useEditor((state) => state.project)
  const target = findLayer(comp, selectedIds, time)
  const box = useMemo(() => target && layerBox(comp, project, target, time), [comp, project, target, time])
  if (!box) return null
  return (
    <CornerBrackets corners={box.outline ?? box.corners} color={layerLabelColor(box.layer, colors)} scale={scale} />
  )
}
