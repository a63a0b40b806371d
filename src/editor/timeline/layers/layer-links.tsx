import { Pipette } from 'lucide-react'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isConnectorOrHull } from '../../../document/records/value-predicates.ts'
import { classNames } from '../../kit/class-names.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { LayerTypeIcon } from '../../kit/panel/layer-type-icon.tsx'
import { ToggleIconButton } from '../../kit/panel/toggle-icon-button.tsx'
import { findActiveLayer, getActiveComp, wouldMatteCycle } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import cells from '../label-cells.module.css'
import { LABEL_COLUMN_ICONS } from '../label-column-icons.ts'
import type { LinkMode } from '../layer-row-types.ts'
import { rowTargets } from './layer-facts.ts'
import { chooseParent, parentLabel, parentOptions, parentValue } from './layer-parenting.tsx'
import type { LinkOption } from './link-options.ts'
import styles from './layer-row.module.css'
import { LinkPicker } from './link-picker.tsx'

/** The last cells of a row: the layer that this one follows, or the one that cuts it out. */
export function LayerLinks({ layer, linkMode }: { layer: Layer; linkMode: LinkMode }) {
  return linkMode === 'parent' ? <ParentLink layer={layer} /> : <StencilLink layer={layer} />
}

interface PickButtonProps {
  layer: Layer
  kind: 'parent' | 'matte'
  noun: 'parent' | 'stencil'
  /** Why there is nothing to pick. */
  unavailable?: string
}

function PickButton({ layer, kind, noun, unavailable }: PickButtonProps) {
  const isPicking = useStoreWhenOnScreen(
    ({ parentPickLayerId, parentPickKind }) => parentPickLayerId === layer.id && parentPickKind === kind,
  )
  const { startParentPick, cancelParentPick } = editorStore.getState()
  const title = isPicking ? `Click a layer to set as ${noun}, right-click to cancel` : `Pick ${noun} from layer list`
  return (
    <span className={classNames(cells.pick, isPicking && styles.picking)} data-pick-trigger="">
      <ToggleIconButton
        on={isPicking}
        offIcon={<Pipette aria-hidden />}
        label={isPicking ? `Cancel ${noun} pick` : `Pick a ${noun} for ${layer.name} from the layer list`}
        title={unavailable ?? title}
        disabled={unavailable !== undefined}
        onClick={() => (isPicking ? cancelParentPick() : startParentPick(layer.id, kind))}
      >
        <Pipette aria-hidden />
      </ToggleIconButton>
    </span>
  )
}

const NO_PARENT =
  "Parent, unavailable: this layer's geometry is generated in composition space, so no transform (its own or a parent's) moves it"
const PARENT =
  'Parent (video layers with tracked motion follow their stabilized transform and also list their trackers)'

/** The list opens with the document as it is then. */
function optionsNow(list: (comp: NonNullable<ReturnType<typeof getActiveComp>>, layer: Layer) => LinkOption[]) {
  return (layer: Layer) => () => {
    const comp = getActiveComp(editorStore.getState().project)
    return comp ? list(comp, layer) : []
  }
}

const parentsOf = optionsNow(parentOptions)

function ParentLink({ layer }: { layer: Layer }) {
  const unavailable = isConnectorOrHull(layer) ? NO_PARENT : undefined
  const label = useStoreWhenOnScreen((state) => parentLabel(layer, findActiveLayer(state.project, layer.parentId)))
  return (
    <>
      <PickButton layer={layer} kind="parent" noun="parent" {...(unavailable && { unavailable })} />
      <span className={cells.link}>
        <LinkPicker
          value={parentValue(layer)}
          options={parentsOf(layer)}
          selectedLabel={label}
          placeholder="None"
          label={`Parent layer for ${layer.name}`}
          title={unavailable ?? PARENT}
          disabled={unavailable !== undefined}
          onChange={(value) => chooseParent(layer.id, value)}
        />
      </span>
    </>
  )
}

/** Every layer that can cut out this one without being cut out by it in the end. */
const stencilsOf = optionsNow((comp, layer) =>
  comp.layers
    .filter(({ id }) => !wouldMatteCycle(comp, layer.id, id))
    .map((stencil) => ({ value: stencil.id, label: stencil.name, icon: <LayerTypeIcon layer={stencil} /> })),
)

function StencilLink({ layer }: { layer: Layer }) {
  const { id, name, matteLayerId } = layer
  const label = useStoreWhenOnScreen((state) => findActiveLayer(state.project, matteLayerId)?.name ?? '')
  const { setLayersMatte, updateLayer } = editorStore.getState()
  const isLuma = layer.matteSource === 'luma'
  const { invertStencil: Invert, lumaStencil: Luma } = LABEL_COLUMN_ICONS
  return (
    <>
      <PickButton layer={layer} kind="matte" noun="stencil" />
      <span className={cells.link}>
        <LinkPicker
          value={matteLayerId ?? ''}
          options={stencilsOf(layer)}
          selectedLabel={label}
          placeholder="No Stencil"
          label={`Stencil layer for ${name}`}
          title="Stencil"
          onChange={(value) => setLayersMatte(rowTargets(id, editorStore.getState()), value || null)}
        />
      </span>
      <ToggleIconButton
        on={layer.matteInverted ?? false}
        label={`Invert stencil for ${name}`}
        title="Invert stencil"
        disabled={!matteLayerId}
        onClick={() => updateLayer(id, (target) => (target.matteInverted = !layer.matteInverted))}
      >
        <Invert aria-hidden />
      </ToggleIconButton>
      <ToggleIconButton
        on={isLuma}
        label={`Use luma stencil for ${name}`}
        title={`Stencil source: ${isLuma ? 'Luma, click to use Alpha' : 'Alpha, click to use Luma'}`}
        disabled={!matteLayerId}
        onClick={() => updateLayer(id, (target) => (target.matteSource = isLuma ? 'alpha' : 'luma'))}
      >
        <Luma aria-hidden />
      </ToggleIconButton>
    </>
  )
}
