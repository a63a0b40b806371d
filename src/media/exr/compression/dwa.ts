/*
 * Unpacks a DWA block into one plane per wanted channel. The fixed header gives the sizes of the
 * sections that follow the channel rules: plain data, details, means and runs, in that order.
 * Details and means together yield red, green and blue through decodeDwaColors, while a wanted
 * channel at place 3 or above is cut out of the runs. One moving offset is shared by all sections,
 * so they must be taken in file order, even one that goes unused.
 */
import { CHANNEL_TYPES } from '../exr-header.ts'
import type { ExrChannel } from '../exr-types.ts'
import { expandRuns, inflate, undoPrediction } from './byte-codings.ts'
import { decodeDwaColors } from './dwa-colors.ts'
import { blockBytes, DAMAGED, UNUSUAL_DWA, viewOf, type Decompress, type ExrBlock, type Plane } from './exr-block.ts'
import { decodeHuffman } from './huffman.ts'

/**
 * The position of a name is its position in the file, eight bytes each, so the order must not
 * change.
 */
const HEADER_FIELDS = [
  'version',
  'plainSize',
  'packedPlainSize',
  'packedDetailSize',
  'packedMeanSize',
  'packedRunSize',
  'runSize',
  'expandedRunSize',
  'detailCount',
  'meanCount',
  'detailCoding',
] as const
type DwaHeader = Record<(typeof HEADER_FIELDS)[number], number>

const RULES_AT = HEADER_FIELDS.length * 8
const SCHEMES = ['plain', 'lossy', 'runs'] as const
const HUFFMAN = 0

function readHeader(view: DataView, block: ExrBlock): DwaHeader {
  const entries = HEADER_FIELDS.map((name, index) => [name, Number(view.getBigUint64(index * 8, true))] as const)
  // Cells reach past the block, and runs may be longer than what they stand for.
  const limit = 2 * blockBytes({ ...block, width: block.width + 8, height: block.height + 8 })
  // This has to come before the sizes are used, since they decide how much memory the later steps
  // allocate.
  if (entries.some(([, value]) => value > limit)) throw new Error(DAMAGED)
  return Object.fromEntries(entries) as DwaHeader
}

/** How each channel is stored. Rules go by its type and the last part of its name; the last that fits holds. */
function schemesOf(rules: Uint8Array, channels: readonly ExrChannel[]) {
  const schemes = channels.map((): string | undefined => 'plain')
  // A rule is a name ended by a zero byte, then a byte of flags and a byte for the type, hence the
  // step of 3 to the next one.
  for (let at = 0, end = rules.indexOf(0); end >= 0; at = end + 3, end = rules.indexOf(0, at)) {
    const flags = rules[end + 1]!
    const fold = (text: string) => (flags & 1 ? text.toLowerCase() : text)
    const suffix = fold(String.fromCharCode(...rules.subarray(at, end)))
    for (const [index, { name, type }] of channels.entries()) {
      const fits = type === CHANNEL_TYPES[rules[end + 2]!] && fold(name.slice(name.lastIndexOf('.') + 1)) === suffix
      // Flags of 9 (binary 1001) ignore case and give scheme 2, "runs". Scheme 3 has no entry and
      // leaves undefined, which decompressDwa refuses for a wanted channel.
      if (fits) schemes[index] = SCHEMES[(flags >> 2) & 3]
    }
  }
  return schemes
}

/**
 * Uint16Array throws on an odd byteOffset, so pass a freshly unpacked array, not a slice of the
 * file.
 */
const wordsOf = ({ buffer, byteOffset, length }: Uint8Array) => new Uint16Array(buffer, byteOffset, length / 2)

/** A channel in runs has all its samples' first bytes, then all their second ones, and so on. */
function joinBytes(source: Uint8Array, pixels: number, bytes: number): Uint8Array {
  const joined = new Uint8Array(pixels * bytes)
  // More bytes than needed are fine, as the runs of later channels may follow.
  if (source.length < joined.length) throw new Error(DAMAGED)
  for (let part = 0; part < bytes; part++) {
    for (let at = 0; at < pixels; at++) joined[at * bytes + part] = source[part * pixels + at]!
  }
  return joined
}

/** DWAA and DWAB. The picture's own color comes before that of all other layers, which need not be decoded. */
export const decompressDwa: Decompress = (packed, block) => {
  const { width, height, channels } = block
  const header = readHeader(viewOf(packed), block)
  if (header.version !== 2) throw new Error(UNUSUAL_DWA)
  // The stored size includes its own two bytes: with 20, the rules fill the 18 bytes from 90 up to
  // 108.
  let end = RULES_AT + viewOf(packed).getUint16(RULES_AT, true)
  const schemes = schemesOf(packed.subarray(RULES_AT + 2, end), channels)
  const take = (size: number) => packed.subarray(end, (end += size))
  take(header.packedPlainSize)
  const details = readDetails(take(header.packedDetailSize), header)
  const means = wordsOf(undoPrediction(inflate(take(header.packedMeanSize), header.meanCount * 2)))
  const runs = take(header.packedRunSize)
  const colors = decodeDwaColors(means, details, block)
  return channels.map(({ place, bytes }, index): Plane | undefined => {
    if (place < 0) return undefined
    if (schemes[index] !== (place < 3 ? 'lossy' : 'runs')) throw new Error(UNUSUAL_DWA)
    if (place < 3) return { samples: viewOf(colors[place]!), stride: width * 4, isHalf: false }
    // Channels in runs lie one after another, so this one starts after the full size of those
    // before it, unwanted ones included. One earlier half channel in a block of 10 × 4 pixels
    // means an offset of 80 bytes.
    const before = channels.filter((_, other) => other < index && schemes[other] === 'runs')
    const expanded = expandRuns(inflate(runs, header.runSize), header.expandedRunSize)
    const alpha = joinBytes(expanded.subarray(blockBytes({ ...block, channels: before })), width * height, bytes)
    return { samples: viewOf(alpha), stride: width * bytes, isHalf: bytes === 2 }
  })
}

function readDetails(packed: Uint8Array, { detailCoding, detailCount }: DwaHeader): Uint16Array {
  // Either way exactly detailCount words come out, or the call throws.
  return detailCoding === HUFFMAN ? decodeHuffman(packed, detailCount) : wordsOf(inflate(packed, detailCount * 2))
}
