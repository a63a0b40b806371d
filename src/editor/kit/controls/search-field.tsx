import { Search, X } from 'lucide-react'
import { classNames } from '../class-names.ts'
import { isComposingKey } from '../key-events.ts'
import styles from './search-field.module.css'

interface SearchFieldProps {
  value: string
  onChange: (value: string) => void
  placeholder?: string
  ariaLabel?: string
  className?: string
  inputClassName?: string
  autoFocus?: boolean
}

/** The filter box of a list. Escape clears it first, and only then reaches the window around it. */
export function SearchField({ value, onChange, ...props }: SearchFieldProps) {
  return (
    <div className={classNames(styles.search, props.className)}>
      <Search className={styles.icon} aria-hidden />
      <input
        type="text"
        role="searchbox"
        className={classNames(styles.input, props.inputClassName)}
        value={value}
        placeholder={props.placeholder}
        aria-label={props.ariaLabel}
        autoFocus={props.autoFocus}
        autoComplete="off"
        spellCheck={false}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Escape' || value === '' || isComposingKey(event.nativeEvent)) return
          event.preventDefault()
          event.stopPropagation()
          onChange('')
        }}
      />
      {value !== '' && (
        <button type="button" className={styles.clear} aria-label="Clear search" onClick={() => onChange('')}>
          <X aria-hidden />
        </button>
      )}
    </div>
  )
}
