// Which folder of src/ may import from which: each only from those that stand before it.
const order = [
  ['base'],
  ['bridge'],
  ['document'],
  ['formulas/language'],
  ['render'],
  ['media'],
  ['preview'],
  ['tracking', 'rigid-bodies'],
  ['editor/state'],
  ['editor/kit'],
]
/** Folders with interface code: they may import everything but the host. */
const interfaceFolders = [
  'editor/shell',
  'editor/viewport',
  'editor/timeline',
  'editor/inspector',
  'formulas/editor',
  'media/project-panel',
  'media/dialogs',
  'preview/export-dialog',
  'tracking/window',
  'rigid-bodies/window',
  'mcp',
]
const all = [...order.flat(), ...interfaceFolders]

/** A pattern for relative imports from `own` that end in `other`. */
function relativeTo(own, other) {
  const [ownTop] = own.split('/')
  const [otherTop, ...rest] = other.split('/')
  if (ownTop !== otherTop) return other
  return rest.join('/')
}

function restrict(own, allowed, packages) {
  const banned = all.filter((other) => other !== own && !allowed.includes(other) && !own.startsWith(`${other}/`))
  const names = [...banned.map((other) => relativeTo(own, other)).filter(Boolean), ...(own === 'host' ? [] : ['host'])]
  return {
    files: [`src/${own}/**`],
    rules: {
      'no-restricted-imports': [
        'error',
        {
          patterns: [
            { regex: `^(\\.\\./)+(${names.join('|')})/`, message: `${own}/ may not import this folder` },
            ...(packages ? [{ regex: packages, message: `${own}/ also runs in workers, without an interface` }] : []),
          ],
        },
      ],
    },
  }
}

const interfacePackages = '^(react|react-dom|@base-ui/react|@floating-ui/react|lucide-react)(/|$)'
const layers = order.flatMap((group, index) =>
  group.map((own) =>
    restrict(own, order.slice(0, index).flat(), own.startsWith('editor/kit') ? null : interfacePackages),
  ),
)

export default {
  plugins: ['typescript', 'react', 'import', 'unicorn', 'oxc', 'promise', 'vitest'],
  categories: { correctness: 'error' },
  ignorePatterns: ['build', 'vendor', 'node_modules'],
  rules: {
    'import/default': 'off',
    'unicorn/no-useless-spread': 'off',
    'promise/no-callback-in-promise': 'off',
    'import/no-cycle': 'error',
    'react/rules-of-hooks': 'error',
    'typescript/no-misused-promises': 'error',
    'typescript/no-explicit-any': 'error',
  },
  overrides: [
    ...layers,
    ...interfaceFolders.map((own) => restrict(own, all, null)),
    restrict('host', ['base', 'bridge'], interfacePackages),
  ],
}
