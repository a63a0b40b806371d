/** As people sort names: "Layer 2" before "Layer 10", and capitals beside small letters. */
export const { compare: compareNames } = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })
