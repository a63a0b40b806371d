import { encryptProjectText } from './container.ts'

// Takes a project's text in pieces, then null, and answers the bytes of its file; null when it failed.
const pieces: string[] = []

addEventListener('message', ({ data }: MessageEvent<string | null>) => {
  if (data !== null) pieces.push(data)
  else {
    encryptProjectText(pieces.splice(0).join('')).then(
      (file) => postMessage(file, [file.buffer]),
      () => postMessage(null),
    )
  }
})
