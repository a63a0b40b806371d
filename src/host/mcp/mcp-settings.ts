/*
 * Loads, checks and saves the settings of the MCP server, kept as one JSON file. Whatever the file
 * holds passes through a sanitizer that replaces each unusable field, so a caller gets a complete
 * object even when the file is absent or malformed. Loading writes the result back only where the
 * token or the read-only flag differs from what was stored. Other read errors and failed writes
 * reach the caller with their cause attached.
 */
import { randomBytes } from 'node:crypto'
import { mkdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { isPlainObject } from '../../base/is-plain-object.ts'
import { errorCode } from '../files/busy-retry.ts'
import { writeFileSafely } from '../files/safe-write.ts'

interface McpSettings {
  readonly enabled: boolean
  readonly readOnly: boolean
  readonly port: number
  readonly token: string
}

const DEFAULT_PORT = 7420
/**
 * The 32 random bytes of a made token give 43 base64url characters, the shortest length accepted
 * here.
 */
const TOKEN_FORM = /^[\w-]{43,128}$/

export function randomToken(): string {
  return randomBytes(32).toString('base64url')
}

export function isValidPort(port: unknown): port is number {
  return typeof port === 'number' && Number.isInteger(port) && port >= 1024 && port <= 65_535
}

/** In doubt the server is off and read-only. */
export function sanitizeSettings(raw: unknown, makeToken: () => string): McpSettings {
  const { enabled, readOnly, port, token } = isPlainObject(raw) ? raw : {}
  // A stored `enabled: true` counts only together with a well-formed token; a token made in its
  // place leaves the server off.
  const hasToken = typeof token === 'string' && TOKEN_FORM.test(token)
  return {
    enabled: enabled === true && hasToken,
    readOnly: readOnly !== false,
    port: isValidPort(port) ? port : DEFAULT_PORT,
    token: hasToken ? token : makeToken(),
  }
}

/** A file that is there but can't be read is not replaced: its token may be in use. */
async function readStored(filePath: string): Promise<Record<string, unknown>> {
  try {
    const stored: unknown = JSON.parse(await readFile(filePath, 'utf8'))
    return isPlainObject(stored) ? stored : {}
  } catch (error) {
    if (error instanceof SyntaxError || ['ENOENT', 'ENOTDIR'].includes(errorCode(error))) return {}
    throw new Error(`Could not read the MCP settings (${errorCode(error)}).`, { cause: error })
  }
}

/** A token that had to be made is stored at once, so that it is the same at the next start. */
export async function loadSettings(filePath: string): Promise<McpSettings> {
  const stored = await readStored(filePath)
  const settings = sanitizeSettings(stored, randomToken)
  // A corrected port alone causes no write: a stored 80 becomes 7420 in memory and stays 80 in the
  // file.
  const isStored = settings.token === stored['token'] && settings.readOnly === stored['readOnly']
  if (!isStored) await persistSettings(filePath, settings)
  return settings
}

export async function persistSettings(filePath: string, { enabled, readOnly, port, token }: McpSettings) {
  try {
    await mkdir(path.dirname(filePath), { recursive: true, mode: 0o700 })
    const text = JSON.stringify({ enabled, readOnly, port, token })
    await writeFileSafely(filePath, Buffer.from(text), { isPrivate: true })
  } catch (error) {
    const message = "Could not securely save MCP settings. Check that the app's data folder is writable."
    throw new Error(message, { cause: error })
  }
}
