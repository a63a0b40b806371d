const PNG_TYPE = 0x89504e47
const GAMMA_CHUNK = 0x67414d41
const PIXELS_CHUNK = 0x49444154
/** What stands for sRGB in files that have no better way to say it: 1 / 2.2. */
const SRGB_GAMMA = 45455
const ROUNDING = 5
/** The tag stands before all that is long. */
const HEAD_BYTES = 4096

/**
 * Browsers take a gamma of 1 / 2.2 literally, which darkens the shadows; whoever writes it means sRGB, as browsers do
 * without the tag. Answers all other pictures as they are.
 */
export async function withoutSrgbGamma(picture: Blob): Promise<Blob> {
  const head = new DataView(await picture.slice(0, HEAD_BYTES).arrayBuffer())
  if (head.byteLength < 16 || head.getUint32(0) !== PNG_TYPE) return picture
  for (let at = 8; at + 16 <= head.byteLength; at += 12 + head.getUint32(at)) {
    const type = head.getUint32(at + 4)
    if (type === PIXELS_CHUNK) break
    if (type !== GAMMA_CHUNK) continue
    if (Math.abs(head.getUint32(at + 8) - SRGB_GAMMA) > ROUNDING) break
    return new Blob([picture.slice(0, at), picture.slice(at + 16)], { type: picture.type })
  }
  return picture
}
