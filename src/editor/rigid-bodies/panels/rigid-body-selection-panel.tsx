import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { RigidBodySettings } from '../../../document/records/rigid-body-types.ts'
import { isForceFieldNull, isRigidBodyCandidate } from '../../../rigid-bodies/rigid-body-settings.ts'
import { SectionNote } from '../../kit/panel/sections.tsx'
import type { ForceFieldPatch } from '../../state/actions/rigid-body-bake.ts'
import { BodySettingsPanel } from './body-settings-panel.tsx'
import { ForceFieldPanel } from './force-field-panel.tsx'
import styles from './panels.module.css'

interface RigidBodySelectionPanelProps {
  comp: Composition
  layers: readonly Layer[]
  time: number
  onPatch: (patch: Partial<RigidBodySettings>) => void
  onPatchField: (patch: ForceFieldPatch) => void
}

export function RigidBodySelectionPanel({ comp, layers, time, onPatch, onPatchField }: RigidBodySelectionPanelProps) {
  const bodies = layers.filter(isRigidBodyCandidate)
  const nulls = layers.filter(isForceFieldNull)
  if (layers.length === 0) {
    return (
      <div className={styles.hint}>
        <SectionNote>Select one or more layers to edit their rigid body settings.</SectionNote>
      </div>
    )
  }
  return (
    <>
      {bodies.length > 0 && <BodySettingsPanel layers={bodies} onPatch={onPatch} />}
      {nulls.length > 0 && <ForceFieldPanel comp={comp} layers={nulls} time={time} onPatch={onPatchField} />}
    </>
  )
}
