import { SECTION_TAG_RED } from '../../kit/panel/sections.tsx'
import { useSectionSwitches } from '../layer-kinds/section-switches.tsx'
import { StrokePositionRow } from '../layer-kinds/stroke-position-row.tsx'
import { OnScreenArea } from '../../properties/rows/on-screen-area.tsx'
import { PropertyRow } from '../../properties/rows/property-row.tsx'
import { sectionKey, useExpansion } from './expansion.ts'
import { usePinnedSectionProps } from './pinned-section.ts'
import { SearchableGroup, SearchableSection } from './searchable-section.tsx'
import type { GroupPlan, RowPlan, SectionPlan } from './section-plan.ts'
import styles from './searchable-section.module.css'
import { SPECIAL_ROWS, type SpecialRowsName } from './special-rows.tsx'

const labelsOf = (rows: readonly RowPlan[]) => rows.map(({ label }) => label)

/** One of the sections above the effects. */
export function PlannedSection({ layerId, plan }: { layerId: string; plan: SectionPlan }) {
  const { title, special = [], rows, specialBelow = [], groups = [] } = plan
  const expansion = useExpansion(sectionKey(layerId, plan.id))
  const pinned = usePinnedSectionProps(layerId, plan.pinned)
  const switches = useSectionSwitches(layerId, title, plan.switches)
  const searchLabels = [
    ...[...special, ...specialBelow].flatMap((name) => SPECIAL_ROWS[name].labels),
    ...labelsOf(rows),
    ...groups.flatMap((group) => labelsOf(group.rows)),
  ]
  return (
    <SearchableSection
      title={title}
      color={SECTION_TAG_RED}
      searchLabels={searchLabels}
      headerExtra={switches?.header}
      dimmed={switches?.isDimmed}
      {...expansion}
      {...pinned}
    >
      <OnScreenArea
        inert={switches?.isInert}
        aria-disabled={switches?.isInert || undefined}
        className={styles.rows}
        // What is edited here is the layer: keys go on acting on what is selected.
        data-scope-neutral=""
      >
        <SpecialRows layerId={layerId} names={special} />
        <Rows layerId={layerId} rows={rows} />
        <SpecialRows layerId={layerId} names={specialBelow} />
        {groups.map((group) => (
          <PlannedGroup key={group.id} layerId={layerId} plan={group} />
        ))}
      </OnScreenArea>
    </SearchableSection>
  )
}

function SpecialRows({ layerId, names }: { layerId: string; names: readonly SpecialRowsName[] }) {
  return names.map((name) => {
    const { Rows } = SPECIAL_ROWS[name]
    return <Rows key={name} layerId={layerId} />
  })
}

function PlannedGroup({ layerId, plan }: { layerId: string; plan: GroupPlan }) {
  const expansion = useExpansion(sectionKey(layerId, plan.id), !plan.isClosedAtFirst)
  return (
    <SearchableGroup title={plan.title} searchLabels={labelsOf(plan.rows)} {...expansion}>
      <Rows layerId={layerId} rows={plan.rows} />
    </SearchableGroup>
  )
}

function Rows({ layerId, rows }: { layerId: string; rows: readonly RowPlan[] }) {
  return rows.map((row) => {
    const Row = row.path === 'props.shape.strokePosition' ? StrokePositionRow : PropertyRow
    return <Row key={row.path} layerId={layerId} {...row} />
  })
}
