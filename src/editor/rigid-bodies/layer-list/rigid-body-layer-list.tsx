import { useRef, useState, type PointerEvent } from 'react'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { RIGID_BODY_3D_NOTICE } from '../../../rigid-bodies/rigid-body-settings.ts'
import { capturePointer } from '../../kit/capture-pointer.ts'
import { LayerTypeIcon } from '../../kit/panel/layer-type-icon.tsx'
import { SectionNote } from '../../kit/panel/sections.tsx'
import { inLayerOrder, isAdditivePress, toggleIds } from '../layer-selection.ts'
import { Marquee } from '../marquee.tsx'
import styles from './layer-list.module.css'
import { RigidBodyLayerRow } from './rigid-body-layer-row.tsx'

interface RigidBodyLayerListProps {
  compId: string
  layers: readonly Layer[]
  excluded3D: readonly Layer[]
  selection: readonly string[]
  onSelectionChange: (ids: readonly string[]) => void
  switchesDisabled: boolean
}

/** In the page's pixels. */
interface Band {
  from: Vec2
  to: Vec2
  baseline: readonly string[]
}

function rowsBetween(list: HTMLElement, fromY: number, toY: number): string[] {
  return [...list.querySelectorAll<HTMLElement>('[data-rb-row]')].flatMap((row) => {
    const { top, bottom } = row.getBoundingClientRect()
    return bottom >= Math.min(fromY, toY) && top <= Math.max(fromY, toY) ? row.dataset['rbRow']! : []
  })
}

/** Selects by click, by a range with Shift, by toggling with Ctrl or Cmd, and by a band from empty space. */
function useRowSelection({ layers, selection, onSelectionChange }: RigidBodyLayerListProps) {
  const anchor = useRef<string | null>(null)
  const [band, setBand] = useState<Band | null>(null)
  const select = (ids: readonly string[]) => onSelectionChange(inLayerOrder(layers, ids))

  function pressRow(rowId: string, event: PointerEvent) {
    const isToggle = event.ctrlKey || event.metaKey
    const ids = layers.map(({ id }) => id)
    const ends = [ids.indexOf(anchor.current ?? ''), ids.indexOf(rowId)]
    if (event.shiftKey && !ends.includes(-1))
      return select([...(isToggle ? selection : []), ...ids.slice(Math.min(...ends), Math.max(...ends) + 1)])
    anchor.current = rowId
    select(isToggle ? toggleIds(selection, [rowId]) : [rowId])
  }
  function onPointerDown(event: PointerEvent<HTMLElement>) {
    const list = event.currentTarget
    const isOnScrollBar = event.clientX >= list.getBoundingClientRect().left + list.clientWidth
    if (event.button !== 0 || isOnScrollBar) return
    const rowId = (event.target as Element).closest('[data-rb-row]')?.getAttribute('data-rb-row')
    if (rowId) return pressRow(rowId, event)
    const from = { x: event.clientX, y: event.clientY }
    const baseline = isAdditivePress(event) ? selection : []
    select(baseline)
    setBand({ from, to: from, baseline })
    capturePointer(list, event.pointerId)
  }
  function onPointerMove({ currentTarget, clientX: x, clientY: y }: PointerEvent<HTMLElement>) {
    if (!band) return
    setBand({ ...band, to: { x, y } })
    select([...band.baseline, ...rowsBetween(currentTarget, band.from.y, y)])
  }
  const end = () => setBand(null)
  return { band, handlers: { onPointerDown, onPointerMove, onPointerUp: end, onPointerCancel: end } }
}

export function RigidBodyLayerList(props: RigidBodyLayerListProps) {
  const { compId, layers, excluded3D, selection, switchesDisabled } = props
  const { band, handlers } = useRowSelection(props)
  const selected = new Set(selection)
  return (
    <div role="tree" aria-multiselectable aria-label="Rigid body layers" className={styles.list} {...handlers}>
      {layers.map((layer) => (
        <RigidBodyLayerRow
          key={layer.id}
          compId={compId}
          layer={layer}
          selected={selected.has(layer.id)}
          switchDisabled={switchesDisabled}
        />
      ))}
      {layers.length + excluded3D.length === 0 && (
        <div className={styles.note}>
          <SectionNote>This composition has no shape, image, video, composition or null layers.</SectionNote>
        </div>
      )}
      {excluded3D.length > 0 && <RefusedLayers layers={excluded3D} />}
      {band && <Marquee from={band.from} to={band.to} position="fixed" />}
    </div>
  )
}

function RefusedLayers({ layers }: { layers: readonly Layer[] }) {
  return (
    <div data-rb-3d-refusal="" className={styles.note}>
      <SectionNote>{RIGID_BODY_3D_NOTICE}</SectionNote>
      {layers.map((layer) => (
        <div key={layer.id} className={styles.refused}>
          <LayerTypeIcon layer={layer} />
          <span className={styles.name}>{layer.name}</span>
        </div>
      ))}
    </div>
  )
}
