/** Gives the sound of a mono source to both channels. */
export function fanOutChannels(output: readonly Float32Array[], inputChannels: number): void {
  const last = output[inputChannels - 1]
  if (last) for (const channel of output.slice(inputChannels)) channel.set(last)
}
