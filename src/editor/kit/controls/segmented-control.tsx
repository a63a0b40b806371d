import { useLayoutEffect, useRef, type MouseEventHandler, type ReactNode } from 'react'
import { useChoiceKeys } from '../choice-keys.ts'
import { classNames } from '../class-names.ts'
import styles from './segmented-control.module.css'

interface SegmentedOption<Value extends string = string> {
  value: Value
  label: ReactNode
  ariaLabel?: string
  title?: string
  disabled?: boolean
}

interface SegmentedControlProps<Value extends string> {
  /** Nothing is chosen when no option has it. */
  value: Value | null
  options: readonly SegmentedOption<Value>[]
  onChange: (value: Value) => void
  ariaLabel: string
  size?: 'sm' | 'md'
  as?: 'radiogroup' | 'tablist'
  disabled?: boolean
  className?: string
  onMouseDown?: MouseEventHandler
}

/** A row of buttons of which one is chosen, with a highlight that slides to it. */
export function SegmentedControl<Value extends string>(props: SegmentedControlProps<Value>) {
  const { value, options, onChange, size = 'sm', as = 'radiogroup', disabled = false } = props
  const groupRef = useRef<HTMLDivElement>(null)
  const highlightRef = useRef<HTMLSpanElement>(null)
  const choiceKeys = useChoiceKeys()
  const isTabs = as === 'tablist'

  useLayoutEffect(() => {
    const group = groupRef.current!
    const place = () => placeHighlight(highlightRef.current!, group.querySelector('[data-chosen]'))
    place()
    const observer = new ResizeObserver(place)
    for (const element of [group, ...group.querySelectorAll('button')]) observer.observe(element)
    return () => observer.disconnect()
  }, [value, options.length])

  return (
    <div
      ref={groupRef}
      role={as}
      aria-label={props.ariaLabel}
      className={classNames(styles.group, styles[size], props.className)}
      onMouseDown={props.onMouseDown}
      {...choiceKeys}
    >
      <span ref={highlightRef} className={styles.highlight} data-shown="false" aria-hidden />
      {options.map((option) => {
        const isChosen = option.value === value
        return (
          <button
            key={option.value}
            type="button"
            role={isTabs ? 'tab' : 'radio'}
            aria-selected={isTabs ? isChosen : undefined}
            aria-checked={isTabs ? undefined : isChosen}
            aria-label={option.ariaLabel}
            title={option.title}
            disabled={disabled || option.disabled}
            data-chosen={isChosen || undefined}
            className={styles.option}
            onClick={() => onChange(option.value)}
          >
            {option.label}
          </button>
        )
      })}
    </div>
  )
}

/** Slides from the option chosen before; appears in place when there was none. */
function placeHighlight(highlight: HTMLElement, chosen: HTMLElement | null) {
  const appears = highlight.dataset['shown'] === 'false'
  highlight.dataset['shown'] = String(chosen !== null)
  if (!chosen) return
  // Offsets are whole pixels, which segments needn't be.
  const { left, width } = chosen.getBoundingClientRect()
  if (appears) highlight.style.transition = 'none'
  highlight.style.transform = `translateX(${left - highlight.parentElement!.getBoundingClientRect().left}px)`
  highlight.style.width = `${width}px`
  if (!appears) return
  // Measuring makes the browser take the new place before transitions are on again.
  highlight.getBoundingClientRect()
  highlight.style.transition = ''
}
