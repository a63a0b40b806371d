/*
 * Draws a gradient as a bar with a handle for each stop, and turns presses, drags, keys and typed
 * numbers into a new list of stops. The list and the selected index come in as props; an edit
 * makes a fresh list with the helpers of gradient-stops and hands it up through onChange. Stops
 * are named by their place in the list, which isn't sorted by position, so a stop that is dragged
 * past another keeps its index. Focus is moved by hand to the button of the stop concerned, since
 * keys are handled there.
 */
import { useRef, type KeyboardEvent, type PointerEvent } from 'react'
import { clamp01, toCssRgba, type Rgb } from '../../../document/color/color-conversions.ts'
import type { Gradient, GradientStop } from '../../../document/records/value-types.ts'
import { classNames } from '../../kit/class-names.ts'
import { useColorClipboardTarget } from '../../kit/clipboard/color-clipboard.ts'
import { useDragRunner } from '../../kit/drag-runner.ts'
import { ScrubField } from '../../kit/scrub-field/scrub-field.tsx'
import { SelectMenu } from '../../kit/select-menu/select-menu.tsx'
import { addStop, changeStop, moveStop, rampBackground, removeStop } from './gradient-stops.ts'
import styles from './gradient-ramp-editor.module.css'

interface GradientRampEditorProps {
  stops: Gradient
  /**
   * A place in `stops`, not a rank from left to right.
   */
  selectedIndex: number
  onSelect: (index: number) => void
  /** Given the stop to select where that changes. */
  onChange: (stops: Gradient, selectedIndex?: number) => void
}

const COLOR_SPACES = [
  { value: 'rgb', label: 'RGB' },
  { value: 'hsv', label: 'HSV' },
]
const INTERPOLATIONS = [
  { value: 'linear', label: 'Linear' },
  { value: 'ease', label: 'Ease' },
  { value: 'constant', label: 'Constant' },
]
/** Farther from the ramp than this, a stop that is let go is gone. */
const REMOVE_DISTANCE = 14
/** A press within so many pixels of a stop means that stop. */
const SAME_STOP = 2

/** Edits the stops of a gradient: click to add, drag to move, drag away to remove. */
export function GradientRampEditor(props: GradientRampEditorProps) {
  const { stops, selectedIndex, onSelect, onChange } = props
  const barRef = useRef<HTMLDivElement>(null)
  const handlesRef = useRef<HTMLDivElement>(null)
  /** Keys are then for that stop, not for the effect or layer that it belongs to. */
  const focusStop = (index: number) => handlesRef.current?.querySelectorAll('button')[index]?.focus()
  // Turns a viewport x into a position on the bar: with its left edge at 100 and a width of 200, x
  // 150 gives 0.25. An x beyond either end is clamped to 0 or 1. The bar is measured anew at each
  // call, so a scrolled or resized panel needs no care.
  const positionAt = (clientX: number) => {
    const { left, width } = barRef.current!.getBoundingClientRect()
    return clamp01((clientX - left) / width)
  }
  return (
    <div className={styles.editor}>
      <StopFields {...props} />
      <div
        ref={barRef}
        role="group"
        aria-label="Gradient ramp, click to add a stop"
        className={styles.bar}
        onPointerDown={(event) => {
          if (event.button !== 0) return
          // The second press of a double click would hide another stop under the first.
          const [from, to] = [positionAt(event.clientX - SAME_STOP), positionAt(event.clientX + SAME_STOP)]
          // Where several stops are within reach, the one latest in the list is taken; addStop
          // appends, so that is the newest.
          const present = stops.findLastIndex(({ pos }) => pos >= from && pos <= to)
          if (present >= 0) return onSelect(present)
          const added = addStop(stops, positionAt(event.clientX))
          onChange(added.stops, added.selected)
        }}
        onClick={() => focusStop(selectedIndex)}
      >
        <span className={styles.ramp} style={{ background: rampBackground(stops) }} />
        {stops.map(({ pos }, index) => (
          <i key={index} style={{ left: `${100 * clamp01(pos)}%` }} aria-hidden />
        ))}
      </div>
      <div ref={handlesRef} className={styles.handles}>
        {stops.map((stop, index) => (
          <StopHandle key={index} {...props} {...{ stop, index, barRef, positionAt, focusStop }} />
        ))}
      </div>
    </div>
  )
}

/**
 * The index field counts from 1, so 3 selects index 2, and 0 is raised to 1. Position is shown in
 * percent and stored as a fraction.
 */
function StopFields({ stops, selectedIndex, onSelect, onChange }: GradientRampEditorProps) {
  const selected = stops[selectedIndex]
  // Colour space and interpolation are kept on the stops but apply to the whole gradient: the
  // menus show those of the first stop, and setAll writes a choice to every stop so that they
  // agree.
  const [first] = stops
  const setAll = (patch: Partial<GradientStop>) => onChange(stops.map((stop) => ({ ...stop, ...patch })))
  return (
    <div className={styles.fields} onDoubleClick={(event) => event.stopPropagation()}>
      <span title="Selected stop">
        #
        <ScrubField
          label="Selected stop index"
          value={selected ? selectedIndex + 1 : 0}
          min={0}
          max={stops.length}
          perPixel={0.1}
          integer
          onChange={(value) => onSelect(Math.min(stops.length, Math.max(1, Math.round(value))) - 1)}
        />
      </span>
      <span title="Stop position">
        <ScrubField
          label="Selected stop position"
          value={Math.round(1000 * clamp01(selected?.pos ?? 0)) / 10}
          min={0}
          max={100}
          step={1}
          perPixel={0.5}
          precision={0}
          unit="%"
          onChange={(value) => onChange(moveStop(stops, selectedIndex, value / 100), selectedIndex)}
        />
      </span>
      <SelectMenu
        ariaLabel="Gradient color space"
        title="Color space"
        appearance="text"
        value={first?.colorSpace ?? 'rgb'}
        options={COLOR_SPACES}
        onChange={(colorSpace) => setAll({ colorSpace })}
      />
      <SelectMenu
        ariaLabel="Gradient interpolation"
        title="Interpolation"
        appearance="text"
        value={first?.interpolation ?? 'linear'}
        options={INTERPOLATIONS}
        onChange={(interpolation) => setAll({ interpolation })}
      />
    </div>
  )
}

interface StopHandleProps extends GradientRampEditorProps {
  stop: GradientStop
  index: number
  barRef: React.RefObject<HTMLElement | null>
  positionAt: (clientX: number) => number
  focusStop: (index: number) => void
}

function StopHandle(props: StopHandleProps) {
  const { stops, stop, index, selectedIndex, onSelect, onChange, barRef, positionAt, focusStop } = props
  const runner = useDragRunner()
  // The callback takes an Rgb, so the stop's own alpha is put back and its opacity stays as it
  // was.
  const clipboardRef = useColorClipboardTarget(stop.color, (color: Rgb) =>
    onChange(changeStop(stops, index, { color: { ...color, a: stop.color.a } }), index),
  )

  // `selected` counts in the list before the removal. Delete passes index - 1 to select the stop
  // before; for index 0 that is -1, which removeStop raises to 0. With two stops left nothing
  // happens.
  function remove(selected: number) {
    const left = removeStop(stops, index, selected)
    if (!left) return
    // Buttons are keyed by index, so a removal takes away the last one, whichever stop went. Focus
    // moves first to a button that survives: deleting index 2 of three focuses button 1.
    focusStop(left.selected)
    onChange(left.stops, left.selected)
  }
  function press(event: PointerEvent<HTMLElement>) {
    if (event.button !== 0) return
    event.stopPropagation()
    const handle = event.currentTarget
    let isRemoving = false
    function mark(isMarked: boolean) {
      isRemoving = isMarked
      handle.toggleAttribute('data-removing', isMarked)
    }
    onSelect(index)
    // These functions keep the props of the render in which the press came. Every move therefore
    // starts from the list as it was at the press, and moves don't add up.
    runner.begin(
      {
        hasBegun: () => true,
        apply({ clientX, clientY }) {
          const { top, bottom } = barRef.current!.getBoundingClientRect()
          // Height above or below the bar, negative within it. For a bar from y 100 to 120, a
          // pointer at 140 gives 20, which marks the stop, and one at 110 gives -10. Going past
          // the ends sideways doesn't count.
          const distance = Math.max(clientY - bottom, top - clientY)
          mark(stops.length > 2 && distance > REMOVE_DISTANCE)
          // A marked stop waits at its last position; bringing the pointer back near the bar
          // unmarks it and the drag goes on.
          if (!isRemoving) onChange(moveStop(stops, index, positionAt(clientX)), index)
        },
        end(outcome) {
          // A drag that ends in another way than by release removes nothing.
          if (isRemoving && outcome === 'released') remove(index)
          // Needed after a removal too, as the same button may now show the next stop.
          mark(false)
        },
      },
      event,
      handle,
    )
  }
  function takeKey(event: KeyboardEvent) {
    const step = event.shiftKey ? 0.1 : 0.01
    // A step may lead outside 0 to 1, as from 0.005 to the left; moveStop clamps it.
    const move = (pos: number) => onChange(moveStop(stops, index, pos), index)
    const actions: Record<string, () => void> = {
      Delete: () => remove(index - 1),
      Backspace: () => remove(index - 1),
      ArrowLeft: () => move(stop.pos - step),
      ArrowRight: () => move(stop.pos + step),
      Home: () => move(0),
      End: () => move(1),
    }
    const action = actions[event.key]
    if (!action) return
    event.preventDefault()
    // Also for a Delete that removes nothing because two stops are left: it mustn't reach what
    // holds the editor.
    event.stopPropagation()
    action()
  }

  return (
    <button
      ref={clipboardRef}
      type="button"
      className={classNames(styles.handle, index === selectedIndex && styles.selected)}
      aria-label={`Gradient stop ${index + 1} at ${Math.round(100 * stop.pos)}%`}
      aria-pressed={index === selectedIndex}
      style={{ left: `${100 * clamp01(stop.pos)}%` }}
      onClick={() => onSelect(index)}
      {...runner.handlers}
      onPointerDown={press}
      onKeyDown={takeKey}
    >
      <span style={{ background: toCssRgba({ ...stop.color, a: 1 }) }} />
    </button>
  )
}
