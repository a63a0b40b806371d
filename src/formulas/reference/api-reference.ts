import { APP_VERSION } from '../../bridge/app-config.ts'
import { FORMULA_BUILTINS } from '../built-ins.ts'
import { FORMULA_MATH } from '../formula-math.ts'
import { isFormulaFunction } from '../formula-values.ts'
import { FORMULA_OPERATORS, FORMULA_RESERVED_WORDS } from '../formula-vocabulary.ts'
import { type FormulaRefEntry, formulaRefEntry } from './formula-ref-entry.ts'
import { FORMULA_FUNCTION_DOCS } from './function-docs.ts'
import { FORMULA_METHOD_DOCS } from './method-docs.ts'
import { FORMULA_KEYWORD_HELP, FORMULA_MATH_HELP, FORMULA_OPERATOR_HELP } from './syntax-help.ts'
import { FORMULA_VALUE_DOCS } from './value-docs.ts'

const NOTE =
  'Signatures use documentation types: they are not code to paste into a formula. Optional arguments end with "?". ' +
  '`ref` means a property reference and `layer` an actual layer object. Adapt examples that need a named layer or ' +
  'effect to properties.json.'

const MATH_ARGUMENTS: ReadonlyMap<string, readonly [parameters: string, example: string]> = new Map([
  ['atan2', ['y: number, x: number', '1, 1']],
  ['pow', ['base: number, exponent: number', '2, 3']],
  ['min', ['...values: number[]', '3, 4']],
  ['max', ['...values: number[]', '3, 4']],
  ['hypot', ['...values: number[]', '3, 4']],
])

function formatApiEntry(name: string, { signature, returns, description, example }: FormulaRefEntry): string {
  return `### ${name}\n\n\`${signature}\` → ${returns}\n\n${description}\n\nExample: \`${example}\`\n`
}

const formatApiEntries = (docs: ReadonlyMap<string, FormulaRefEntry>) =>
  [...docs].map(([name, entry]) => formatApiEntry(name, entry))

function mathEntries(): string {
  const entries = [...FORMULA_MATH].map(([member, value]) => {
    const name = `Math.${member}`
    const help = FORMULA_MATH_HELP.get(member)
    if (typeof value === 'number') return `### ${name}\n\nnumber = ${value}. ${help ?? ''}\n`
    const [parameters, example] = MATH_ARGUMENTS.get(member) ?? ['x: number', '1']
    const description = help ?? 'Supported numeric Math function.'
    return formatApiEntry(name, formulaRefEntry(`${name}(${parameters})`, 'number', description, `${name}(${example})`))
  })
  return entries.join('\n')
}

function keywordEntries(): string[] {
  return [...FORMULA_KEYWORD_HELP]
    .filter(([word]) => word !== 'in' && !FORMULA_RESERVED_WORDS.has(word))
    .map(([word, help]) => `- \`${word}\`: ${help}`)
}

function tokenEntries(): string {
  const describe = (token: string) =>
    FORMULA_OPERATOR_HELP.get(token) ?? (token.endsWith('=') ? 'Compound local assignment.' : 'Syntax punctuation.')
  return FORMULA_OPERATORS.map((token) => `- \`${token}\`: ${describe(token)}`).join('\n')
}

function checkDocumentation(): void {
  const missing = [...FORMULA_BUILTINS].filter(
    ([name, value]) => isFormulaFunction(value) && !FORMULA_FUNCTION_DOCS.has(name),
  )
  if (missing.length > 0) throw new Error(`Missing formula documentation: ${missing.map(([name]) => name).join(', ')}`)
}

/** Everything that the language offers, in Markdown. Throws while a built-in function isn't documented. */
export function formulaApiReference(): string {
  checkDocumentation()
  const sections: [title: string, blocks: string[]][] = [
    ['Globals and host values', [...FORMULA_VALUE_DOCS].map(([name, text]) => `- \`${name}\`: ${text}.`)],
    ['Functions', formatApiEntries(FORMULA_FUNCTION_DOCS)],
    ['Math (enumerated from the interpreter)', [mathEntries()]],
    ['Allowlisted value methods', formatApiEntries(FORMULA_METHOD_DOCS)],
    ['Keywords', keywordEntries()],
    ['Tokens (from the installed lexer)', [tokenEntries()]],
  ]
  const anchorOf = (title: string) => title.toLowerCase().replaceAll(/[()]/g, '').replaceAll(' ', '-')
  return [
    `# Quorvel ${APP_VERSION} Formula API`,
    '## Contents',
    sections.map(([title]) => `- [${title}](#${anchorOf(title)})`).join('\n'),
    NOTE,
    ...sections.flatMap(([title, blocks]) => [`## ${title}`, ...blocks]),
  ].join('\n\n')
}
