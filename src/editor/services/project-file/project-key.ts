// All builds that exchange project files need the same values. They tell damaged files from whole ones; they keep
// nothing secret. A build takes others from its environment; the settings are named in full, or it wouldn't find them.
const configured = (setting: unknown, usual: string) =>
  new TextEncoder().encode(typeof setting === 'string' && setting ? setting : usual)

let key: Promise<CryptoKey> | undefined

/** Derived once; after a failure the next call tries again. */
export function deriveProjectKey(): Promise<CryptoKey> {
  key ??= derive().catch((error: unknown) => {
    key = undefined
    throw error
  })
  return key
}

async function derive(): Promise<CryptoKey> {
  const subtle = globalThis.crypto?.subtle
  if (!subtle) {
    throw new Error(
      'Secure cryptography is unavailable in this environment, so Quorvel project files cannot be read or written.',
    )
  }
  const material = configured(
    import.meta.env?.VITE_PROJECT_KEY,
    'quorvel.project.container.v1.q7Vt2mKx9Rb4Lw8Zc3Hn6Yp1Ds5Gf0Ja',
  )
  const base = await subtle.importKey('raw', material, 'HKDF', false, ['deriveKey'])
  const salt = configured(import.meta.env?.VITE_PROJECT_KEY_SALT, 'quorvel.project.file.salt.v001')
  const info = configured(import.meta.env?.VITE_PROJECT_KEY_PURPOSE, 'quorvel-project-file-aes')
  const derivation = { name: 'HKDF', hash: 'SHA-256', salt, info }
  return subtle.deriveKey(derivation, base, { name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt'])
}
