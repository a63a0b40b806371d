/*
 * Lays out the parameters of one effect in its card. ParameterArea derives a plan from the effect,
 * the panel's time and the search text, and then picks a layout: a panel of its own for colour
 * correction, a mode switch for corner pins, or the general form with groups, pins and font axes.
 * In the general form, groupRuns cuts the planned parameters into runs, and ParameterRows turns
 * each run into editors. The lock of the effect is passed down and disables the rows.
 */
import { useContext } from 'react'
import { isSameValue } from '../../../base/same-value.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { panelTime } from '../../properties/rows/panel-time.ts'
import { PropertySearchContext } from '../../properties/rows/property-search.ts'
import { ColorCorrectionPanel } from '../color-correction/color-correction-panel.tsx'
import { CornerPinTrackerMapping } from '../layer-kinds/corner-pin-mapping.tsx'
import { CornerPinModeRow, useCornerPinMode } from './corner-pin-rows.tsx'
import { EffectGroup } from './effect-group.tsx'
import { FontAxisGroups } from './font-axis-groups.tsx'
import { ParameterEditor } from './parameter-controls.tsx'
import styles from './parameter-controls.module.css'
import { planParameters, searchLabelsOf, type ParameterPlan, type ShownParameter } from './parameter-plan.ts'

interface AreaProps {
  layerId: string
  fxId: string
  locked: boolean
}

const FROZEN_MESH = 'Reset the mesh before changing its density because control points have been moved.'

/** The parameters of an effect, in the groups of its definition. */
export function ParameterArea({ layerId, fxId, locked }: AreaProps) {
  const query = useContext(PropertySearchContext)
  // The plan is made anew whenever the selector runs, so isSameValue is passed to compare it with
  // the one before. It is null when the effect is no longer on the layer.
  const plan = useStoreWhenOnScreen(
    (state) => {
      const effect = findActiveLayer(state.project, layerId)?.effects.find(({ id }) => id === fxId)
      return effect ? planParameters(effect, panelTime(state), query) : null
    },
    false,
    isSameValue,
  )
  const cornerPinMode = useCornerPinMode(layerId, fxId)
  if (!plan) return null
  // This check comes after the hooks above, which have to run in the same order on each render.
  if (plan.definition.id === 'color-correction') {
    return <ColorCorrectionPanel layerId={layerId} fxId={fxId} definition={plan.definition} disabled={locked} />
  }
  const area = { layerId, fxId, locked }
  // A corner pin is either set by hand, with its parameters as plain rows without groups, or
  // driven by a tracker, with the mapping in their place.
  if (cornerPinMode) {
    return (
      <>
        <CornerPinModeRow layerId={layerId} fxId={fxId} disabled={locked} mode={cornerPinMode} />
        {cornerPinMode === 'manual' ? (
          <ParameterRows {...area} plan={plan} shown={plan.shown} />
        ) : (
          <CornerPinTrackerMapping layerId={layerId} fxId={fxId} disabled={locked} />
        )}
      </>
    )
  }
  return (
    <>
      <GroupedParameters {...area} plan={plan} />
      <PinGroup {...area} plan={plan} />
      <FontAxisGroups {...area} />
    </>
  )
}

function ParameterRows({
  plan,
  shown,
  layerId,
  fxId,
  locked,
}: AreaProps & { plan: ParameterPlan; shown: readonly ShownParameter[] }) {
  // A frozen parameter is disabled even when the effect is not locked, and its title then explains
  // why. Otherwise no title is passed.
  return shown.map(({ param, min, isFrozen }) => (
    <ParameterEditor
      key={param.id}
      layerId={layerId}
      fxId={fxId}
      definition={plan.definition}
      param={param}
      min={min}
      disabled={locked || isFrozen}
      title={isFrozen ? FROZEN_MESH : undefined}
    />
  ))
}

/**
 * The group is undefined for parameters that belong to none, and shown has at least one entry
 * because groupRuns creates a run together with its first.
 */
interface Run {
  group: string | undefined
  shown: ShownParameter[]
}

/** Neighbours of the same group. */
function groupRuns(shown: readonly ShownParameter[]): Run[] {
  // Only neighbours are joined, which keeps the order of the plan: parameters of groups A, A,
  // none, A give three runs, of two, one and one.
  const runs: Run[] = []
  for (const entry of shown) {
    const last = runs.at(-1)
    // Two neighbours without a group also compare equal, so they share a run.
    if (last && last.group === entry.param.group) last.shown.push(entry)
    else runs.push({ group: entry.param.group, shown: [entry] })
  }
  return runs
}

function GroupedParameters(props: AreaProps & { plan: ParameterPlan }) {
  const { plan } = props
  return groupRuns(plan.shown).map(({ group, shown }) => {
    const rows = (
      <div className={plan.definition.id === 'particle-emitter' ? styles.wrapping : undefined}>
        <ParameterRows {...props} shown={shown} />
      </div>
    )
    // The first parameter's id serves as the key, since the same group title can head more than
    // one run. The index is never missing because a run is not empty.
    const key = shown[0]!.param.id
    // Parameters outside a group get no heading that could be folded.
    if (!group) return <div key={key}>{rows}</div>
    // A group starts open unless the definition marks it as collapsed, so one that paramGroups
    // does not mention is open too.
    const isOpenAtFirst = !plan.definition.paramGroups?.find(({ title }) => title === group)?.collapsed
    // The labels of the rows are handed to the group along with its title, so they are known even
    // apart from the rows themselves.
    const labels = shown.flatMap(({ param }) => searchLabelsOf(param, plan.definition))
    return (
      <EffectGroup key={key} {...props} part={`group:${group}`} title={group} {...{ labels, isOpenAtFirst }}>
        {rows}
      </EffectGroup>
    )
  })
}

function PinGroup({ plan, ...area }: AreaProps & { plan: ParameterPlan }) {
  if (plan.pins.length === 0) return null
  // Pins come as bare parameters, so they are given the shape that ParameterRows expects, with no
  // minimum of their own and not frozen. The lock of the effect still disables them.
  const shown = plan.pins.map((param) => ({ param, min: undefined, isFrozen: false }))
  const labels = plan.pins.map(({ name }) => name)
  return (
    <EffectGroup {...area} part="puppet:pins" title="Pins" labels={labels} isOpenAtFirst={false}>
      <ParameterRows {...area} plan={plan} shown={shown} />
    </EffectGroup>
  )
}
