import { randomBytes } from 'node:crypto'
import { EDITOR_ORIGIN } from '../../bridge/app-config.ts'
import { pageScript, type PageLink } from '../bridge/page-link.ts'
import { allowsDevTools } from '../dev-tools.ts'
import { SEND_BINDING } from '../page/bridge-messages.ts'
import type { DesktopWindow, WindowListener, DesktopPlatform } from '../platform/desktop-platform.ts'
import type { DiagnosticsLog } from '../diagnostics-log.ts'
import type { PageServer } from '../web/page-server.ts'
import os from 'node:os'

export interface SessionServices {
  readonly platform: DesktopPlatform
  readonly server: PageServer
  readonly link: PageLink
  readonly log: DiagnosticsLog
  /** The last window has closed and nothing is to follow. */
  readonly onEnd: () => void
}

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
    homeFolder: os.homedir(),
    softwareRendering,
    allowsDevTools: allowsDevTools(),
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
