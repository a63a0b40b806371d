import { Link, Unlink } from 'lucide-react'
import { useRef } from 'react'
import { propertyUnit } from '../../../document/records/property-paths.ts'
import type { AxisName } from '../../../document/records/property-types.ts'
import { isVec2, isVec3 } from '../../../document/records/value-predicates.ts'
import type { Vec3, Vector } from '../../../document/records/value-types.ts'
import { interpolateKeyframesForPath } from '../../../document/evaluation/keyframe-interpolation.ts'
import { classNames } from '../../kit/class-names.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import type { ScrubChangeSource } from '../../kit/scrub-field/number-field.tsx'
import { ScrubField } from '../../kit/scrub-field/scrub-field.tsx'
import { valueStateIconClass } from '../../kit/scrub-field/value-state.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { editorStore, type EditorState } from '../../state/editor-store.ts'
import { getPropertyAtPath } from '../../state/properties/property-access.ts'
import { isScaleLinked } from '../../state/scale-links.ts'
import { setLinkedAxis2D, setLinkedAxis3D } from '../../state/properties/linked-axes.ts'
import { panelTime } from './panel-time.ts'
import styles from './property-row.module.css'
import type { PropertyRowProps, ValueEditorProps } from './row-types.ts'

function isLinked(state: EditorState, { layerId, path, ratioLock, linkParamPath }: PropertyRowProps): boolean {
  if (!linkParamPath) return ratioLock === true && isScaleLinked(state, layerId, path)
  const layer = findActiveLayer(state.project, layerId)
  const property = layer && getPropertyAtPath(layer, linkParamPath)
  return !!property && (interpolateKeyframesForPath(property, panelTime(state), linkParamPath) as number) > 0.5
}

/** A field for each axis, with the button that links them. */
export function VectorFields({ row, reading, commit }: ValueEditorProps) {
  const linked = useStoreWhenOnScreen((state) => isLinked(state, row))
  const editAxis = useAxisEdits({ row, reading, commit }, linked)
  const shown = reading.displayedValue as Vector
  const raw = reading.rawValue as Vector
  const isSpatial = isVec3(raw)
  const field = (axis: AxisName) => (
    <ScrubField
      label={`${row.label} ${axis.toUpperCase()}`}
      value={(shown as Vec3)[axis] ?? 0}
      rawValue={(raw as Vec3)[axis]}
      min={row.min}
      max={row.max}
      perPixel={row.perPixel}
      unit={row.unit ?? propertyUnit(row.path)}
      animated={reading.isKeyed}
      hasModifiers={reading.hasModifiers}
      graphHighlight={row.curveColors?.[axis]}
      onChange={(value, source) => editAxis(axis, value, source)}
    />
  )
  const hasLink = row.ratioLock || (row.linkParamPath !== undefined && !isSpatial)
  const link = hasLink ? (
    <LinkButton row={row} reading={reading} isLinked={linked} axes={isSpatial ? 'X/Y/Z' : 'X/Y'} />
  ) : (
    <LinkPlace />
  )
  return (
    <span className={styles.values} data-property-values={isSpatial ? '3' : '2'}>
      {isSpatial && link}
      {field('x')}
      {!isSpatial && link}
      {field('y')}
      {isSpatial && field('z')}
    </span>
  )
}

export function LinkPlace() {
  return <span className={styles.place} data-property-link="" aria-hidden />
}

/** The edit of one axis, which takes the others along while they are linked. */
function useAxisEdits({ row, reading, commit }: ValueEditorProps, linked: boolean) {
  // Kept while the row lives, so that axes dragged to zero find their proportions again.
  const ratio2D = useRef<number | null>(null)
  const ratio3D = useRef<Vec3 | null>(null)
  return (axis: AxisName, number: number, source: ScrubChangeSource) => {
    const raw = reading.rawValue
    if (row.linkParamPath && linked) commit({ x: number, y: number }, source)
    else if (!linked) commit({ ...(raw as Vector), [axis]: number }, source, axis)
    else if (isVec3(raw)) {
      const { value, ratio } = setLinkedAxis3D(axis, number, raw, ratio3D.current)
      ratio3D.current = ratio
      commit(value, source)
    } else if (isVec2(raw) && axis !== 'z') {
      const { value, ratio } = setLinkedAxis2D(axis, number, raw, ratio2D.current)
      ratio2D.current = ratio
      commit(value, source)
    }
  }
}

interface LinkButtonProps extends Omit<ValueEditorProps, 'commit'> {
  isLinked: boolean
  axes: string
}

function LinkButton({ row, reading, isLinked: linked, axes }: LinkButtonProps) {
  const { label, linkParamPath } = row
  const name = linkParamPath
    ? `${linked ? 'Disable' : 'Enable'} uniform ${label}`
    : `${linked ? 'Unlink' : 'Link'} ${label} ${axes} ratio`
  const uniformTitle = linked ? 'Uniform, click to scale X/Y independently' : 'Independent, click to scale X/Y together'
  const ratioTitle = linked ? `Ratio locked, click to unlink ${axes}` : `Ratio unlocked, click to link ${axes}`
  function toggle() {
    const { currentTime, setPropertyValue, toggleScaleLink } = editorStore.getState()
    if (linkParamPath) setPropertyValue(row.layerId, linkParamPath, linked ? 0 : 1, currentTime)
    else toggleScaleLink(row.layerId, row.path)
  }
  const Icon = linked ? Link : Unlink
  return (
    <button
      type="button"
      className={classNames(styles.link, valueStateIconClass(reading.isKeyed, reading.hasModifiers))}
      data-property-link=""
      aria-pressed={linked}
      aria-label={name}
      title={linkParamPath ? uniformTitle : ratioTitle}
      disabled={row.disabled}
      onClick={toggle}
    >
      <Icon aria-hidden />
    </button>
  )
}
