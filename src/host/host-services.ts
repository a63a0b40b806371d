import type { ChannelRegistry } from './bridge/channel-registry.ts'
import type { PageLink } from './bridge/page-link.ts'
import type { DiagnosticsLog } from './diagnostics-log.ts'
import type { DesktopPlatform } from './platform/desktop-platform.ts'
import type { EditorSession } from './session/editor-session.ts'
import type { UserFolders } from './user-folders.ts'

/** What each service of the host is given to register its channels and to reach the rest. */
export interface HostServices {
  readonly channels: ChannelRegistry
  readonly link: PageLink
  readonly session: EditorSession
  readonly platform: DesktopPlatform
  readonly folders: UserFolders
  readonly log: DiagnosticsLog
  /** Runs when the application ends; it's waited for, but not for long. */
  readonly onQuit: (task: () => unknown) => void
}
