// From the compatibility decompositions of the Unicode character database: each letter with its isolated form. The
// final form follows it and, for letters that join on both sides, the initial and the medial one.
const DUAL_JOINING = `
  0626:fe89 0628:fe8f 062a:fe95 062b:fe99 062c:fe9d 062d:fea1 062e:fea5 0633:feb1 0634:feb5 0635:feb9
  0636:febd 0637:fec1 0638:fec5 0639:fec9 063a:fecd 0641:fed1 0642:fed5 0643:fed9 0644:fedd 0645:fee1
  0646:fee5 0647:fee9 064a:fef1 0679:fb66 067a:fb5e 067b:fb52 067e:fb56 067f:fb62 0680:fb5a 0683:fb76
  0684:fb72 0686:fb7a 0687:fb7e 06a4:fb6a 06a6:fb6e 06a9:fb8e 06ad:fbd3 06af:fb92 06b1:fb9a 06b3:fb96
  06bb:fba0 06be:fbaa 06c1:fba6 06cc:fbfc 06d0:fbe4`
const RIGHT_JOINING = `
  0622:fe81 0623:fe83 0624:fe85 0625:fe87 0627:fe8d 0629:fe93 062f:fea9 0630:feab 0631:fead 0632:feaf
  0648:feed 0671:fb50 0688:fb88 068c:fb84 068d:fb82 068e:fb86 0691:fb8c 0698:fb8a 06ba:fb9e 06c0:fba4
  06c5:fbe0 06c6:fbd9 06c7:fbd7 06c8:fbdb 06c9:fbe2 06cb:fbde 06d2:fbae 06d3:fbb0`

/** Code points of the isolated, final, initial and medial form; 0 where a letter has none. */
type LetterForms = readonly [isolated: number, final: number, initial: number, medial: number]

export const ARABIC_FORMS: ReadonlyMap<number, LetterForms> = new Map([
  ...readRows(DUAL_JOINING, (first) => [first, first + 1, first + 2, first + 3]),
  ...readRows(RIGHT_JOINING, (first) => [first, first + 1, 0, 0]),
  [0x0621, [0xfe80, 0, 0, 0]],
  [0x0649, [0xfeef, 0xfef0, 0xfbe8, 0xfbe9]],
])

/** The isolated and final ligature of lam with the alef that follows it. */
export const LAM_ALEF_FORMS: ReadonlyMap<number, readonly [isolated: number, final: number]> = new Map([
  [0x0622, [0xfef5, 0xfef6]],
  [0x0623, [0xfef7, 0xfef8]],
  [0x0625, [0xfef9, 0xfefa]],
  [0x0627, [0xfefb, 0xfefc]],
])

function readRows(rows: string, formsOf: (isolated: number) => LetterForms): [number, LetterForms][] {
  return rows
    .trim()
    .split(/\s+/)
    .map((pair) => [parseInt(pair.slice(0, 4), 16), formsOf(parseInt(pair.slice(5), 16))])
}
