import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { rolldown } from 'rolldown'
import type { Plugin } from 'vite'
import type { HdrCheckPayload } from './hdr-check/check-types.ts'

const FOLDER = path.join(import.meta.dirname, 'hdr-check')

/**
 * A page of its own, beside the editor, that proves on any machine that its GPU computes the colour effects rightly. It
 * holds everything that it needs, so that it also opens from the disk.
 */
export async function buildHdrCheckPage(): Promise<string> {
  const [html, { hdrCheckPayload }, { verifyHdrColorGpu }] = await Promise.all([
    readFile(path.join(FOLDER, 'page.html'), 'utf8'),
    load<{ hdrCheckPayload: () => HdrCheckPayload }>('payload.ts'),
    load<{ verifyHdrColorGpu: () => void }>('verify-hdr-color-gpu.ts'),
  ])
  // A closing tag within the data would end the script.
  const payload = JSON.stringify(hdrCheckPayload()).replaceAll('<', '\\u003c')
  const script = `
const result = document.getElementById('result')
try {
  const checked = verifyHdrColorGpu(${payload})
  document.title = 'PASS ' + checked.passed + ' GPU cases'
  result.textContent = JSON.stringify(checked)
} catch (error) {
  document.title = 'FAIL GPU checks'
  result.textContent = error.stack
}
${verifyHdrColorGpu.toString()}
`
  return html.replace('</script>', () => `${script}</script>`)
}

/** Runs a module of the page here. */
async function load<Exports>(file: string): Promise<Exports> {
  const bundle = await rolldown({ input: path.join(FOLDER, file), platform: 'node', logLevel: 'silent' })
  const { output } = await bundle.generate({ format: 'esm' })
  await bundle.close()
  return (await import(`data:text/javascript,${encodeURIComponent(output[0].code)}`)) as Exports
}

/** Ships the page with every build. */
export function hdrCheckPage(nonce: string): Plugin {
  return {
    name: 'hdr-check-page',
    apply: 'build',
    applyToEnvironment: ({ name }) => name === 'client',
    async generateBundle() {
      const page = await buildHdrCheckPage()
      const source = page.replace('<script>', `<script nonce="${nonce}">`)
      this.emitFile({ type: 'asset', fileName: 'hdr-check.html', source })
    },
  }
}
