import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { scriptText } from './script-text.ts'

// A real GPU is used where there is one.
const args = ['--ignore-gpu-blocklist', '--enable-unsafe-swiftshader']

/** For `npm run bench`: one file at a time, so that none takes the other's processor. */
export default defineConfig({
  plugins: [scriptText()],
  // The tests' own cache would be thrown away with every change between the two.
  cacheDir: 'node_modules/.vite-bench',
  server: { headers: { 'Cross-Origin-Opener-Policy': 'same-origin', 'Cross-Origin-Embedder-Policy': 'require-corp' } },
  optimizeDeps: { entries: ['src/**/*.browser-bench.ts'] },
  test: {
    fileParallelism: false,
    projects: [
      { extends: true, test: { name: 'node', benchmark: { include: ['{src,tests}/**/*.bench.ts'] } } },
      {
        extends: true,
        test: {
          name: 'browser',
          benchmark: { include: ['src/**/*.browser-bench.ts'] },
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({
              launchOptions: { executablePath: process.env['CHROMIUM'] ?? '/usr/bin/chromium', args },
            }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
    ],
  },
})
