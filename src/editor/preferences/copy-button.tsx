import { Check, Copy } from 'lucide-react'
import { useEffect, useState } from 'react'
import { BUTTON_CLASS, ICON_BUTTON_CLASS } from '../kit/button-classes.ts'

const CONFIRM_MS = 1500

interface CopyButtonProps {
  label: string
  value: string
  /** Shows "Copy" beside the icon. */
  hasText?: boolean
}

export function CopyButton({ label, value, hasText = false }: CopyButtonProps) {
  const [copiedAt, setCopiedAt] = useState<number | null>(null)
  useEffect(() => {
    if (copiedAt === null) return
    const timer = setTimeout(() => setCopiedAt(null), CONFIRM_MS)
    return () => clearTimeout(timer)
  }, [copiedAt])
  const isCopied = copiedAt !== null
  return (
    <button
      type="button"
      className={hasText ? BUTTON_CLASS : ICON_BUTTON_CLASS}
      aria-label={label}
      title={label}
      onClick={({ timeStamp }) =>
        void navigator.clipboard.writeText(value).then(
          () => setCopiedAt(timeStamp),
          () => {},
        )
      }
    >
      {isCopied ? <Check aria-hidden /> : <Copy aria-hidden />}
      {hasText && (isCopied ? 'Copied' : 'Copy')}
      <span className="visually-hidden" aria-live="polite">
        {isCopied && 'Copied'}
      </span>
    </button>
  )
}
