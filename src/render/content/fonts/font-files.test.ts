/*
 * Checks the font parser on files and collections built in memory, and the comparison of family
 * names. The cases cover what a sound font tells, which names and faces win when there are
 * several, and that damaged bytes never make the parser throw.
 */
import { describe, expect, it } from 'vitest'
import { fontCollection, fontFile } from '../../testing/font-fixture.ts'
import { familyNamesMatch } from './family-names.ts'
import { parseFontFile } from './font-file-parser.ts'

/**
 * The fixture's "initial" comes out of the parser as "default".
 */
const weight = { tag: 'wght', min: 100, initial: 400, max: 900 }
const empty = { axes: [], continuous: false, familyNames: [], isItalic: false }

describe('a font file', () => {
  it('tells its axes, with the names that it gives them, and whether all their values can be drawn', () => {
    // The fraction checks the fixed-point reading, and the name id leads to "Breite" below. The
    // weight axis has no such id and gets its built-in label.
    const width = { tag: 'wdth', min: 62.5, initial: 100, max: 100, nameId: 256 }
    const names = [
      { id: 1, text: 'Acme Sans' },
      { id: 256, text: 'Breite' },
    ]
    const axes = [
      { tag: 'wght', name: 'Weight', min: 100, default: 400, max: 900 },
      { tag: 'wdth', name: 'Breite', min: 62.5, default: 100, max: 100 },
    ]
    const font = { axes: [weight, width], names }
    expect(parseFontFile(fontFile(font))).toEqual({
      axes,
      continuous: false,
      familyNames: ['Acme Sans'],
      isItalic: false,
    })
    // The table is empty, as its presence alone decides.
    expect(parseFontFile(fontFile({ ...font, emptyTables: ['gvar'] })).continuous).toBe(true)
  })

  it('leaves out axes that make no sense', () => {
    // The second axis has its minimum above its maximum, and the tag of the third is unprintable.
    const axes = [weight, { ...weight, tag: 'GRAD', min: 900, max: 100 }, { ...weight, tag: '\0\0\0\0' }]
    expect(parseFontFile(fontFile({ axes })).axes.map(({ tag }) => tag)).toEqual(['wght'])
    // One axis above the limit of 64 makes the parser refuse the whole list instead of cutting it.
    expect(parseFontFile(fontFile({ axes, axisCount: 65 })).axes).toEqual([])
  })

  it('goes by its English names, and lists each once', () => {
    const names = [
      { id: 1, text: 'Acme Mac', platform: 1, language: 0 },
      { id: 1, text: 'Acme' },
      { id: 1, text: 'Acme Deutsch', language: 1031 },
      { id: 16, text: 'Acme' },
      { id: 21, text: 'Acme WWS', language: 1031 },
      { id: 21, text: 'Acme Autre', language: 1036 },
    ]
    // Id 16 repeats "Acme" and adds nothing. Id 21 has no English text, so the first one found
    // stays.
    expect(parseFontFile(fontFile({ names })).familyNames).toEqual(['Acme', 'Acme WWS'])
  })

  it('may hold several fonts, of which the first that is variable counts', () => {
    const stepped = fontFile({ axes: [weight], names: [{ id: 1, text: 'Stepped' }] })
    const variable = fontFile({ axes: [weight], names: [{ id: 1, text: 'Variable' }], emptyTables: ['CFF2'] })
    const familyOf = (file: Uint8Array) => parseFontFile(file).familyNames[0]
    // The first face has axes but only fixed instances, so it is held back while the search goes
    // on.
    expect(familyOf(fontCollection([stepped, variable]))).toBe('Variable')
    expect(familyOf(fontCollection([fontFile({}), stepped, stepped]))).toBe('Stepped')
    // The collection announces 1000 faces but holds one, which must survive the failed attempts
    // after it.
    expect(familyOf(fontCollection([stepped], 1000))).toBe('Stepped')
  })

  it('that is compressed or damaged tells nothing, and never fails', () => {
    const whole = fontFile({ axes: [weight], names: [{ id: 1, text: 'Acme' }], emptyTables: ['gvar'] })
    expect(parseFontFile(whole.slice(0, 11))).toEqual(empty)
    expect(parseFontFile(new TextEncoder().encode('wOF2 and more of it'))).toEqual(empty)
    for (let length = 12; length < whole.length; length += 7) {
      expect(() => parseFontFile(whole.slice(0, length))).not.toThrow()
      // Leaves the front intact and garbles what follows, so the damage reaches ever deeper parts
      // of the parser. Only the absence of errors is checked, not the result.
      const noise = whole.map((byte, index) => (index > length ? (byte * 31 + index) & 255 : byte))
      expect(() => parseFontFile(noise)).not.toThrow()
    }
  })
})

it('takes a family name with further words for the same family', () => {
  // Further words count only after a separator, so "AcmeSans" and "Acme Sansation" don't match,
  // and an empty name matches nothing here.
  const matches = ['acme_sans', 'Acme-Sans', 'Acme Sans Display', 'AcmeSans', 'Acme Sansation', '']
  expect(matches.map((name) => familyNamesMatch('Acme Sans', name))).toEqual([true, true, true, false, false, false])
})
