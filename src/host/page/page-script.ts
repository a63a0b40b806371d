import type { SplashStatus } from '../../bridge/desktop-bridge.ts'
import { FACTS_GLOBAL, type HostMessage, type PageFacts, SEND_BINDING } from './bridge-messages.ts'
import { createDesktopBridge } from './create-desktop-bridge.ts'
import { HostConnection } from './host-connection.ts'
import { createZoomBridge } from './page-zoom.ts'
import { createVeil } from './page-veil.ts'
import { PageFiles } from './page-files.ts'
import { keepKeysFromBrowser } from './browser-keys.ts'

// Runs in every frame of the window before the page's own scripts. Only the window's own page gets the bridge.
const globals = globalThis as unknown as Record<string, unknown>
const facts = globals[FACTS_GLOBAL] as PageFacts
const sendText = globals[SEND_BINDING] as (text: string) => void
delete globals[FACTS_GLOBAL]
delete globals[SEND_BINDING]
if (window === window.top && location.protocol === 'http:') install()

function install() {
  const connection = new HostConnection(sendText)
  const files = new PageFiles(connection)
  const showVeil = createVeil(() => connection.send({ kind: 'veil-pressed' }))
  hide(facts.receiver, (text: string) => receive(connection, showVeil, JSON.parse(text) as HostMessage))
  hide(`${facts.receiver}Files`, files)
  if (location.pathname === facts.splashPath) {
    const onStatus = (callback: (status: SplashStatus) => void) =>
      void connection.subscribe('splash:status', (status) => callback(status as SplashStatus))
    globalThis.quorvelSplash = Object.freeze({ onStatus })
  } else {
    installEditorBridge(connection, files)
  }
  keepKeysFromBrowser(facts)
  connection.send({ kind: 'started' })
}

function installEditorBridge(connection: HostConnection, files: PageFiles) {
  const { platform, systemRamGb, homeFolder, softwareRendering } = facts
  const { getPathForFile, findPathForFile, openMediaFile, readMediaFile } = files
  const local = { getPathForFile, findPathForFile, openMediaFile, readMediaFile }
  globalThis.quorvel = createDesktopBridge(
    { platform, systemRamGb: systemRamGb ?? NaN, homeFolder, softwareRendering, ...local },
    connection,
  )
  globalThis.zoomBridge = createZoomBridge(connection)
  addEventListener('resize', () => connection.send({ kind: 'resized' }))
  addEventListener('beforeunload', (event) => connection.isWorkAtStake && event.preventDefault())
  addEventListener('change', ({ target }) => target instanceof HTMLInputElement && learn(target.files), true)
  addEventListener('drop', ({ dataTransfer }) => learn(dataTransfer?.files), true)

  function learn(list: FileList | null | undefined) {
    if (list?.length) void files.learnPaths([...list])
  }
}

function receive(connection: HostConnection, showVeil: (isShown: boolean) => void, message: HostMessage) {
  if (message.kind === 'title') document.title = message.title
  else if (message.kind === 'veil') showVeil(message.isShown)
  else if (message.kind === 'notify') {
    const { id, title, body } = message
    const notification = new Notification(title, { body, icon: '/quorvel-mark.svg' })
    notification.addEventListener('click', () => connection.send({ kind: 'notification-clicked', id }))
  } else connection.receive(message)
}

function hide(name: string, value: unknown) {
  Object.defineProperty(globalThis, name, { value })
}
