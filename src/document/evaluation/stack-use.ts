/**
 * How much of the thread's stack evaluation has in use, for limits that have to be reached before its end: an expression
 * or a statement of a formula is one level, and so is a parent. A worker has room for about 700 of them.
 */
export const stackUse = { levels: 0 }
