import type { Color } from '../../document/records/value-types.ts'
import { FloatingWindow } from '../kit/windows/floating-window.tsx'
import { ColorPicker } from '../properties/color/color-picker.tsx'

const WIDTH = 340

interface SlotColorWindowProps {
  /** Of the slot. */
  label: string
  persistKey: string
  value: Color
  onChange: (color: Color) => void
  onClose: () => void
}

/** The picker for one colour of a page, at the side of the Preferences window. */
export function SlotColorWindow({ label, persistKey, value, onChange, onClose }: SlotColorWindowProps) {
  return (
    <FloatingWindow
      title={`${label} Color`}
      width={WIDTH}
      initialX={Math.max(16, innerWidth / 2 + 260)}
      initialY={140}
      persistKey={persistKey}
      onClose={onClose}
    >
      <ColorPicker key={label} value={value} showOpacity={false} onChange={onChange} />
    </FloatingWindow>
  )
}
