import react from '@vitejs/plugin-react'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { CountReporter } from './tools/count-reporter.ts'
import { PATIENCE_MS } from './tools/patience.ts'
import { scriptText } from './tools/script-text.ts'

/** Packages that are only loaded when needed: found during a test, they would reload it. */
const lazyPackages = [
  ...['autocomplete', 'commands', 'language', 'lint', 'search', 'state', 'view'].map((name) => `@codemirror/${name}`),
  '@mediabunny/aac-encoder',
  'ag-psd',
  'fflate',
  'idb-keyval',
  'mediabunny',
  'three',
  'turbores',
  '@zip.js/zip.js',
]

const browserArgs = ['--use-angle=swiftshader', '--enable-unsafe-swiftshader']

export default defineConfig({
  // As the application is built: the compiler keeps what a component has computed from its inputs.
  plugins: [react({ compiler: true }), scriptText()],
  optimizeDeps: {
    entries: ['src/**/*.worker.ts', 'src/editor/main.tsx', 'src/**/*.browser.test.{ts,tsx}'],
    include: lazyPackages,
  },
  server: { headers: { 'Cross-Origin-Opener-Policy': 'same-origin', 'Cross-Origin-Embedder-Policy': 'require-corp' } },
  test: {
    isolate: false,
    setupFiles: ['./tools/patient-tests.ts'],
    // For machines that do much else meanwhile: longer than several waits together.
    testTimeout: 300_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: PATIENCE_MS } },
    reporters: ['default', new CountReporter()],
    projects: [
      {
        extends: true,
        test: {
          name: 'node',
          isolate: true,
          include: ['src/**/*.test.ts', 'tools/**/*.test.ts', 'scripts/**/*.test.mjs'],
          exclude: ['**/*.browser.test.ts'],
        },
      },
      {
        extends: true,
        test: {
          name: 'app',
          include: ['tests/**/*.app.test.ts'],
          fileParallelism: false,
          sequence: { groupOrder: 2 },
        },
      },
      {
        extends: true,
        test: {
          name: 'browser',
          setupFiles: ['./src/editor/shell/testing/fresh-page.ts'],
          include: ['src/**/*.browser.test.{ts,tsx}'],
          // All pages draw in one process. With more of them, each waits longer, and all together take longer.
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({
              actionTimeout: PATIENCE_MS,
              launchOptions: { executablePath: process.env['CHROMIUM'] ?? '/usr/bin/chromium', args: browserArgs },
            }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
    ],
  },
})
