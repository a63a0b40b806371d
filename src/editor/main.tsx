import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { preparePreviewWorker } from '../preview/client/worker-slot.ts'
import { registerBuiltinFonts } from '../render/content/fonts/builtin-fonts.ts'
import { installFontDiagnostic } from './inspector/text/font-console.ts'
import { applyStoredTheme } from './kit/theme/apply-theme.ts'
import { EditorPage } from './shell/boot/editor-page.tsx'

applyStoredTheme()
// Before any search among the system's fonts, which may have others of these names.
registerBuiltinFonts()
preparePreviewWorker()
installFontDiagnostic()
const root = createRoot(document.getElementById('root')!)
// The first paint waits for this script, and so shows the splash where the page before had it.
flushSync(() => root.render(<EditorPage />))
