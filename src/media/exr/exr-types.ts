export type ExrPrimaries = 'rec709' | 'ap0' | 'ap1'

export interface ExrImage {
  width: number
  height: number
  /** Of the file's colour channels. */
  bitDepth: 16 | 32
  primaries: ExrPrimaries
  /** Red, green, blue and alpha of each pixel, rows from top to bottom. */
  data: Float32Array<ArrayBuffer>
}
