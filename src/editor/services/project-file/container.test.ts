import { describe, expect, it } from 'vitest'
import { effectiveFileVersion, isNewerThanApp } from './app-versions.ts'
import { decryptProjectText, encryptProjectText } from './container.ts'

describe('a project file', () => {
  it('holds any text, each time in other bytes', async () => {
    for (const text of ['', '{"name":"Été 🎬"}', 'x'.repeat(100_000)]) {
      const [first, second] = await Promise.all([encryptProjectText(text), encryptProjectText(text)])
      expect(first).not.toEqual(second)
      expect(await Promise.all([decryptProjectText(first), decryptProjectText(second)])).toEqual([text, text])
    }
  })

  it('is refused whole when anything of it is damaged', async () => {
    const file = await encryptProjectText('{"a":1}')
    const changed = (at: number, value: number) => file.with(at, value) as Uint8Array<ArrayBuffer>
    const whole = 'This project file is damaged or incomplete and could not be opened.'
    const cases: [Uint8Array<ArrayBuffer>, string][] = [
      [file.slice(0, 21), 'Not a valid Quorvel project file.'],
      [changed(7, 2), 'Not a valid Quorvel project file.'],
      [changed(8, 2), 'different version of Quorvel (format 2)'],
      [file.slice(0, 22), whole],
      [file.slice(0, -1), whole],
      [changed(9, file[9]! ^ 1), whole],
      [changed(12, file[12]! ^ 1), whole],
      [changed(30, file[30]! ^ 1), whole],
    ]
    for (const [bytes, message] of cases) await expect(decryptProjectText(bytes)).rejects.toThrow(message)
  })
})

it('compares versions number by number', () => {
  const newer = (version: string) => isNewerThanApp(version, '1.2.0')
  expect(['1.3.0-beta+7', 'v1.2', '1.2.0.1', '1.2.x', '', '1.10'].map(newer)).toEqual([
    true,
    false,
    true,
    false,
    false,
    true,
  ])
  expect(effectiveFileVersion('1.1.0', '1.2.0')).toBe('1.2.0')
  expect(effectiveFileVersion('1.3.0', '1.2.0')).toBe('1.3.0')
  expect(effectiveFileVersion('x', undefined)).toBeUndefined()
})
