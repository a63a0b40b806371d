/** How films that don't say it store their colours: as television of their size has them. */
export function usualMatrix(width: number, height: number): 'smpte170m' | 'bt709' {
  return width < 1280 && height <= 576 ? 'smpte170m' : 'bt709'
}
