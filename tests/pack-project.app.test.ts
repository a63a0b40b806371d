/*
 * Packs a project as one user, unpacks it as another and compares the rendered frame byte for
 * byte. The two benches stand for the two users, and only the archive passes between them. `page`
 * belongs to the sender first and to the receiver later, and the helpers act on whichever is
 * current.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { unzipSync } from 'fflate'
import type { Page } from 'playwright'
import { afterAll, expect, it } from 'vitest'
import { ApplicationBench } from './application-bench.ts'

const [sender, receiver] = [new ApplicationBench(), new ApplicationBench()]
afterAll(() => Promise.all([sender.close(), receiver.close()]))

let page: Page
const named = (label: string) => page.locator(`[aria-label^="${label}"]`).first()

async function chooseInMenu(submenu: string, name: string) {
  await named('File menu').click()
  await page.getByRole('menuitem', { name: submenu, exact: true }).hover()
  await page.getByRole('menuitem', { name, exact: true }).click()
}

/** The frame at the playhead, as a PNG file in the folder that the preferences name. */
async function saveFrame({ folder }: ApplicationBench): Promise<Buffer> {
  // Each call adds a folder, so the count gives the next one a new name. An empty folder means
  // that the first PNG in it is this frame.
  const frames = path.join(folder, `frames-${readdirSync(folder).length}`)
  mkdirSync(frames)
  await chooseInMenu('Settings', 'Preferences')
  await page.getByRole('button', { name: 'File Paths' }).click()
  await named('Default folder for saved frames').fill(frames)
  await page.keyboard.press('Enter')
  await named('Save current frame as PNG').click()
  const saved = () => readdirSync(frames).find((name) => name.endsWith('.png'))
  await expect.poll(saved, { timeout: 60_000 }).toBeDefined()
  return readFileSync(path.join(frames, saved()!))
}

it('packs a color-managed project that shows the same frame to another user in another folder', async () => {
  page = await sender.start()
  const picture = path.join(sender.folder, 'my banner.jpg')
  // The space in the name matters: the archive has to hold the picture as "my_banner.jpg" and the
  // project still has to find it.
  writeFileSync(picture, readFileSync('public/splash-banner.jpg'))
  sender.answerDialog(picture)
  await chooseInMenu('Import', 'Media')
  await page.getByText('my banner').first().dragTo(page.locator('[data-dock-panel="viewport"]'))
  await page.locator('[data-dock-panel="timeline"]').getByText('my banner').first().waitFor()
  const unmanaged = await saveFrame(sender)

  await chooseInMenu('Settings', 'Color Management')
  await named('Enable OCIO color management').click()
  await named('Working color space').click()
  // Closes the list without a choice, so the color space stays at ACEScg.
  await page.keyboard.press('Escape')
  await expect.poll(() => named('Working color space').textContent()).toBe('ACEScg')
  await named('Close color management').click()
  const managed = await saveFrame(sender)
  // Color management must change the picture. Otherwise the comparison at the end would pass even
  // if its settings were lost on the way.
  expect(managed.equals(unmanaged)).toBe(false)

  const archive = path.join(receiver.folder, 'Hand over.zip')
  sender.answerDialog(archive)
  await chooseInMenu('Export', 'Pack Project')
  await expect.poll(() => existsSync(archive)).toBe(true)
  // The sender is closed before the archive is opened, so the receiver has to manage without that
  // application running.
  await sender.close()
  const files = unzipSync(readFileSync(archive))
  // The order counts as well: the project file comes last.
  expect(Object.keys(files)).toEqual([
    'Hand over/assets/my_banner.jpg',
    'Hand over/color-management/settings.json',
    'Hand over/Hand over.qvel',
  ])
  for (const [name, bytes] of Object.entries(files)) {
    // `writeFileSync` doesn't create folders, and `recursive` also accepts those that an earlier
    // entry has made.
    mkdirSync(path.dirname(path.join(receiver.folder, name)), { recursive: true })
    writeFileSync(path.join(receiver.folder, name), bytes)
  }

  page = await receiver.start(path.join(receiver.folder, 'Hand over/Hand over.qvel'))
  await page.locator('[data-dock-panel="timeline"]').getByText('my banner').first().waitFor()
  expect((await saveFrame(receiver)).equals(managed)).toBe(true)
})
