import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { createMemorySettings, replaceSettingsStorage, settingsStorage } from '../../base/settings-storage.ts'
import { createFakeDesktopBridge } from '../../bridge/testing/fake-desktop-bridge.ts'
import { mount, unmount } from '../kit/testing/browser-input.ts'
import { findTooltipTarget, resolveTooltipText } from '../kit/tooltips/element-tooltip.ts'
import { changeDocumentWithoutUndo } from '../state/document-commit.ts'
import { openTestComp, testLayer } from '../state/testing/test-store.ts'
import { lacksUsualCodec } from '../../preview/export/encoders.ts'
import { RENDER_SETTINGS_KEY } from '../../preview/export/render-settings.ts'
import { ExportDialog } from './export-dialog.tsx'
import { elapsedText } from './export-status.tsx'

let restoreSettings: () => void
beforeEach(() => {
  restoreSettings = replaceSettingsStorage(createMemorySettings())
  openTestComp([testLayer('solid', 'back')], { name: 'Opening titles', width: 64, height: 36, duration: 0.2, fps: 10 })
})
afterEach(() => {
  unmount()
  restoreSettings()
  globalThis.quorvel = undefined
})

async function choose(menu: string, option: string) {
  await page.getByRole('combobox', { name: menu, exact: true }).click()
  await page.getByRole('option', { name: option }).click()
}

it('renders with what was chosen, and keeps that for the next time', async () => {
  const download = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {})
  const close = vi.fn<() => void>()
  mount(<ExportDialog onClose={close} />)
  await choose('Output format', 'WebM')
  await userEvent.fill(page.getByLabelText('Output filename'), 'Take 2.webm')
  await expect.element(page.getByText('Take-2.webm')).toBeVisible()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Downloaded Take-2.webm')).toBeVisible()
  await expect.element(page.getByRole('img', { name: 'Last rendered output frame' })).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Open File' })).toBeVisible()
  expect(download).toHaveBeenCalledOnce()
  download.mockRestore()
  expect(JSON.parse(settingsStorage.get(RENDER_SETTINGS_KEY)!)).toMatchObject({ format: 'webm', mode: 'video-audio' })

  await choose('Export mode', 'Audio only')
  await expect.element(page.getByText('Ready to render')).toBeVisible()
  await expect.element(page.getByText('Guides & Effects')).not.toBeInTheDocument()
  await userEvent.keyboard('{Escape}')
  expect(close).toHaveBeenCalledOnce()
})

it('follows a composition that is changed while it renders', async () => {
  const back = [testLayer('solid', 'back')]
  openTestComp(back, { width: 64, height: 36, duration: 30, fps: 10 })
  mount(<ExportDialog onClose={() => {}} />)
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('group', { name: 'Render configuration' })).toHaveAttribute('inert')
  changeDocumentWithoutUndo(({ project }) => void (project.compositions[0]!.fps = 20))
  await vi.waitFor(() => expect(JSON.parse(settingsStorage.get(RENDER_SETTINGS_KEY)!)).toMatchObject({ outputFps: 20 }))
})

it('goes on with its composition when an AI client opens another one', async () => {
  mount(<ExportDialog onClose={() => {}} />)
  changeDocumentWithoutUndo(({ project }) => {
    project.compositions.push({ ...project.compositions[0]!, id: 'other', name: 'Credits', width: 32 })
    project.activeCompId = 'other'
  })
  await expect.element(page.getByRole('combobox', { name: 'Output resolution' })).toHaveTextContent('64 × 36')
  changeDocumentWithoutUndo(({ project }) => void project.compositions.shift())
  await expect.element(page.getByRole('combobox', { name: 'Output resolution' })).toHaveTextContent('64 × 36')
})

it('does not replace the film that it renders', async () => {
  const { bridge } = createFakeDesktopBridge({ dirValid: async () => true, fileExists: async () => true })
  globalThis.quorvel = bridge
  settingsStorage.set(RENDER_SETTINGS_KEY, JSON.stringify({ dirPath: '/desk', location: '/desk' }))
  openTestComp([testLayer('video', 'shot', {}, { assetId: 'film' })], { name: 'Guest', width: 64, height: 36 })
  changeDocumentWithoutUndo(({ project }) => {
    project.assets = [{ id: 'film', name: 'Guest', type: 'video', filePath: '/desk/Guest.mp4' }]
  })
  mount(<ExportDialog onClose={() => {}} />)
  await expect.element(page.getByText('would replace the file of “Guest”')).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Render', exact: true })).toBeDisabled()
  await userEvent.fill(page.getByLabelText('Output filename'), 'Guest 2')
  await expect.element(page.getByRole('button', { name: 'Render', exact: true })).toBeEnabled()
})

it('explains its number fields', async () => {
  mount(<ExportDialog onClose={() => {}} />)
  await choose('Output resolution', 'Custom dimensions')
  const tooltips = [/^Video bitrate:/, /^Output width:/].map((name) =>
    resolveTooltipText(findTooltipTarget(page.getByLabelText(name).element())!),
  )
  expect(tooltips).toEqual([expect.stringContaining('how much data'), expect.stringContaining('in pixels')])
})

it('keeps its buttons free below a tall picture', async () => {
  openTestComp([testLayer('solid', 'back')], { width: 36, height: 64 })
  const close = vi.fn<() => void>()
  mount(<ExportDialog onClose={close} />)
  await page.getByRole('button', { name: 'Cancel' }).click()
  expect(close).toHaveBeenCalledOnce()
})

it('gives the question whether to cancel the keys, wherever it was asked from', async () => {
  openTestComp([testLayer('solid', 'back')], { width: 64, height: 36, duration: 60, fps: 10 })
  const close = vi.fn<() => void>()
  mount(<ExportDialog onClose={close} />)
  await page.getByRole('button', { name: 'Render', exact: true }).click()
  const question = page.getByRole('alertdialog')
  await page.getByRole('button', { name: 'Close render output' }).click()
  await expect.element(question).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(question).not.toBeInTheDocument()
  await page.getByRole('button', { name: 'Close render output' }).click()
  await userEvent.keyboard('{Enter}')
  expect(close).toHaveBeenCalledOnce()
})

it('says why it can’t render', async () => {
  const { bridge } = createFakeDesktopBridge({ dirValid: async () => false, fileExists: async () => false })
  globalThis.quorvel = bridge
  mount(<ExportDialog onClose={() => {}} />)
  await expect.element(page.getByText('No output folder chosen. Click Browse')).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Render', exact: true })).toBeDisabled()
})

it('says before the start that very large films get a codec that few expect', async () => {
  openTestComp([testLayer('solid', 'back')], { width: 5120, height: 2880 })
  mount(<ExportDialog onClose={() => {}} />)
  await expect.element(page.getByText('coded in VP9')).toBeVisible()
  await choose('Output resolution', 'Half')
  await expect.element(page.getByText('coded in VP9')).not.toBeInTheDocument()
  expect(await lacksUsualCodec('mp4', { width: 1281, height: 721, fps: 30, bitrate: 1e6 })).toBe(false)
})

it('estimates the time left once there is something to go by', () => {
  expect([elapsedText(3725, 0.01), elapsedText(30, 0.5), elapsedText(90, 0.5, 80)]).toEqual([
    '62:05 elapsed',
    '0:30 elapsed · ~0:30 left',
    '1:30 elapsed · ~0:10 left',
  ])
})
