import { randomBytes, timingSafeEqual } from 'node:crypto'
import type { IncomingHttpHeaders } from 'node:http'

const COOKIE = 'quorvel-secret'

/**
 * Lets only this session's own browser in. The secret is a cookie that no script can read; a ticket in the first address
 * is exchanged for it, because other users of the machine can read the browser's command line.
 */
export class AccessGuard {
  private secret = randomBytes(32)
  private ticket = ''

  /** Makes a new secret, so that no earlier page gets in any more, and answers the ticket for it. */
  renew(): string {
    this.secret = randomBytes(32)
    return (this.ticket = randomBytes(32).toString('base64url'))
  }

  /** The header that hands the secret over, or null when the ticket isn't the one given out. */
  redeem(ticket: string, isReusable: boolean): string | null {
    if (!this.ticket || !isSameSecret(Buffer.from(ticket), Buffer.from(this.ticket))) return null
    if (!isReusable) this.ticket = ''
    return `${COOKIE}=${this.secret.toString('base64url')}; Path=/; HttpOnly; SameSite=Strict`
  }

  /** Host and origin are compared too, so that no other web page can use this browser's cookie. */
  admits(headers: IncomingHttpHeaders, origin: string): boolean {
    if (headers.host !== new URL(origin).host) return false
    if (headers.origin !== undefined && headers.origin !== origin) return false
    const prefix = `${COOKIE}=`
    const given = headers.cookie?.split('; ').find((cookie) => cookie.startsWith(prefix))
    return given !== undefined && isSameSecret(Buffer.from(given.slice(prefix.length), 'base64url'), this.secret)
  }
}

/** Takes as long wherever the two differ. */
export function isSameSecret(given: Buffer, expected: Buffer): boolean {
  return given.length === expected.length && timingSafeEqual(given, expected)
}
