/** Stands in the built pages where each start puts a nonce of its own. */
export const NONCE_PLACEHOLDER = 'NONCE-OF-THIS-START'

export function contentPolicy(nonce: string): string {
  return [
    "default-src 'none'",
    `script-src 'self' 'wasm-unsafe-eval' blob: 'nonce-${nonce}'`,
    "worker-src 'self' blob:",
    "connect-src 'self' blob: data:",
    `style-src 'self' 'nonce-${nonce}'`,
    // Imported SVG pictures carry style attributes.
    "style-src-attr 'unsafe-inline'",
    "img-src 'self' blob: data:",
    "media-src 'self' blob:",
    "font-src 'self' blob: data:",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ].join('; ')
}

/** The browser would offer these through a chooser of its own, whatever permissions the page was granted. */
export const DEVICE_POLICY = 'usb=(), serial=(), hid=(), bluetooth=(), display-capture=()'

/** What makes a page cross-origin isolated, which shared memory and exact clocks need. */
export const ISOLATION_HEADERS = {
  'Cross-Origin-Opener-Policy': 'same-origin',
  'Cross-Origin-Embedder-Policy': 'require-corp',
  'Cross-Origin-Resource-Policy': 'same-origin',
} as const
