import { createRoot } from 'react-dom/client'
import { preparePreviewWorker } from '../preview/host/worker-slot.ts'
import { applyStoredTheme } from './kit/theme/apply-theme.ts'
import { EditorPage } from './shell/boot/editor-page.tsx'

applyStoredTheme()
preparePreviewWorker()
createRoot(document.getElementById('root')!).render(<EditorPage />)
