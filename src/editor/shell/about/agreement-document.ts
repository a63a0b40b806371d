interface AgreementDocument {
  title: string
  /** Empty when the text names no date. */
  lastUpdated: string
  preamble: string[]
  sections: { heading: string; lines: string[] }[]
}

/** Plain text with a title, a date, and sections that begin with a numbered heading. */
export function parseAgreement(text: string): AgreementDocument {
  const [title = '', ...lines] = text
    .split('\n')
    .map((line) => line.trimEnd())
    .filter((line) => line !== '' && !/^-{10,}$/.test(line))
  const agreement: AgreementDocument = { title, lastUpdated: '', preamble: [], sections: [] }
  for (const line of lines) {
    const date = agreement.lastUpdated ? undefined : /^last updated:\s*(.*)/i.exec(line)?.[1]
    if (date !== undefined) agreement.lastUpdated = date
    else if (/^\d+\.\s+[A-Z]/.test(line)) agreement.sections.push({ heading: line, lines: [] })
    else (agreement.sections.at(-1)?.lines ?? agreement.preamble).push(line)
  }
  return agreement
}

/** Paragraphs as texts, and each run of lines that begin with "- " as the list of its items. */
export function agreementBlocks(lines: readonly string[]): (string | string[])[] {
  const blocks: (string | string[])[] = []
  for (const line of lines) {
    const last = blocks.at(-1)
    if (!line.startsWith('- ')) blocks.push(line)
    else if (Array.isArray(last)) last.push(line.slice(2))
    else blocks.push([line.slice(2)])
  }
  return blocks
}
