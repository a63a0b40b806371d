/**
 * Reports that the browser's player can't show a film, also when it found that out before. Of a film with sound it only
 * leaves out the pictures. Answers what ends the watch.
 */
export function whenUnplayable(video: HTMLVideoElement, report: () => void): () => void {
  const check = () => {
    if (video.error || (video.readyState >= video.HAVE_METADATA && video.videoWidth === 0)) report()
  }
  const events = ['error', 'loadedmetadata', 'loadeddata']
  for (const event of events) video.addEventListener(event, check)
  check()
  return () => events.forEach((event) => video.removeEventListener(event, check))
}
