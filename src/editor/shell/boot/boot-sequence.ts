import { useEffect } from 'react'

const FONT_BUDGET_MS = 4000

let startup: Promise<void> | undefined

/** Brings the page from its first paint to a usable editor, once, and then has the host show the window. */
export function runStartup(): Promise<void> {
  return (startup ??= start())
}

async function start() {
  const bridge = globalThis.quorvel
  bridge?.splashStatus('Loading Fonts and Checking Startup', 0.2)
  try {
    await withTimeout(document.fonts.ready, 'font loading', FONT_BUDGET_MS)
  } catch {
    // The system's fonts stand in.
  }
  bridge?.splashStatus('Finishing Startup', 1)
  bridge?.bootDone()
}

/** Settles like the promise, or rejects when the budget runs out first. */
export function withTimeout<Result>(promise: Promise<Result>, label: string, budgetMs: number): Promise<Result> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error(`[boot] ${label} exceeded its ${budgetMs}ms budget`)), budgetMs)
    promise.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}

export function useAppBoot() {
  useEffect(() => void runStartup(), [])
}
