import {
  Anchor,
  Camera,
  Circle,
  Contrast,
  Frame,
  Hand,
  Hexagon,
  Lasso,
  MousePointer2,
  PenTool,
  Pin,
  RectangleHorizontal,
  Route,
  Square,
  Star,
  Type,
  type LucideIcon,
} from 'lucide-react'
import { useState, type FocusEvent } from 'react'
import type { LayerType } from '../../../document/records/layer-types.ts'
import { addCamera } from '../../commands/add-camera.ts'
import { classNames } from '../../kit/class-names.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { useStore } from '../../kit/use-store.ts'
import type { AddLayerOptions } from '../../state/actions/layer-creation.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import type { EditorStoreState, ToolId } from '../../state/editor-store-types.ts'
import { HoldMark } from './hold-mark.tsx'
import { MenuEntry } from './menu-entry.tsx'
import { closeTitleBarPopup, openTitleBarPopup, TitleBarPopup } from '../../services/title-bar-popup-store.ts'
import { TitleBarPopupPanel } from './title-bar-popup.tsx'
import styles from './title-bar.module.css'
import { usePressAndHold } from './use-press-and-hold.ts'

type ShapeKind = EditorStoreState['shapeToolKind']

interface HoldChoice<Id> {
  id: Id
  label: string
  icon: LucideIcon
}

const SHAPE_KINDS: readonly HoldChoice<ShapeKind>[] = [
  { id: 'rectangle', label: 'Rectangle', icon: Square },
  { id: 'ellipse', label: 'Ellipse', icon: Circle },
  { id: 'polygon', label: 'Polygon', icon: Hexagon },
  { id: 'star', label: 'Star', icon: Star },
]

interface LayerChoice extends HoldChoice<string> {
  type: LayerType
  options?: AddLayerOptions
}

const LAYER_ADD_TYPES: readonly LayerChoice[] = [
  { id: 'solid', label: 'Solid', icon: RectangleHorizontal, type: 'solid' },
  { id: 'adjustment', label: 'Adjustment', icon: Contrast, type: 'shape', options: { adjustment: true } },
  { id: 'null', label: 'Null', icon: Frame, type: 'shape', options: { nullLayer: true } },
  { id: 'camera', label: 'Camera', icon: Camera, type: 'camera' },
  { id: 'connector', label: 'Connector', icon: Route, type: 'connector' },
  { id: 'convexHull', label: 'Convex Hull', icon: Lasso, type: 'convexHull' },
]

export function ToolButtons() {
  return (
    <div role="toolbar" aria-label="Tools" className={styles.tools}>
      <ToolButton tool="select" label="Selection tool (V)" icon={MousePointer2} />
      <ToolButton tool="hand" label="Hand tool (H)" icon={Hand} />
      <ToolButton tool="anchor" label="Anchor point tool (Y)" icon={Anchor} />
      <ShapeButton />
      <ToolButton tool="pen" label="Pen tool (G)" icon={PenTool} />
      <ToolButton tool="text" label="Type tool, drag to draw a text box" icon={Type} onKeyAgain={writeInMiddle} />
      <AddLayerButton />
      <ToolButton tool="puppet" label="Puppet Pin tool (P), click a layer to add deform pins" icon={Pin} />
    </div>
  )
}

/** Without a pointer nobody can draw the box of a text. */
function writeInMiddle() {
  const { addLayer, enterTextEdit } = editorStore.getState()
  enterTextEdit(addLayer('text'))
}

interface ToolButtonProps {
  tool: ToolId
  label: string
  icon: LucideIcon
  /** What a key does on the button of the tool that is already in use. */
  onKeyAgain?: () => void
}

/** After a press of the pointer, Enter names the layer that was added instead of adding another one. */
function leaveKeysToPanels({ currentTarget }: FocusEvent<HTMLElement>) {
  if (!currentTarget.matches(':focus-visible')) currentTarget.blur()
}

function ToolButton({ tool, label, icon: Icon, onKeyAgain }: ToolButtonProps) {
  const isActive = useEditor((state) => state.activeTool === tool)
  return (
    <button
      type="button"
      className={classNames(styles.tool, isActive && styles.activeTool)}
      aria-label={label}
      aria-pressed={isActive}
      title={label}
      onFocus={leaveKeysToPanels}
      onClick={({ detail }) => {
        if (isActive && detail === 0 && onKeyAgain) onKeyAgain()
        else editorStore.getState().setActiveTool(tool)
      }}
    >
      <Icon aria-hidden />
    </button>
  )
}

interface HoldButtonProps<Choice> {
  popup: 'shape' | 'layerAdd'
  label: string
  menuLabel: string
  choices: readonly Choice[]
  chosen: Choice
  isPressed?: boolean
  onClick: () => void
  onDoubleClick?: () => void
  onChoose: (choice: Choice) => void
}

/** Does what its icon shows; held, it offers others. */
function HoldButton<Choice extends HoldChoice<string>>(props: HoldButtonProps<Choice>) {
  const { popup, label, choices, chosen, isPressed, onClick, onDoubleClick, onChoose } = props
  const isOpen = useStore(TitleBarPopup, ({ open }) => open === popup)
  const open = () => openTitleBarPopup(popup)
  const pressAndHold = usePressAndHold(() => {
    closeTitleBarPopup()
    onClick()
  }, open)
  const Icon = chosen.icon
  return (
    <span className={styles.popupOwner}>
      <button
        type="button"
        className={classNames(styles.tool, (isPressed || isOpen) && styles.activeTool)}
        aria-label={label}
        aria-pressed={isPressed}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        title={label}
        onFocus={leaveKeysToPanels}
        {...pressAndHold}
        onDoubleClick={onDoubleClick}
        onKeyDown={(event) => {
          if (event.key !== 'ArrowDown') return
          event.preventDefault()
          open()
        }}
      >
        <Icon aria-hidden />
        <HoldMark />
      </button>
      {isOpen && (
        <TitleBarPopupPanel role="menu" label={props.menuLabel}>
          {choices.map((choice) => (
            <MenuEntry
              key={choice.id}
              icon={<choice.icon />}
              label={choice.label}
              checked={choice === chosen}
              role="menuitemradio"
              choosesOnRelease
              onChoose={() => {
                closeTitleBarPopup()
                onChoose(choice)
              }}
            />
          ))}
        </TitleBarPopupPanel>
      )}
    </span>
  )
}

function addShapeOfCompSize() {
  const { project, shapeToolKind, addLayer } = editorStore.getState()
  const comp = getActiveComp(project)
  if (comp) addLayer('shape', { shapeKind: shapeToolKind, shapeSize: { x: comp.width, y: comp.height } })
}

function ShapeButton() {
  const kind = useEditor((state) => state.shapeToolKind)
  const isActive = useEditor((state) => state.activeTool === 'shape')
  const selectTool = () => editorStore.getState().setActiveTool('shape')
  return (
    <HoldButton
      popup="shape"
      label="Shape tool, hold to choose a shape"
      menuLabel="Shapes"
      choices={SHAPE_KINDS}
      chosen={SHAPE_KINDS.find(({ id }) => id === kind)!}
      isPressed={isActive}
      onClick={selectTool}
      onDoubleClick={addShapeOfCompSize}
      onChoose={({ id }) => {
        editorStore.getState().setShapeToolKind(id)
        selectTool()
      }}
    />
  )
}

function AddLayerButton() {
  const [chosen, setChosen] = useState(LAYER_ADD_TYPES[0]!)
  const add = ({ type, options }: LayerChoice) => {
    if (type === 'camera') addCamera()
    else editorStore.getState().addLayer(type, options)
  }
  return (
    <HoldButton
      popup="layerAdd"
      label="Add layer, hold to choose a layer type"
      menuLabel="Layer types"
      choices={LAYER_ADD_TYPES}
      chosen={chosen}
      onClick={() => add(chosen)}
      onChoose={(choice) => {
        setChosen(choice)
        add(choice)
      }}
    />
  )
}
