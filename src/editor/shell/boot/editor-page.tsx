import { lazy, Suspense } from 'react'
import { SplashScreen } from '../splash/splash-screen.tsx'
import { StartErrorBoundary } from './start-error-boundary.tsx'

const Editor = lazy(async () => {
  const [{ Editor: root }, catalogue, space, text, formulas, sound, project] = await Promise.all([
    import('./editor-root.tsx'),
    import('../../../render/effects/catalogue/builtin-effects.ts'),
    import('../../../document/layers/spatial-evaluation.ts'),
    import('../../../render/content/text/text-frame.ts'),
    import('../../../formulas/install-formulas.ts'),
    import('../../../sound/audio-analysis.ts'),
    import('../../state/page-evaluation.ts'),
  ])
  catalogue.installEffectCatalogue()
  space.installSpatialEvaluation()
  text.installTextFrames()
  formulas.installFormulas()
  sound.installAudioAnalysis()
  project.followOpenProject()
  return { default: root }
})

export function EditorPage() {
  return (
    <StartErrorBoundary>
      <Suspense fallback={<SplashScreen label="Loading Application" />}>
        <Editor />
      </Suspense>
    </StartErrorBoundary>
  )
}
