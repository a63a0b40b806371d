/**
 * Turns messages into Discord's IPC frames and back, and lists the places where Discord may
 * listen. A frame is an opcode and a body length, both 32-bit little-endian, followed by the body
 * as JSON. Nothing is remembered between calls: the caller keeps `rest` and puts it before the
 * next bytes.
 */
export const OPCODES = { handshake: 0, frame: 1, close: 2, ping: 3, pong: 4 } as const

const HEADER = 8
const MAX_BODY = 64 * 1024

export interface DiscordFrame {
  op: number
  /** Null where the body is no JSON. */
  data: unknown
}

export function encodeFrame(op: number, payload: unknown): Buffer {
  const body = Buffer.from(JSON.stringify(payload))
  const head = Buffer.alloc(HEADER)
  head.writeInt32LE(op, 0)
  // In bytes, not characters, as the body is already encoded.
  head.writeInt32LE(body.length, 4)
  return Buffer.concat([head, body])
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

/** The complete frames at the start, and what is left of the next. */
export function decodeFrames(bytes: Buffer): { frames: DiscordFrame[]; rest: Buffer } {
  const frames: DiscordFrame[] = []
  let at = 0
  while (bytes.length - at >= HEADER) {
    const length = bytes.readInt32LE(at + 4)
    // Tested before the body has arrived, so that a wrong length fails at once: 65,536 passes,
    // 65,537 doesn't.
    if (length < 0 || length > MAX_BODY) throw new Error('Invalid Discord IPC frame length')
    const end = at + HEADER + length
    // `at` still points to the header, so the whole unfinished frame stays in `rest`.
    if (end > bytes.length) break
    frames.push({ op: bytes.readInt32LE(at), data: parse(bytes.toString('utf8', at + HEADER, end)) })
    at = end
  }
  return { frames, rest: bytes.subarray(at) }
}

const NUMBERS = Array.from({ length: 10 }, (_, index) => index)
const SUBFOLDERS = ['', 'app/com.discordapp.Discord', 'snap.discord', '.flatpak/dev.vencord.Vesktop/xdg-run']

/** Where Discord may listen, in the order in which it's looked for. */
export function ipcPaths(platform: NodeJS.Platform, environment: NodeJS.ProcessEnv): string[] {
  if (platform === 'win32') return NUMBERS.map((number) => `\\\\?\\pipe\\discord-ipc-${number}`)
  const { XDG_RUNTIME_DIR, TMPDIR, TMP, TEMP } = environment
  const bases = new Set([XDG_RUNTIME_DIR, TMPDIR, TMP, TEMP, '/tmp'].filter((folder) => folder !== undefined && folder))
  // Each base gives 4 × 10 = 40 paths. The empty subfolder is filtered out, so that it leaves no
  // double slash.
  return [...bases].flatMap((base) =>
    SUBFOLDERS.flatMap((subfolder) =>
      NUMBERS.map((number) => [base, subfolder, `discord-ipc-${number}`].filter(Boolean).join('/')),
    ),
  )
}
