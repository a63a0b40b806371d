/*
 * Turns one ordered list of folders into lint rules, so that a folder imports only from those
 * listed before it. Loading the config first compares the list with the folders on disk and throws
 * for one that has no place. `restrict` then writes the import bans of a folder, and the export
 * joins them with the general rules. Where several overrides set the same rule for a file, the
 * last one counts, so their order matters.
 */
import { readdirSync } from 'node:fs'
import path from 'node:path'

// Which folder of src/ may import from which: each only from the lines above its own.
const inDocument = ['records', 'color', 'geometry', 'paths', 'effects', 'evaluation', 'text', 'layers', 'testing'].map(
  (room) => `document/${room}`,
)
const inRender = ['gpu', 'effects', 'content', 'compositor', 'testing'].map((room) => `render/${room}`)
const engines = [
  ...['base', 'bridge', ...inDocument, 'formulas', 'sound', ...inRender],
  ...['media', 'preview', 'tracking', 'rigid-bodies'],
]
const panels = ['project', 'viewport', 'timeline', 'inspector']
const windows = ['export', 'tracking', 'rigid-bodies', 'preferences']
/**
 * Names that share a line may not import each other, because `order.slice(0, index)` leaves out
 * the line itself: editor/timeline may use editor/kit, but neither editor/viewport nor mcp.
 */
const order = [
  ...engines.map((engine) => [engine]),
  ['editor/state'],
  ['editor/kit'],
  ['editor/services'],
  ['editor/commands'],
  ['editor/properties'],
  [...[...panels, ...windows].map((name) => `editor/${name}`), 'mcp'],
  ['editor/shell'],
]
/** These hold folders with a place of their own in the order. */
const divided = ['document', 'render', 'editor']
for (const parent of ['', ...divided]) {
  const source = path.join(import.meta.dirname, 'src', parent)
  const rooms = readdirSync(source, { withFileTypes: true }).filter((entry) => entry.isDirectory())
  for (const own of rooms.map(({ name }) => path.posix.join(parent, name))) {
    if ([...order.flat(), ...divided, 'host'].includes(own)) continue
    const files = readdirSync(path.join(source, path.basename(own)), { recursive: true, withFileTypes: true })
    // `every` also holds for an empty folder, so one without files, or with nothing but tests,
    // needs no place yet.
    if (files.every((file) => file.isDirectory() || /\.test\.tsx?$/.test(file.name))) continue
    throw new Error(`Give src/${own}/ its place in the order of folders, in oxlint.config.mjs`)
  }
}
const withoutInterface = [...engines, 'editor/state', 'mcp', 'host']
const interfacePackages = '^(react|react-dom|@base-ui/react|lucide-react)(/|$)|\\.(css|tsx)$'
/**
 * Globs are made for zero to four folders below a room. A file nested deeper matches none of them
 * and gets no import bans.
 */
const DEEPEST_FOLDER = 4

const bareKeyframeId = {
  property: 'kfId',
  message: 'Duplicated layers share keyframe ids: use KeyframeSet, isSameKeyframe, keyframeKey or groupByProperty.',
}
/** These keep an id together with its layer and path. */
const keyframeIdReaders = [
  'src/editor/state/properties/keyframe-{set,refs}.ts',
  'src/editor/state/selection-records.ts',
  'src/editor/timeline/element-markers.ts',
  '**/*.test.{ts,tsx}',
]

/**
 * One override for each depth below `own`: a name such as tracking/ is an engine or a window depending on how many
 * folders the path goes up.
 */
function restrict(own, allowed, names = '*') {
  const banned = [...order.flat(), 'host'].filter((other) => other !== own && !allowed.includes(other))
  const packages = withoutInterface.includes(own)
    ? [{ regex: interfacePackages, message: `${own}/ runs without an interface` }]
    : []
  return Array.from({ length: DEEPEST_FOLDER + 1 }, (_, depth) => {
    // In editor/timeline itself, `../../tracking` is the engine and `../tracking` the window; one
    // folder further down, `../../tracking` is the window.
    const paths = banned.map((other) => '../'.repeat(depth) + path.posix.relative(own, other))
    // The closing slash keeps a folder's name from also matching longer names that begin with it.
    const regex = `^(${paths.join('|').replaceAll('.', '\\.')})/`
    const patterns = [{ regex, message: `${own}/ may not import this folder` }, ...packages]
    return {
      files: [`src/${own}/${'*/'.repeat(depth)}${names}`],
      rules: { 'no-restricted-imports': ['error', { patterns }] },
    }
  })
}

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
    ...order.flatMap((line, index) => line.flatMap((own) => restrict(own, order.slice(0, index).flat()))),
    // Tests may use every room of their own engine.
    ...[inDocument, inRender].flatMap((rooms) => {
      // Reaches up to the engine's last room, testing, so a test in render/gpu may use
      // render/compositor, which other code there may not. Coming later, these overrides replace
      // the stricter ones for test files.
      const allowed = engines.slice(0, engines.indexOf(rooms.at(-1)) + 1)
      return rooms.flatMap((own) => restrict(own, allowed, '*.{test,bench,browser-bench}.{ts,tsx}'))
    }),
    ...restrict('host', ['base', 'bridge']),
    { files: ['src/**'], rules: { 'no-restricted-properties': ['error', bareKeyframeId] } },
    { files: keyframeIdReaders, rules: { 'no-restricted-properties': 'off' } },
  ],
}
