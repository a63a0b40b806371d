import { randomBytes } from 'node:crypto'
import os from 'node:os'
import { EDITOR_ORIGIN } from '../../bridge/app-config.ts'
import { pageScript } from '../bridge/page-link.ts'
import { SEND_BINDING } from '../page/bridge-messages.ts'
import type { DesktopWindow, WindowListener } from '../platform/desktop-platform.ts'
import type { SessionServices } from './editor-session.ts'

export const SPLASH_PATH = '/src/host/splash/index.html'

/** Opens the window on the splash, with the bridge in each page that it will show. */
export async function openEditorWindow(
  { platform, server }: SessionServices,
  softwareRendering: boolean,
  listener: WindowListener,
): Promise<DesktopWindow> {
  const receiver = `quorvelReceive${randomBytes(8).toString('hex')}`
  const facts = {
    platform: process.platform,
    systemRamGb: os.totalmem() / 2 ** 30,
    softwareRendering,
    splashPath: SPLASH_PATH,
    receiver,
  }
  return platform.openWindow({
    address: server.enterAddress(SPLASH_PATH),
    origin: EDITOR_ORIGIN,
    port: server.port,
    pageScript: pageScript(facts),
    sendBinding: SEND_BINDING,
    receiver,
    softwareRendering,
    listener,
  })
}
