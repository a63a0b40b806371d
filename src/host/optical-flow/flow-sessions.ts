/**
 * Records which frame pairs the helper holds, in a map whose insertion order serves as the order
 * of use. It only keeps the books: the caller has to tell the helper to release the pairs returned
 * here.
 */
const MAX_SESSIONS = 6
const MAX_BYTES = 160 * 1024 * 1024

export interface FlowSession {
  id: number
  width: number
  height: number
}

/**
 * Two images of 3 bytes per pixel: 1920 by 1080 makes 12,441,600 bytes.
 */
const bytesOf = ({ width, height }: Pick<FlowSession, 'width' | 'height'>) => width * height * 6

/** The frame pairs that the helper holds, those used longest ago first. */
export class FlowSessions {
  private readonly byKey = new Map<string, FlowSession>()

  find(key: string): FlowSession | undefined {
    const session = this.byKey.get(key)
    if (session) this.keep(key, session)
    return session
  }

  keep(key: string, session: FlowSession): void {
    this.byKey.delete(key)
    this.byKey.set(key, session)
  }

  /** Forgets what has to go before another pair, and answers it. */
  makeRoom(size: Pick<FlowSession, 'width' | 'height'>): FlowSession[] {
    const released: FlowSession[] = []
    const held = () => [...this.byKey.values()].reduce((sum, session) => sum + bytesOf(session), 0)
    // With one pair of 4096 by 4096 held (100,663,296 bytes), a second would exceed the
    // 167,772,160 allowed, so the first goes. An empty map ends the loop whatever the size.
    while (this.byKey.size >= MAX_SESSIONS || (this.byKey.size > 0 && held() + bytesOf(size) > MAX_BYTES)) {
      const [[key, session]] = this.byKey as unknown as [[string, FlowSession]]
      this.byKey.delete(key)
      released.push(session)
    }
    return released
  }

  forget(prefix = ''): FlowSession[] {
    const found = [...this.byKey].filter(([key]) => key.startsWith(prefix))
    for (const [key] of found) this.byKey.delete(key)
    return found.map(([, session]) => session)
  }
}
