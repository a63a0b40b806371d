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

export interface ExrChannel {
  name: string
  type: 'uint' | 'half' | 'float'
  /** Of one sample. */
  bytes: number
  /** 0 to 3 for red, green, blue and alpha; -1 for the others, which are passed over. */
  place: number
  /** Whether its values are spaced evenly to the eye already. */
  isPerceptual: boolean
}
