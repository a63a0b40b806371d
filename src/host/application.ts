import path from 'node:path'
import { EDITOR_ORIGIN } from '../bridge/app-config.ts'
import { ChannelRegistry } from './bridge/channel-registry.ts'
import { PageLink } from './bridge/page-link.ts'
import { registerDiagnosticsChannels } from './diagnostics-channels.ts'
import { DiagnosticsLog } from './diagnostics-log.ts'
import { startDiscordPresence } from './discord/discord-service.ts'
import { registerFileChannels } from './files/file-channels.ts'
import { registerFontChannels } from './files/fonts.ts'
import { registerPresetChannels } from './files/presets.ts'
import { registerProjectChannels } from './files/project-channels.ts'
import { registerRenderChannels } from './files/render-channels.ts'
import { registerGpuMemoryChannel } from './gpu-memory.ts'
import type { HostServices } from './host-services.ts'
import { registerMcpIpc } from './mcp/mcp-channels.ts'
import { registerOpticalFlowIpc } from './optical-flow/flow-channels.ts'
import { ChromiumPlatform } from './platform/chromium/chromium-platform.ts'
import { EditorSession } from './session/editor-session.ts'
import { registerSessionChannels } from './session/session-channels.ts'
import { becomeOnlyInstance, type LaunchRequest } from './single-instance.ts'
import { makeUserFolder, settleProfile, userFolders } from './user-folders.ts'
import { PageServer } from './web/page-server.ts'

/** A save to a slow disk is finished. */
const QUIT_BUDGET_MS = 20_000

/** Runs the desktop application until its window closes. A further start hands its project over and ends at once. */
export async function runApplication(request: LaunchRequest, pageRoot: string): Promise<void> {
  const browser = process.env['CHROMIUM'] ?? ''
  const folders = userFolders(browser)
  const early: LaunchRequest[] = []
  let takeLaunch = (launch: LaunchRequest) => void early.push(launch)
  const lock = await becomeOnlyInstance(folders.userData, request, (launch) => takeLaunch(launch))
  if (!lock) {
    console.log('Quorvel is already open, and comes to the front.')
    return
  }

  const browserProfile = await settleProfile(folders)
  makeUserFolder(browserProfile)
  const extraSwitches = (process.env['QUORVEL_BROWSER_SWITCHES'] ?? '').split(' ').filter(Boolean)
  const platform = new ChromiumPlatform({ executable: browser, profile: browserProfile, extraSwitches })
  const usesDevServer = request.args.includes('--dev-server')
  const server = new PageServer({
    root: pageRoot,
    origin: EDITOR_ORIGIN,
    usesDevServer,
    browserProfile,
  })
  await server.listen()

  const log = new DiagnosticsLog(folders.logs)
  // One failed request, or a window that closes in the middle of something, must not end the whole application.
  const logUnexpected = (error: unknown) => void log.append(`unexpected: ${String((error as Error)?.stack ?? error)}`)
  process.on('unhandledRejection', logUnexpected)
  process.on('uncaughtException', logUnexpected)
  const channels = new ChannelRegistry()
  const link = new PageLink(channels, server.transfers)
  const quitTasks: (() => unknown)[] = []
  await new Promise<void>((resolve, reject) => {
    const session = new EditorSession({ platform, server, link, log, onEnd: resolve })
    registerServices({ channels, link, session, platform, folders, log, onQuit: (task) => void quitTasks.push(task) })
    takeLaunch = (launch) => void session.furtherLaunch(launch)
    endOnSignals(session)
    session.start(request).catch(reject)
    early.forEach(takeLaunch)
  })

  // Who starts the application now gets one of their own.
  lock.release()
  const timeout = new Promise((resolve) => setTimeout(resolve, QUIT_BUDGET_MS).unref())
  await Promise.race([Promise.allSettled(quitTasks.map(async (task) => task())), timeout])
  server.close()
}

/** One line for each service, so that they can be added side by side. */
function registerServices(services: HostServices) {
  registerSessionChannels(services.channels, services.session)
  registerProjectChannels(services)
  registerFileChannels(services)
  registerRenderChannels(services)
  registerPresetChannels(services)
  registerFontChannels(services)
  registerGpuMemoryChannel(services)
  registerOpticalFlowIpc(services)
  registerMcpIpc(services)
  startDiscordPresence(services)
  registerDiagnosticsChannels(services)
}

/** Ctrl+C closes the window like its close button, and asks about unsaved work; a second one ends it at once. */
function endOnSignals(session: EditorSession) {
  process.once('SIGINT', () => {
    session.requestClose()
    process.once('SIGINT', () => session.endNow())
  })
  // They may come more than once: from the terminal, and from the program that started this one.
  process.on('SIGTERM', () => session.endNow())
  process.on('SIGHUP', () => session.endNow())
}

/** Serves the editor for a browser on this machine, without the host's services. */
export async function servePages(pageRoot: string): Promise<string> {
  // The same port each time, because the browser files what the editor stores under the address.
  const server = new PageServer({ root: path.resolve(pageRoot), port: 4870 })
  await server.listen()
  return server.enterAddress()
}
