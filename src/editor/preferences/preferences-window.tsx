import { useEffect, useState } from 'react'
import { onPageEvent } from '../kit/page-events.ts'
import { DialogHeader, ModalDialog } from '../kit/windows/modal-dialog.tsx'
import { findPreferencePage, PREFERENCE_PAGES, type PreferencePage } from './preference-pages.ts'
import styles from './preferences-window.module.css'

/** The settings of the whole editor. Every control writes at once, so closing loses nothing. */
export function PreferencesWindow() {
  const [isOpen, setOpen] = useState(false)
  const [page, setPage] = useState(PREFERENCE_PAGES[0]!)
  useEffect(
    () =>
      onPageEvent('quorvel:open-preferences', (detail) => {
        const asked = findPreferencePage(detail?.tab)
        if (asked) setPage(asked)
        setOpen(true)
      }),
    [],
  )
  if (!isOpen) return null
  const close = () => setOpen(false)
  const { label, title = label, subtitle, body: Body } = page
  return (
    <ModalDialog label="Preferences" className={styles.window} onClose={close} onEnter={close}>
      <div className={styles.side}>
        <h2>Preferences</h2>
        <nav aria-label="Preference sections">
          {PREFERENCE_PAGES.map((entry) => (
            <PreferenceNavItem key={entry.id} {...entry} active={entry === page} onClick={() => setPage(entry)} />
          ))}
        </nav>
      </div>
      <div className={styles.main}>
        <DialogHeader closeLabel="Close preferences" onClose={close}>
          <h2>{title}</h2>
          {subtitle && <p>{subtitle}</p>}
        </DialogHeader>
        <div className={styles.body}>
          <Body />
        </div>
      </div>
    </ModalDialog>
  )
}

interface PreferenceNavItemProps extends Pick<PreferencePage, 'icon' | 'label'> {
  active: boolean
  onClick: () => void
}

function PreferenceNavItem({ active, onClick, icon: Icon, label }: PreferenceNavItemProps) {
  return (
    <button type="button" className={styles.entry} aria-current={active ? 'page' : undefined} onClick={onClick}>
      <Icon aria-hidden />
      <span>{label}</span>
    </button>
  )
}
