/** A WAV file with two channels of 16 bits. */
export function wavUrl(left: number[], right: number[], sampleRate = 8000): string {
  const data = new DataView(new ArrayBuffer(44 + left.length * 4))
  const text = (offset: number, value: string) => {
    for (let i = 0; i < value.length; i++) data.setUint8(offset + i, value.charCodeAt(i))
  }
  text(0, 'RIFF')
  data.setUint32(4, 36 + left.length * 4, true)
  text(8, 'WAVEfmt ')
  data.setUint32(16, 16, true)
  data.setUint16(20, 1, true)
  data.setUint16(22, 2, true)
  data.setUint32(24, sampleRate, true)
  data.setUint32(28, sampleRate * 4, true)
  data.setUint16(32, 4, true)
  data.setUint16(34, 16, true)
  text(36, 'data')
  data.setUint32(40, left.length * 4, true)
  for (const [i, value] of left.entries()) {
    data.setInt16(44 + i * 4, value * 32768, true)
    data.setInt16(46 + i * 4, right[i]! * 32768, true)
  }
  return URL.createObjectURL(new Blob([data.buffer], { type: 'audio/wav' }))
}
