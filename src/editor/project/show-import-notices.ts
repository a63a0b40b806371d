import { importNotices } from '../../media/import/import-notices.ts'
import { showStatusMessage, StatusMessageStore } from '../services/feedback/status-message.ts'

const SHOWN_MS = 12_000
const MOST_SHOWN = 3

/** Tells what an imported file lacks, however it came in. Answers what ends it. */
export function showImportNotices(): () => void {
  let texts: string[] = []
  let line = ''
  return importNotices.subscribe(({ notice }) => {
    if (!notice) return
    // The files of one drop follow each other faster than anybody reads.
    texts = StatusMessageStore.get().message?.text === line ? [...new Set([...texts, notice.text])] : [notice.text]
    const more = texts.length - MOST_SHOWN
    line = [...texts.slice(0, MOST_SHOWN), ...(more > 0 ? [`… and ${more} more.`] : [])].join(' ')
    showStatusMessage(line, 'error', SHOWN_MS)
  })
}
