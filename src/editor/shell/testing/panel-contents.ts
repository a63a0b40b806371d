import type { ComponentType } from 'react'
import { PANEL_CONTENTS } from '../dock/panel-contents.ts'

/**
 * Shows other things in the panels until the answered function is called. Tests share a page, where a mocked module
 * would reach only what is loaded later, and stay for the next tests.
 */
export function replacePanelContents(contents: Partial<Record<keyof typeof PANEL_CONTENTS, ComponentType>>) {
  const shown = PANEL_CONTENTS as Record<string, unknown>
  const replaceAll = (others: object) => {
    for (const name of Object.keys(shown)) delete shown[name]
    Object.assign(shown, others)
  }
  const before = { ...shown }
  replaceAll(contents)
  return () => replaceAll(before)
}
