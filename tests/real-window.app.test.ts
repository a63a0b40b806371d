/*
 * Runs the application on a virtual X display with its own window manager and sends it key and
 * pointer events through xdotool, as a real desktop would. The suite is skipped unless all four
 * programs are found. `beforeAll` starts the X server, then the window manager, then the
 * application, and imports a picture into the composition. The tests share that window and run in
 * order, the colour wheel and renaming tests working on the imported layer.
 */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { copyFileSync } from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { findProgram } from '../src/host/platform/find-program.ts'
import { ApplicationBench } from './application-bench.ts'

const hasDesktop = ['Xvfb', 'openbox', 'xdotool', 'xprop'].every((name) => findProgram(name))

// Keys sent through the debugging protocol never reach the browser's own commands; these come from the X server.
describe.runIf(hasDesktop)('on a desktop of its own', () => {
  const bench = new ApplicationBench()
  const desktop: ChildProcess[] = []
  let page: Page
  // A function and not a constant, because DISPLAY joins the bench's environment only in
  // `beforeAll`; a copy made here would lack it.
  const environment = () => ({ ...process.env, ...bench.environment })
  const run = (program: string, ...args: (string | number)[]) =>
    execFileSync(program, args.map(String), { env: environment(), encoding: 'utf8' }).trim()
  // The window manager keeps the ids of its windows in this property of the root window. Without a
  // match the list is empty.
  const windows = () => run('xprop', '-root', '_NET_CLIENT_LIST').match(/0x[\da-f]+/g) ?? []
  const named = (label: string) => page.locator(`[aria-label^="${label}"]`).first()

  beforeAll(async () => {
    // With `-displayfd 1` the server picks a free display itself and writes its number to standard
    // output: "99\n" becomes ":99" below.
    const server = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', '1400x900x24'], {
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    const display = `:${String((await once(server.stdout, 'data'))[0]).trim()}`
    Object.assign(bench.environment, { DISPLAY: display, WAYLAND_DISPLAY: '' })
    desktop.push(spawn('openbox', { env: environment(), stdio: 'ignore' }), server)
    page = await bench.start()
    const picture = path.join(bench.folder, 'banner.jpg')
    copyFileSync('public/splash-banner.jpg', picture)
    bench.answerDialog(picture)
    await named('File menu').click()
    await page.getByRole('menuitem', { name: 'Import', exact: true }).hover()
    await page.getByRole('menuitem', { name: 'Media', exact: true }).click()
    await page.getByText('banner').first().dragTo(page.locator('[data-dock-panel="viewport"]'))
  })
  afterAll(async () => {
    // The application goes before the display it draws on, and `desktop` lists openbox ahead of
    // the server for the same reason.
    await bench.close()
    for (const program of desktop) program.kill()
  })

  it('imported from the system’s dialog, which belongs to the window', () => {
    // xprop prints ids in hexadecimal and the dialog is given a decimal one: 0x1400003 becomes
    // 20971523. Comparing the whole array also demands that exactly one dialog was opened.
    expect(bench.dialogs).toEqual([expect.stringContaining(`--attach=${Number(windows()[0])}`)])
  })

  it('pushes a colour wheel beyond the edge of the screen, in one undo step; Escape takes that back', async () => {
    await page.getByRole('tab', { name: 'banner' }).click()
    await named('Search effects').fill('Color Correction')
    await named('Apply Color Correction effect').dblclick()
    await named('Expand Color Wheels').click()
    const wheel = named('Midtones color wheel')
    await wheel.scrollIntoViewIfNeeded()
    const { x, y } = (await wheel.boundingBox())!
    // Where the page begins on the screen.
    const [left, top] = await page.evaluate(() => [screenX, screenY + outerHeight - innerHeight])
    const offset = () => wheel.getAttribute('aria-valuenow')
    async function push(...end: string[]) {
      run('xdotool', 'mousemove', x + left! + 40, y + top! + 40, 'mousedown', 1)
      // What is moved before the browser holds the pointer counts only up to the edge.
      const moveOn = () => run('xdotool', 'mousemove_relative', '--', -50, 0)
      // Each poll first moves the pointer another 50 pixels to the left and then reads the wheel,
      // so the pushing goes on until the value has reached 1.
      await expect.poll(() => (moveOn(), offset())).toBe('1')
      run('xdotool', ...end)
    }
    await push('mouseup', '1')
    // Sent once only: had the many small moves made several undo steps, the wheel would not be
    // back at 0.
    run('xdotool', 'key', 'ctrl+z')
    await expect.poll(offset).toBe('0')
    // Nobody lets go in the same moment, and the browser needs one to give the pointer back.
    await push('key', 'Escape', 'sleep', '0.2', 'mouseup', '1')
    // No undo was sent this time, so the zero is the work of Escape.
    await expect.poll(offset).toBe('0')
  })

  it('keeps the browser’s keys from it, also in a field that keeps its keys to itself', async () => {
    await page.locator('[data-dock-panel="timeline"]').getByText('banner').first().click()
    run('xdotool', 'key', 'F2')
    const field = named('Rename layer')
    await field.waitFor()
    const keys = ['F5', 'ctrl+r', 'ctrl+p', 'ctrl+f', 'ctrl+shift+c', 'F12', 'ctrl+shift+i', 'ctrl+w', 'ctrl+F4']
    run('xdotool', 'key', ...keys, 'ctrl+shift+Delete', 'ctrl+t', 'alt+Left', 'ctrl+plus', 'F7')
    // Whatever the browser had opened would have taken these, or ended the renaming.
    run('xdotool', 'key', 'ctrl+a', 'o', 'k', 'ctrl+a', 'ctrl+c', 'End', 'ctrl+v')
    await expect.poll(() => field.inputValue()).toBe('okok')

    await field.click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Select All' }).click()
    await field.click({ button: 'right', position: { x: 8, y: 8 } })
    await page.getByRole('menuitem', { name: 'Paste' }).click()
    // Paste has replaced the selected "okok" by the "ok" on the clipboard, so the second right
    // click must have left the selection alone.
    await expect.poll(() => field.inputValue()).toBe('ok')

    run('xdotool', 'key', 'Return', 'shift+Escape', 'F12', 'ctrl+w', 'F5', 'ctrl+n')
    // ctrl+n was the last key sent, so its dialog shows that the ones before it have been dealt
    // with.
    await page.getByRole('dialog').waitFor()
    expect(await page.getByText('Unsaved Changes').count()).toBe(0)
    // A new window, a new tab or a changed zoom from the keys above would each alter one of these
    // three numbers.
    expect([windows().length, page.context().pages().length, await page.evaluate(() => devicePixelRatio)]).toEqual([
      1, 1, 1,
    ])
  })

  it('gives a window that was made too small its smallest size', async () => {
    const session = await page.context().newCDPSession(page)
    const { windowId } = await session.send('Browser.getWindowForTarget')
    await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } })
    // The window manager leaves the maximized state in its own time, and resizing has to wait for
    // that.
    await vi.waitFor(() => expect(run('xprop', '-id', windows()[0]!, '_NET_WM_STATE')).not.toContain('MAXIMIZED'))
    run('xdotool', 'windowsize', windows()[0]!, 640, 420)
    const bounds = async () => (await session.send('Browser.getWindowBounds', { windowId })).bounds
    await expect.poll(bounds).toMatchObject({ width: 900, height: 620 })
  })
})
