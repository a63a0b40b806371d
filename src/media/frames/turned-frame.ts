/** How a frame is meant to be seen. */
type Placement = Pick<VideoFrame, 'displayWidth' | 'displayHeight'> & { rotation: number; flip?: boolean }

/** A copy that says how it is turned, which whoever uploads it follows. Null when this browser can't. */
export function turnedFrame(stored: VideoFrame, placement: Placement): VideoFrame | null {
  const { rotation, flip = false, displayWidth, displayHeight } = placement
  // Not every browser turns frames.
  if ((rotation || flip) && !('rotation' in VideoFrame.prototype)) return null
  const turned = new VideoFrame(stored, { rotation, flip } as VideoFrameInit)
  // Squeezed frames would keep the size in which they are stored.
  if (turned.displayWidth === displayWidth && turned.displayHeight === displayHeight) return turned
  turned.close()
  return null
}
