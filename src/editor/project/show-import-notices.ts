import { importNotices } from '../../media/import/import-notices.ts'
import { showStatusMessage, StatusMessageStore } from '../services/feedback/status-message.ts'
import { whenUncovered } from '../services/session/boot-screen.ts'

const SHOWN_MS = 12_000
const MOST_SHOWN = 3

/** Tells what a file lacks that was imported or opened, however it came in. Answers what ends it. */
export function showImportNotices(): () => void {
  let texts: string[] = []
  let line = ''
  const show = (text: string) => {
    // The files of one drop follow each other faster than anybody reads.
    texts = StatusMessageStore.get().message?.text === line ? [...new Set([...texts, text])] : [text]
    const more = texts.length - MOST_SHOWN
    line = [...texts.slice(0, MOST_SHOWN), ...(more > 0 ? [`… and ${more} more.`] : [])].join(' ')
    showStatusMessage(line, 'error', SHOWN_MS)
  }
  return importNotices.subscribe(({ notice }) => notice && whenUncovered(() => show(notice.text)))
}
