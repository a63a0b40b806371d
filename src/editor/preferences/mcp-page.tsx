import { TriangleAlert } from 'lucide-react'
import { useEffect, useState } from 'react'
import { errorMessage } from '../../base/error-message.ts'
import type { DesktopBridge, McpStatus } from '../../bridge/desktop-bridge.ts'
import { classNames } from '../kit/class-names.ts'
import { isComposingKey } from '../kit/key-events.ts'
import {
  SETTINGS_INPUT_CLASS,
  SettingsCheckbox,
  SettingsPage,
  SettingsRow,
  SettingsSection,
} from '../kit/settings/settings-form.tsx'
import { McpConnection } from './mcp-connection.tsx'
import styles from './mcp-page.module.css'
import pageStyles from './pages.module.css'

export function McpSettingsPage() {
  const bridge = globalThis.quorvel
  return (
    <SettingsPage>
      {bridge ? (
        <McpSettings bridge={bridge} />
      ) : (
        <SettingsSection title="MCP Server">
          <p className={classNames(pageStyles.line, pageStyles.details)}>
            The MCP server is available in the Quorvel desktop app. Connect a local AI client to inspect the open
            project, or explicitly allow it to edit compositions, layers, effects and animation.
          </p>
        </SettingsSection>
      )}
    </SettingsPage>
  )
}

/** The settings live in the host, which reports every change of them, also after an operation that failed. */
function useMcpStatus(bridge: DesktopBridge) {
  const [status, setStatus] = useState<McpStatus | null>(null)
  const [failure, setFailure] = useState<string | null>(null)
  const [isBusy, setBusy] = useState(false)
  useEffect(() => {
    bridge.mcpStatus().then(setStatus, (error: unknown) => setFailure(errorMessage(error)))
    return bridge.onMcpStatusChanged(setStatus)
  }, [bridge])
  function follow(operation: Promise<McpStatus>) {
    setBusy(true)
    setFailure(null)
    void operation.then(setStatus, (error: unknown) => setFailure(errorMessage(error))).finally(() => setBusy(false))
  }
  return { status, error: failure ?? status?.error, isBusy, follow }
}

function McpSettings({ bridge }: { bridge: DesktopBridge }) {
  const { status, error, isBusy, follow } = useMcpStatus(bridge)
  return (
    <>
      <SettingsSection
        title="Server"
        description="Inspect compositions, layers, effect parameters and formulas, or capture frames. Editing is opt-in; document edits use the editor’s undo history."
      >
        <SettingsRow
          label="Enable MCP server"
          description="Only accepts connections from this computer that present the access token."
        >
          <McpStatusBadge status={status} />
          <SettingsCheckbox
            label="Enable MCP server"
            checked={status?.enabled === true}
            disabled={!status || isBusy}
            onChange={(isOn) => follow(bridge.mcpSetEnabled(isOn))}
          />
        </SettingsRow>
        <SettingsRow
          label="Allow project edits"
          description="Off by default. Grants every client with the token permission to edit and undo document changes. Reconnect clients after changing this setting."
        >
          <SettingsCheckbox
            label="Allow project edits"
            checked={status?.readOnly === false}
            disabled={!status || isBusy}
            onChange={(isOn) => follow(bridge.mcpSetReadOnly(!isOn))}
          />
        </SettingsRow>
        <SettingsRow label="Port" description="Change it if another app already uses this port.">
          {status && (
            <McpPortField port={status.port} disabled={isBusy} onCommit={(port) => follow(bridge.mcpSetPort(port))} />
          )}
        </SettingsRow>
        {error && (
          <p role="alert" className={classNames(pageStyles.line, styles.error)}>
            <TriangleAlert aria-hidden />
            {error}
          </p>
        )}
      </SettingsSection>
      {status && (
        <McpConnection status={status} isBusy={isBusy} onRegenerate={() => follow(bridge.mcpRegenerateToken())} />
      )}
    </>
  )
}

function McpStatusBadge({ status }: { status: McpStatus | null }) {
  if (!status?.enabled) return <span className={styles.badge}>Off</span>
  return (
    <span className={classNames(styles.badge, status.running ? styles.running : styles.stopped)}>
      {status.running ? 'Running' : 'Not running'}
    </span>
  )
}

interface McpPortFieldProps {
  port: number
  disabled: boolean
  onCommit: (port: number) => void
}

/** After a refusal it shows the port that still holds. */
function McpPortField({ port, disabled, onCommit }: McpPortFieldProps) {
  const [typed, setTyped] = useState<string | null>(null)
  function commit() {
    if (typed !== null && Number(typed) !== port) onCommit(Number(typed))
    setTyped(null)
  }
  return (
    <input
      type="text"
      inputMode="numeric"
      className={classNames(SETTINGS_INPUT_CLASS, styles.port)}
      aria-label="MCP server port"
      value={typed ?? port}
      disabled={disabled}
      onChange={(event) => setTyped(event.target.value.replace(/\D/g, '').slice(0, 5))}
      onBlur={commit}
      onKeyDown={(event) => event.key === 'Enter' && !isComposingKey(event.nativeEvent) && event.currentTarget.blur()}
    />
  )
}
