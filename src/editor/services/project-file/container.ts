import { deriveProjectKey } from './project-key.ts'

type Bytes = Uint8Array<ArrayBuffer>

/** "QUORVEL" and the version of the signature. */
const PROJECT_MAGIC = Uint8Array.of(0x51, 0x55, 0x4f, 0x52, 0x56, 0x45, 0x4c, 0x01)
/** The signature, the format, flags, and what makes each encryption differ. */
const PROJECT_HEADER_LENGTH = 22
const IV_START = 10
const FORMAT = 1
const GZIP_FLAG = 1
/** In bytes. The browser makes no longer text. */
const LONGEST_TEXT = 512 * 2 ** 20

async function pipe(bytes: Bytes, transform: ReadableWritablePair<Uint8Array, BufferSource>): Promise<Bytes> {
  return new Uint8Array(await new Response(new Blob([bytes]).stream().pipeThrough(transform)).arrayBuffer())
}

/** Fails as soon as more comes: a small file can unpack to gigabytes. */
async function unpack(bytes: Bytes): Promise<Bytes> {
  let length = 0
  const limit = new TransformStream<Uint8Array, Uint8Array>({
    transform(part, controller) {
      length += part.length
      if (length > LONGEST_TEXT) controller.error(new RangeError('The project is too long.'))
      else controller.enqueue(part)
    },
  })
  const plain = new Blob([bytes]).stream().pipeThrough(new DecompressionStream('gzip')).pipeThrough(limit)
  return new Uint8Array(await new Response(plain).arrayBuffer())
}

/** Null where it can't be done: files may be uncompressed. */
async function compress(bytes: Bytes): Promise<Bytes | null> {
  try {
    return await pipe(bytes, new CompressionStream('gzip'))
  } catch {
    return null
  }
}

const cipher = (header: Bytes) => ({
  name: 'AES-GCM',
  iv: header.slice(IV_START, PROJECT_HEADER_LENGTH),
  additionalData: header,
  tagLength: 128,
})

/** A project's text as the bytes of its file. */
export async function encryptProjectText(text: string): Promise<Bytes> {
  const key = await deriveProjectKey()
  const plain = new TextEncoder().encode(text)
  const compressed = await compress(plain)
  const header = new Uint8Array(PROJECT_HEADER_LENGTH)
  header.set(PROJECT_MAGIC)
  header.set([FORMAT, compressed ? GZIP_FLAG : 0], PROJECT_MAGIC.length)
  crypto.getRandomValues(header.subarray(IV_START))
  const body = new Uint8Array(await crypto.subtle.encrypt(cipher(header), key, compressed ?? plain))
  const file = new Uint8Array(header.length + body.length)
  file.set(header)
  file.set(body, header.length)
  return file
}

/** Fails with a sentence for the user; a damaged file is never read in part. */
export async function decryptProjectText(file: Bytes): Promise<string> {
  if (file.length < PROJECT_HEADER_LENGTH || PROJECT_MAGIC.some((byte, index) => file[index] !== byte)) {
    throw new Error('Not a valid Quorvel project file.')
  }
  const [format, flags] = file.subarray(PROJECT_MAGIC.length)
  if (format !== FORMAT) {
    throw new Error(
      `This project file was written by a different version of Quorvel (format ${format}) and cannot be opened.`,
    )
  }
  const packed = await decrypt(file)
  try {
    const plain = flags! & GZIP_FLAG ? await unpack(packed) : packed
    return new TextDecoder().decode(plain)
  } catch (cause) {
    throw new Error('This project file is damaged and could not be decompressed.', { cause })
  }
}

async function decrypt(file: Bytes): Promise<Bytes> {
  try {
    const key = await deriveProjectKey()
    const header = file.slice(0, PROJECT_HEADER_LENGTH)
    return new Uint8Array(await crypto.subtle.decrypt(cipher(header), key, file.subarray(PROJECT_HEADER_LENGTH)))
  } catch (cause) {
    throw new Error('This project file is damaged or incomplete and could not be opened.', { cause })
  }
}
