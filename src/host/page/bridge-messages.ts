import type { ScratchPart } from './scratch.ts'

/** What a channel carries. Byte arrays travel apart; `bytes` tells where each is found. */
export interface PackedValue<Place = string | ScratchPart> {
  readonly value: unknown
  /**
   * The key is a field of `value`, or empty when the value is itself a byte array. A text names a transfer by HTTP; from
   * the host there is no other way.
   */
  readonly bytes?: Readonly<Record<string, Place>>
}

/** From the page to the host. `page` names the loaded document, so that a late message of an earlier one is told apart. */
export type PageMessage = { readonly page: string } & (
  | { readonly kind: 'started' }
  | ({ readonly kind: 'request'; readonly id: number; readonly channel: string } & PackedValue)
  | ({ readonly kind: 'message'; readonly channel: string } & PackedValue)
  /** Wants `File` objects of these paths in the file input of that id. */
  | { readonly kind: 'open-files'; readonly id: number; readonly paths: readonly string[] }
  /** Wants the paths of the files that wait under that id. */
  | { readonly kind: 'find-paths'; readonly id: number }
  /** Wants to hand over byte arrays in files that begin with these texts. */
  | { readonly kind: 'find-scratch'; readonly id: number; readonly names: readonly string[] }
  | { readonly kind: 'resized' }
  /** The user has pressed the page while a dialog of the system is open. */
  | { readonly kind: 'veil-pressed' }
  /** Wants the page at this size; 1 is the system's. */
  | { readonly kind: 'zoom'; readonly factor: number }
  | { readonly kind: 'notification-clicked'; readonly id: number }
)

/** From the host to the page. */
export type HostMessage =
  | ({ readonly kind: 'answer'; readonly id: number } & PackedValue<string>)
  | { readonly kind: 'failure'; readonly id: number; readonly message: string }
  | ({ readonly kind: 'event'; readonly channel: string } & PackedValue<string>)
  | { readonly kind: 'veil'; readonly isShown: boolean }
  | { readonly kind: 'title'; readonly title: string }
  | { readonly kind: 'notify'; readonly id: number; readonly title: string; readonly body: string }

/** What the page script is told when it's installed. */
export interface PageFacts {
  readonly platform: string
  /** GiB; null when unknown. */
  readonly systemRamGb: number | null
  readonly homeFolder: string
  readonly softwareRendering: boolean
  readonly allowsDevTools: boolean
  readonly splashPath: string
  /** Global function of the page that takes each `HostMessage` as JSON. */
  readonly receiver: string
}

/** Global function with which the page script sends each `PageMessage` as JSON; the script hides it from the page. */
export const SEND_BINDING = 'quorvelSendToHost'
/** Global that holds the `PageFacts` until the page script has taken them. */
export const FACTS_GLOBAL = 'quorvelPageFacts'
/** Under this path of the editor's origin, byte arrays are handed over: PUT to the host, GET from it, each once. */
export const BYTES_PATH = '/host/bytes/'
