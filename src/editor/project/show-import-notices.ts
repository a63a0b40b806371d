import { importNotices } from '../../media/import/import-notices.ts'
import { showStatusMessage } from '../services/feedback/status-message.ts'

const SHOWN_MS = 12_000

/** Tells what an imported file lacks, however it came in. Answers what ends it. */
export function showImportNotices(): () => void {
  return importNotices.subscribe(({ notice }) => notice && showStatusMessage(notice.text, 'error', SHOWN_MS))
}
