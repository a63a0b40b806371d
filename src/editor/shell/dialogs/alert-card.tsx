import { TriangleAlert, X } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, type ReactNode } from 'react'
import { BUTTON_CLASS, DANGER_BUTTON_CLASS, ICON_BUTTON_CLASS, PRIMARY_BUTTON_CLASS } from '../../kit/button-classes.ts'
import { useFocusReturn } from '../../kit/focus-return.ts'
import { useModalWindow } from '../../kit/use-modal-window.ts'
import { keepFocusWithin } from '../../kit/windows/focus-trap.ts'
import { ModalBackdrop } from '../../kit/windows/modal-backdrop.tsx'
import styles from './dialogs.module.css'

interface AlertButton {
  label: string
  look?: 'plain' | 'primary' | 'danger'
  hasFocus?: boolean
  isDisabled?: boolean
  onChoose: () => void
}

interface AlertCardProps {
  title: string
  /** Accessible name, when it isn't the title. */
  label?: string
  isDanger?: boolean
  children: ReactNode
  buttons: readonly AlertButton[]
  /** The close button, Escape and a click beside the card. */
  onCancel: () => void
  /** Enter, while no button has the focus. */
  onEnter?: () => void
}

const LOOKS = { plain: BUTTON_CLASS, primary: PRIMARY_BUTTON_CLASS, danger: DANGER_BUTTON_CLASS }

/** The one shown last gets the keys, before any window beneath. */
const openCards: HTMLElement[] = []

/** The frame of every question and message of the application. */
export function AlertCard({ title, label = title, isDanger, children, buttons, onCancel, onEnter }: AlertCardProps) {
  useModalWindow()
  const cardRef = useRef<HTMLDivElement>(null)
  useFocusReturn(cardRef)
  const takeKey = useEffectEvent((event: KeyboardEvent) => {
    if (event.key === 'Tab') return keepFocusWithin(cardRef.current!, event)
    // The press that brought the question up must not answer it by being held.
    if (event.key === 'Enter' && event.repeat) return event.preventDefault()
    const isOnButton = event.target instanceof HTMLButtonElement
    const run = event.key === 'Escape' ? onCancel : event.key === 'Enter' && !isOnButton ? onEnter : undefined
    if (!run) return
    event.preventDefault()
    event.stopPropagation()
    run()
  })
  useEffect(() => {
    const card = cardRef.current!
    openCards.push(card)
    const listen = (event: KeyboardEvent) => openCards.at(-1) === card && takeKey(event)
    window.addEventListener('keydown', listen, { capture: true })
    return () => {
      window.removeEventListener('keydown', listen, { capture: true })
      openCards.splice(openCards.indexOf(card), 1)
    }
  }, [])
  return (
    <ModalBackdrop onCancel={onCancel}>
      <div ref={cardRef} role="alertdialog" aria-modal aria-label={label} className={styles.card} data-takes-escape="">
        <div className={styles.header}>
          <TriangleAlert className={isDanger ? styles.danger : styles.notice} aria-hidden />
          <h2>{title}</h2>
          <button type="button" className={ICON_BUTTON_CLASS} aria-label="Close dialog" onClick={onCancel}>
            <X aria-hidden />
          </button>
        </div>
        <div className={styles.message}>{children}</div>
        <div className={styles.buttons}>
          {buttons.map(({ label: text, look = 'plain', hasFocus, isDisabled, onChoose }) => (
            <button
              key={text}
              type="button"
              className={LOOKS[look]}
              autoFocus={hasFocus}
              disabled={isDisabled}
              onClick={onChoose}
            >
              {text}
            </button>
          ))}
        </div>
      </div>
    </ModalBackdrop>
  )
}
