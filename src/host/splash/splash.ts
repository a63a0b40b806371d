/*
 * Fills the start-up screen with a random tip and the version, then lets the host's status
 * messages drive its label and bar.
 */
import { APP_VERSION } from '../../bridge/app-config.ts'
import type { SplashStatus } from '../../bridge/desktop-bridge.ts'
import { FIRST_SPLASH_TIPS } from '../../bridge/splash-tips.ts'

const element = (id: string) => document.getElementById(id)!

/** Label and bar follow what the host says. Without a number the bar sweeps. */
function showStatus({ label, progress }: SplashStatus) {
  const fill = element('fill')
  if (label) element('label').textContent = label
  fill.classList.toggle('splash-sweep', typeof progress !== 'number')
  // A fraction is kept within 0 and 1: 0.4 gives 40%, 1.7 gives 100%. The empty string removes the
  // inline width.
  fill.style.width = typeof progress === 'number' ? `${Math.min(1, Math.max(0, progress)) * 100}%` : ''
}

element('tip').textContent = FIRST_SPLASH_TIPS[Math.floor(Math.random() * FIRST_SPLASH_TIPS.length)]!
element('version').textContent = APP_VERSION
element('version').ariaLabel = `Version ${APP_VERSION}`
globalThis.quorvelSplash?.onStatus(showStatus)
