import { createRoot } from 'react-dom/client'
import { applyStoredTheme } from './kit/theme/apply-theme.ts'
import { EditorPage } from './shell/boot/editor-page.tsx'

applyStoredTheme()
createRoot(document.getElementById('root')!).render(<EditorPage />)
