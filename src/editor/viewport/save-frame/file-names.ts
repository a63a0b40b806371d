/** What file systems refuse in names. */
// oxlint-disable-next-line no-control-regex
const FORBIDDEN = /[\\/:*?"<>|\u0000-\u001f]/g

/** "Title_25": the composition's name, as far as files may have it, and the frame. */
export function frameFileName(compName: string, frame: number): string {
  const name = compName
    .replace(FORBIDDEN, '')
    .replace(/[. ]+$/, '')
    .trim()
  return `${name || 'comp'}_${frame}`
}

/** The first of "name.png", "name (2).png" and so on that isn't taken. What can't be told counts as taken. */
export async function uniquePngName(base: string, isTaken: (name: string) => Promise<boolean | null>): Promise<string> {
  for (let count = 1; count <= 9999; count++) {
    const name = count === 1 ? `${base}.png` : `${base} (${count}).png`
    if ((await isTaken(name)) === false) return name
  }
  return `${base} (${Date.now()}).png`
}
