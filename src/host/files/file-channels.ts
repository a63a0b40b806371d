/*
 * Answers the page's questions about folders and files, and hands paths and addresses to the
 * desktop. Each channel pairs a payload check with its handler. Opening something tries the
 * system's program first and then falls back to showing the file in its folder; addresses go to
 * the browser.
 */
import { stat } from 'node:fs/promises'
import path from 'node:path'
import type { HostServices } from '../host-services.ts'
import type { OpenPathResult } from '../../bridge/desktop-bridge.ts'
import { anything, listOf, orNull, record, text } from '../bridge/payload-checks.ts'
import type { DesktopPlatform } from '../platform/desktop-platform.ts'
import { existingDirectory, isWritableDirectory } from './folder-tests.ts'
import { unlessSilent } from './silent-servers.ts'
import { hashFiles } from './hash-files.ts'

/** Folders, media files, and what is handed to the system. Nothing here fails a request. */
export function registerFileChannels({ channels, platform }: HostServices) {
  channels.answer('dialog:choose-directory', record({ defaultPath: orNull(text) }), async ({ defaultPath }) => {
    return platform.chooseFolder({
      title: 'Choose Folder',
      start: await unlessSilent(existingDirectory(defaultPath), null, 2000),
    })
  })
  // Only the last part of the name counts: '../a.png' is looked for as 'a.png' in `dirPath`.
  channels.answer('file:exists', record({ dirPath: text, fileName: text }), ({ dirPath, fileName }) =>
    stat(path.join(dirPath, path.basename(fileName))).then(
      () => true,
      () => false,
    ),
  )
  channels.answer('file:hash', listOf(text), hashFiles)
  channels.answer('dir:valid', text, isWritableDirectory)
  // Takes any payload, since `openOrReveal` tests it and answers `ok: false` for what is no path.
  channels.answer('shell:open-path', anything<string>, (filePath) => openOrReveal(platform, filePath))
  channels.answer('shell:open-external', text, (address) => openAddress(platform, address))
}

export async function openOrReveal(platform: DesktopPlatform, filePath: unknown): Promise<OpenPathResult> {
  if (typeof filePath !== 'string' || !filePath) return { ok: false }
  // Absolute, so that no name can pass for an option of the system's program.
  const target = path.resolve(filePath)
  // A refusal and an error count alike; either way the folder is tried next.
  if (await platform.openPath(target).catch(() => false)) return { ok: true, revealed: false }
  return platform.showInFolder(target).then(
    () => ({ ok: true, revealed: true }),
    () => ({ ok: false }),
  )
}

async function openAddress(platform: DesktopPlatform, address: string): Promise<boolean> {
  // Tested first because `new URL` throws on text that is no address. Schemes other than https are
  // refused.
  if (!URL.canParse(address) || new URL(address).protocol !== 'https:') return false
  // Passes on the parsed form, not the text as it came.
  return platform.openInBrowser(new URL(address).href).then(
    () => true,
    () => false,
  )
}
