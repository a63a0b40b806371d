import { useEffect, useState } from 'react'
import { createStore } from '../../../base/observable-store.ts'
import { APP_NAME, APP_VERSION } from '../../../bridge/app-config.ts'
import { classNames } from '../../kit/class-names.ts'
import { useStore } from '../../kit/use-store.ts'
import { SPLASH_TIPS } from './splash-tips.ts'

/** One for the life of the page, so that a screen that follows another looks like the same. */
const chosen = createStore<{ tip: string | null }>({ tip: null })

function chooseTip() {
  if (chosen.get().tip === null) chosen.set({ tip: SPLASH_TIPS[Math.floor(Math.random() * SPLASH_TIPS.length)]! })
}

interface SplashScreenProps {
  label: string
  /** 0 to 1; null when unknown. */
  progress?: number | null
}

/** Covers the page. Its classes are those of public/splash-card.css, with which the host's first page is drawn too. */
export function SplashScreen({ label, progress = null }: SplashScreenProps) {
  const { tip } = useStore(chosen)
  const [isTipNew] = useState(tip === null)
  useEffect(chooseTip, [])
  const wordmarks = (
    <div className="splash-group">
      {Array.from({ length: 6 }, (_, index) => (
        <i key={index} />
      ))}
    </div>
  )
  return (
    <div className="splash" role="status" aria-live="polite" aria-busy>
      <div className="splash-card">
        <img className="splash-banner" src="/splash-banner.jpg" alt="" fetchPriority="high" />
        <div className="splash-body">
          <span className="visually-hidden">{APP_NAME}</span>
          <div className="splash-lockup" aria-hidden>
            <i className="splash-mark" />
            <i className="splash-wordmark" />
          </div>
          <p className="splash-label">{label}</p>
          <div className="splash-track">
            {progress === null ? (
              <div className="splash-fill splash-sweep" />
            ) : (
              <div
                className="splash-fill"
                style={{
                  width: `${100 * Math.min(1, Math.max(0, progress))}%`,
                  transition: progress >= 1 ? 'none' : undefined,
                }}
              />
            )}
          </div>
          <p className={classNames('splash-tip', tip !== null && isTipNew && 'splash-fade')} aria-hidden>
            {tip && (
              <>
                <b>Did you know?</b> {tip}
              </>
            )}
          </p>
          <div className="splash-marquee" aria-hidden>
            {wordmarks}
            {wordmarks}
          </div>
          <p className="splash-version" aria-label={`Version ${APP_VERSION}`}>
            {APP_VERSION}
          </p>
        </div>
      </div>
    </div>
  )
}
