import type { Color } from '../../document/records/value-types.ts'
import { FloatingWindow } from '../kit/windows/floating-window.tsx'
import { ColorPicker } from '../properties/color/color-picker.tsx'

const WIDTH = 340
/** Of the Preferences window, and of the list of its pages. */
const OWNER = { width: 820, pages: 184 }
const GAP = 8

/** Beside the Preferences window, or over the list of its pages where there is no room. */
function firstPlace(): number {
  const left = (innerWidth - OWNER.width) / 2
  const beside = left + OWNER.width + GAP
  return beside + WIDTH <= innerWidth ? beside : Math.max(0, left + OWNER.pages - WIDTH)
}

interface SlotColorWindowProps {
  /** Of the slot. */
  label: string
  persistKey: string
  value: Color
  onChange: (color: Color) => void
  onClose: () => void
}

/** The picker for one colour of a page. */
export function SlotColorWindow({ label, persistKey, value, onChange, onClose }: SlotColorWindowProps) {
  return (
    <FloatingWindow
      title={`${label} Color`}
      width={WIDTH}
      initialX={firstPlace()}
      initialY={140}
      persistKey={persistKey}
      onClose={onClose}
    >
      <ColorPicker key={label} value={value} showOpacity={false} onChange={onChange} />
    </FloatingWindow>
  )
}
