/** What the text of a formula is parsed into. It never changes afterwards and is shared by all runs. */

export type DeclarationKind = 'var' | 'let' | 'const'

export interface DeclarationNode {
  t: 'decl'
  kind: DeclarationKind
  entries: readonly { name: string; init?: FormulaExpression }[]
}

export interface BlockNode {
  t: 'block'
  body: readonly FormulaStatement[]
}

interface ReturnNode {
  t: 'ret'
  e?: FormulaExpression
}

export interface ExpressionStatement {
  t: 'expr'
  e: FormulaExpression
}

export interface ForNode {
  t: 'for'
  init?: DeclarationNode | ExpressionStatement
  test?: FormulaExpression
  update?: FormulaExpression
  body: FormulaStatement
}

/** For-of. */
export interface EachNode {
  t: 'each'
  kind: DeclarationKind
  name: string
  iterable: FormulaExpression
  body: FormulaStatement
}

export interface WhileNode {
  t: 'while'
  test: FormulaExpression
  /** The test comes after the body. */
  post: boolean
  body: FormulaStatement
}

export type FormulaStatement =
  | DeclarationNode
  | ExpressionStatement
  | { t: 'if'; c: FormulaExpression; then: FormulaStatement; else?: FormulaStatement }
  | BlockNode
  | ForNode
  | EachNode
  | WhileNode
  | { t: 'break' }
  | { t: 'continue' }
  | ReturnNode

interface NameNode {
  t: 'id'
  name: string
}

export interface MemberNode {
  t: 'mem'
  o: FormulaExpression
  name: string
}

export interface IndexNode {
  t: 'idx'
  o: FormulaExpression
  i: FormulaExpression
}

export interface FunctionNode {
  t: 'function'
  name?: string
  params: readonly string[]
  /** An arrow's expression stands in a `ret`. */
  body: BlockNode | ReturnNode
}

export interface UnaryNode {
  t: 'un'
  op: '-' | '+' | '!' | 'typeof'
  a: FormulaExpression
}

export interface BinaryNode {
  t: 'bin'
  op: string
  a: FormulaExpression
  b: FormulaExpression
}

export interface CallNode {
  t: 'call'
  f: FormulaExpression
  args: readonly FormulaExpression[]
}

export interface UpdateNode {
  t: 'update'
  op: '++' | '--'
  prefix: boolean
  target: FormulaExpression
}

export interface AssignmentNode {
  t: 'assign'
  target: NameNode | MemberNode | IndexNode
  op: string
  v: FormulaExpression
}

export type FormulaExpression =
  | { t: 'lit'; v: number | string | boolean | null | undefined }
  | NameNode
  | { t: 'arr'; items: readonly FormulaExpression[] }
  | { t: 'record'; entries: readonly { name: string; v: FormulaExpression }[] }
  | FunctionNode
  | UnaryNode
  | BinaryNode
  | { t: 'cond'; c: FormulaExpression; a: FormulaExpression; b: FormulaExpression }
  | MemberNode
  | IndexNode
  | CallNode
  | UpdateNode
  | AssignmentNode
