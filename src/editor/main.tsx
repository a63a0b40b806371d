import { createRoot } from 'react-dom/client'
import { preparePreviewWorker } from '../preview/client/worker-slot.ts'
import { installFontDiagnostic } from './inspector/text/font-console.ts'
import { applyStoredTheme } from './kit/theme/apply-theme.ts'
import { EditorPage } from './shell/boot/editor-page.tsx'

applyStoredTheme()
preparePreviewWorker()
installFontDiagnostic()
createRoot(document.getElementById('root')!).render(<EditorPage />)
