import type {
  EventChannel,
  EventChannels,
  MessageChannel,
  MessageChannels,
  RequestChannel,
  RequestChannels,
} from '../../bridge/desktop-channels.ts'
import type { Check } from './payload-checks.ts'

type PayloadOf<C extends RequestChannel> = Parameters<RequestChannels[C]> extends [infer Payload] ? Payload : undefined
type AnswerOf<C extends RequestChannel> = ReturnType<RequestChannels[C]>

/** One loaded editor page, until it's reloaded, closed or crashed. */
export interface EditorPage {
  readonly id: string
  send<C extends EventChannel>(
    channel: C,
    ...payload: EventChannels[C] extends undefined ? [] : [EventChannels[C]]
  ): void
  /** Calls back once when the page is no longer there, at once if it's gone already. */
  whenGone(callback: () => void): void
}

interface Handler {
  readonly check: Check<unknown>
  readonly handle: (payload: unknown, page: EditorPage) => unknown
}

/**
 * Who answers which channel. Only the editor page's own bridge gets here, and only with a payload that passes the
 * channel's check.
 */
export class ChannelRegistry {
  private readonly requests = new Map<string, Handler>()
  private readonly messages = new Map<string, Handler>()

  /** `handle` may answer at once or with a promise; the page gets the message of what it throws. */
  answer<C extends RequestChannel>(
    channel: C,
    check: Check<PayloadOf<C>>,
    handle: (payload: PayloadOf<C>, page: EditorPage) => AnswerOf<C> | Promise<AnswerOf<C>>,
  ) {
    this.requests.set(channel, { check, handle: handle as Handler['handle'] })
  }

  receive<C extends MessageChannel>(
    channel: C,
    check: Check<MessageChannels[C]>,
    handle: (payload: MessageChannels[C], page: EditorPage) => void,
  ) {
    this.messages.set(channel, { check, handle: handle as Handler['handle'] })
  }

  async dispatchRequest(channel: string, payload: unknown, page: EditorPage): Promise<unknown> {
    const handler = this.requests.get(channel)
    if (!handler) throw new Error(`Nothing answers "${channel}" in this application.`)
    if (!handler.check(payload)) throw new TypeError(`"${channel}" was given wrong arguments.`)
    return handler.handle(payload, page)
  }

  dispatchMessage(channel: string, payload: unknown, page: EditorPage) {
    const handler = this.messages.get(channel)
    if (handler?.check(payload)) handler.handle(payload, page)
  }
}
