/*
 * Works the application as an MCP client over HTTP while also acting as its user in the window.
 * The first test goes through the preferences: port, token, read-only access, and a restart that
 * must keep them. The group after it switches the server on with editing allowed, and its tests
 * check the results of calls by captured frames, by project data and by what the window shows. The
 * helpers use the current `client` and `page`, which have to be replaced after each restart.
 */
import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { Page } from 'playwright'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { freePort } from '../src/host/testing/free-port.ts'
import { ApplicationBench } from './application-bench.ts'

const bench = new ApplicationBench()
afterAll(() => bench.close())

let page: Page
let client: Client
const named = (label: string) => page.getByLabel(label, { exact: true }).first()
const entry = (name: string) => page.getByRole('menuitem', { name, exact: true })

/**
 * The token is fixed in the headers of this client. After the token is regenerated, the old client
 * keeps sending the old one, and a new client has to be connected.
 */
async function connect(url: string, token: string): Promise<Client> {
  const connected = new Client({ name: 'bench', version: '1' })
  const requestInit = { headers: { Authorization: `Bearer ${token}` } }
  await connected.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit }))
  return connected
}

/**
 * A failed tool call arrives as an ordinary result with `isError` set. Throwing its text lets the
 * tests expect refusals with `rejects.toThrow`.
 */
async function contentOf(name: string, args: Record<string, unknown>) {
  const result = await client.callTool({ name, arguments: args })
  const content = result.content as { text?: string; data?: string }[]
  if (result.isError) throw new Error(content[0]?.text)
  return content
}

/**
 * For tools whose first piece of content is JSON. Plain text, such as the formula reference, has
 * to be read with `contentOf`.
 */
async function call(name: string, args: Record<string, unknown> = {}) {
  return JSON.parse((await contentOf(name, args))[0]!.text!)
}

/** Red, green and blue at the left and at the right of a captured frame. */
async function capturedColors(time: number): Promise<number[][]> {
  // With `maxSize` 64, a composition of 128 × 64 comes back as 64 × 32. The points read at x 16
  // and 48, y 16, are then the centers of its left and right halves, at x 32 and 96 in the
  // composition.
  const [image] = await contentOf('capture_frame', { time, maxSize: 64 })
  return page.evaluate(async (base64) => {
    const bitmap = await createImageBitmap(new Blob([Uint8Array.from(atob(base64), (byte) => byte.charCodeAt(0))]))
    const context = new OffscreenCanvas(bitmap.width, bitmap.height).getContext('2d')!
    context.drawImage(bitmap, 0, 0)
    return [16, 48].map((x) => [...context.getImageData(x, 16, 1, 1).data.slice(0, 3)])
  }, image!.data!)
}

async function toolNames(): Promise<string[]> {
  return (await client.listTools()).tools.map(({ name }) => name)
}

async function typePort(port: number) {
  await named('MCP server port').fill(String(port))
  await page.keyboard.press('Enter')
}

it('lets a client in as far as the preferences allow', async () => {
  page = await bench.start()
  await named('File menu').click()
  await entry('Settings').hover()
  await entry('Preferences').click()
  await page.getByRole('button', { name: 'MCP Server' }).click()
  await typePort(809)
  await page.getByRole('alert').getByText('Port must be a whole number').waitFor()
  await typePort(await freePort())
  await named('Enable MCP server').click()
  await page.getByText('Running', { exact: true }).waitFor()

  await named('Copy access token').click()
  // The clipboard is written asynchronously, so it is read only after the button has confirmed the
  // copy.
  await named('Copy access token').getByText('Copied').waitFor()
  const oldToken = await page.evaluate(() => navigator.clipboard.readText())
  // Until "Show token" is pressed, the token must not be anywhere in the markup, not even in a
  // hidden field.
  expect(await page.content()).not.toContain(oldToken)
  const url = await named('MCP endpoint URL').inputValue()
  client = await connect(url, oldToken)
  expect(await toolNames()).toContain('get_project')
  expect(await toolNames()).not.toContain('add_layer')
  expect((await contentOf('get_formula_reference', {}))[0]!.text).toContain('wiggle(')
  // The query "gb" finds Gaussian Blur by its initials, and the category is matched in lower case.
  // The id that is found leads on to the description.
  const { effects } = await call('list_effects', { query: 'gb', category: 'blur & sharpen', limit: 1 })
  expect(await call('describe_effect', { effectId: effects[0].id })).toMatchObject({ name: 'Gaussian Blur' })
  // Leaving a tool off the list doesn't stop a client from calling it by name, so the call itself
  // has to be refused too.
  await expect(call('add_layer', { type: 'solid' })).rejects.toThrow('Read-only access is enabled')

  await named('Allow project edits').click()
  await page.getByRole('button', { name: 'Regenerate' }).click()
  await named('Show token').click()
  // Waits for the new token to replace the old one in the field; reading at once could return the
  // old one.
  await expect.poll(() => named('MCP access token').inputValue()).not.toBe(oldToken)
  await expect(call('get_project')).rejects.toThrow('Unauthorized')
  const token = await named('MCP access token').inputValue()
  await named('Close preferences').click()

  // The settings outlive the application, and the page is found again.
  await bench.stop()
  page = await bench.start()
  // The address from before the restart still has to work, which shows that the port was kept as
  // well as the token.
  client = await connect(url, token)
  expect(await toolNames()).toEqual(expect.arrayContaining(['get_project', 'add_layer']))
  expect(bench.log).not.toContain(token)
})

describe('a client that may edit', () => {
  beforeAll(async () => {
    await bench.stop()
    page = await bench.start()
    // Sets up the server through the page's `quorvel` object instead of the dialog. Enabling comes
    // last, since its result carries the address and the token that the client needs.
    const { url, token } = await page.evaluate(
      async (port) => {
        await quorvel!.mcpSetPort(port)
        await quorvel!.mcpSetReadOnly(false)
        return quorvel!.mcpSetEnabled(true)
      },
      await freePort(),
    )
    client = await connect(url, token)
  })

  it('builds an animation that captured frames show, and undoes it call by call', async () => {
    const [red, green, blue] = [
      [255, 0, 0],
      [0, 255, 0],
      [0, 0, 255],
    ]
    // Two seconds at 24 frames per second make 48 frames, numbered 0 to 47.
    await call('create_composition', { name: 'Slide', width: 128, height: 64, fps: 24, duration: 2, bgColor: '#00f' })
    const { id: layerId } = await call('add_layer', { type: 'shape', name: 'Box' })
    await page.getByText('MCP: Add Layer').waitFor()
    await call('set_property', { layerId, path: 'props.shape.size', value: [32, 32] })
    await call('set_property', { layerId, path: 'props.shape.fill', value: '#ff0000' })
    await call('add_keyframe', { layerId, path: 'transform.position', time: 0, value: [32, 32] })
    await call('add_keyframe', { layerId, path: 'transform.position', time: 1, value: [96, 32] })
    // Before half a second the fill keeps its own value, red; from then on the formula makes it
    // green.
    await call('set_formula', { layerId, path: 'props.shape.fill', expression: 'time < 0.5 ? value : [0, 1, 0, 1]' })
    // At 0 s the box is centered at x 32, so it is red on the left. At 1 s it has moved to x 96
    // and is green on the right. The blue background shows on the other side.
    expect(await capturedColors(0)).toEqual([red, blue])
    expect(await capturedColors(1)).toEqual([blue, green])
    // A time past the end is brought back to the last frame, 47, which is at 47 / 24 s.
    const [, facts] = await contentOf('capture_frame', { time: 99 })
    expect(JSON.parse(facts!.text!)).toMatchObject({ time: 47 / 24, frame: 47, width: 128, height: 64 })

    // Takes back the formula and the second keyframe. The one keyframe left holds the box at x 32
    // at any time, so it is red on the left even at 1 s.
    await call('history', { action: 'undo', steps: 2 })
    expect(await capturedColors(1)).toEqual([red, blue])
    // The user's undo works on the same history as the client's: it takes back the first keyframe,
    // and nothing is animated any more.
    await page.keyboard.press('Control+z')
    expect(JSON.stringify(await call('get_layer', { layerId }))).not.toContain('"animated":true')
    // Seven edits were made and three are undone, so only four of the 50 steps can be applied: the
    // fill, the size, the layer and the composition.
    expect(await call('history', { action: 'undo', steps: 50 })).toMatchObject({ applied: 4 })
    expect((await call('get_project')).compositions).toHaveLength(1)
  })

  it('lets the user finish what they type before it selects another layer or opens another composition', async () => {
    const { id: layerId } = await call('add_layer', { type: 'text', name: 'Claim', text: '' })
    const opacity = page.locator('[data-scrub-field][aria-label^="Opacity"]').first()
    // Each entry tells how to begin typing, what is typed before the client's call, and what is
    // typed while that call waits.
    const typings = [
      [() => opacity.click(), '7', '5\n'],
      [() => named('Text content').click(), 'Half a ', 'claim'],
      [() => page.keyboard.press('F2'), 'My ', 'name\n'],
    ] as const
    const { activeCompId: compId } = await call('get_project')
    for (const [begin, start, rest] of typings) {
      // The pass before has created another composition, so the layer's own one has to be opened
      // again before the layer can be selected.
      await call('open_composition', { compId })
      await call('select_layers', { layerIds: [layerId] })
      await page.locator('[role="tab"]', { hasText: 'Claim' }).click()
      await begin()
      await page.keyboard.type(start)
      // The host takes one call at a time: either may be refused, and the refusal below shows that this one is waiting.
      const opening = vi.waitFor(() => call('create_composition'))
      await expect.poll(() => call('get_project').catch(String)).toContain('busy')
      await page.keyboard.type(rest)
      // Ends the editing of the text content, where no line break has done so. Only then can the
      // waiting call go through.
      await page.keyboard.press('Escape')
      await opening
    }
    await call('open_composition', { compId })
    const { name, sections } = await call('get_layer', { layerId })
    const properties: { path: string; value: unknown }[] = sections.flatMap(
      (section: { properties: unknown[] }) => section.properties,
    )
    const valueOf = (path: string) => properties.find((property) => property.path === path)?.value
    // Both halves of each typing must have arrived in the same field: "7" and "5" make 75. A call
    // that broke in would have left only the first half.
    expect([valueOf('transform.opacity'), valueOf('props.text.content'), name]).toEqual([75, 'Half a claim', 'My name'])
  })

  it('sees a picture as it is on the disk now, though the user stays in the window', async () => {
    const file = path.join(bench.folder, 'card.png')
    async function paint(color: string) {
      const bytes = await page.evaluate(async (fill) => {
        const canvas = new OffscreenCanvas(64, 32)
        const context = canvas.getContext('2d')!
        context.fillStyle = fill
        context.fillRect(0, 0, 64, 32)
        // The bytes leave the page as a plain array of numbers, and `paint` turns them back into a
        // file.
        return [...new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer())]
      }, color)
      writeFileSync(file, Uint8Array.from(bytes))
    }
    await call('create_composition', { width: 64, height: 32 })
    await paint('#f00')
    bench.answerDialog(file)
    await page.getByRole('tab', { name: 'Project' }).click()
    await named('Import media files or projects').click()
    await named('Asset card').click({ button: 'right' })
    await page.getByText('Add to Current Comp').click()
    const shownColor = async () => (await capturedColors(0))[0]
    await expect.poll(shownColor).toEqual([255, 0, 0])
    await paint('#00f')
    // Captured once, without polling: the first frame after the file has changed must already be
    // blue.
    expect(await shownColor()).toEqual([0, 0, 255])
  })

  it('finds effects and commands in the FX console, and applies them by keys and pointer', async () => {
    await call('create_composition', { width: 320, height: 180 })
    const layerIds: string[] = []
    // Only two of the three layers take an effect; the null doesn't, hence "Apply to 2 layers"
    // below.
    for (const type of ['shape', 'text', 'null']) layerIds.push((await call('add_layer', { type })).id)
    await call('select_layers', { layerIds })
    // The counts come with the newest layer first: null, text, shape. So [0, 1, 1] means that the
    // null was left out.
    const effectCounts = async () =>
      (await call('get_composition')).layers.map(({ effects }: { effects: unknown[] }) => effects.length)
    const panel = named('FX Console')
    const highlighted = () => panel.getByRole('option', { selected: true }).innerText()
    async function search(query: string) {
      await page.keyboard.press('Control+Space')
      await page.keyboard.type(query)
    }

    await page.mouse.move(700, 300)
    await search('gb')
    await panel.getByText('Apply to 2 layers').waitFor()
    // The first Escape empties the query and leaves the console open, so the next word can be
    // typed straight away.
    await page.keyboard.press('Escape')
    await page.keyboard.type('blur')
    await page.keyboard.press('ArrowDown')
    await panel.getByRole('option', { name: 'Gaussian Blur' }).click()
    expect(await effectCounts()).toEqual([0, 1, 1])
    // The effect went to two layers in one step, so one undo has to take it off both.
    await page.keyboard.press('Control+z')
    expect(await effectCounts()).toEqual([0, 0, 0])
    await search('blur')
    // After the one name that begins with the word, and before the shorter ones that only hold it.
    expect(await panel.getByRole('option').nth(1).innerText()).toContain('Gaussian Blur')
    // The keys that open the console also close it.
    await page.keyboard.press('Control+Space')
    await panel.waitFor({ state: 'detached' })

    // In a corner it stays within the window. What can't run comes last, and keys pass over it.
    const { width, height } = await page.evaluate(() => ({ width: innerWidth, height: innerHeight }))
    await page.mouse.move(width - 2, height - 2)
    await search('deselect all')
    await page.keyboard.press('Enter')
    // `isPlaying` shows that the spaces pressed and typed for this search haven't started the
    // playback.
    expect(await call('get_project')).toMatchObject({ selectedLayerIds: [], isPlaying: false })
    await search('s')
    // The pointer is 2 pixels from the corner, but the panel has to end 8 pixels before the right
    // and bottom edges.
    await expect
      .poll(() => panel.boundingBox().then((box) => box && [box.x + box.width, box.y + box.height]))
      .toEqual([width - 8, height - 8])
    await page.keyboard.type('el')
    // End goes to the last entry, which is disabled. Enter does nothing there and the console
    // stays open; Tab then goes on to an entry that can run.
    await page.keyboard.press('End')
    await page.keyboard.press('Enter')
    expect(await panel.getByRole('option', { selected: true }).isDisabled()).toBe(true)
    await page.keyboard.press('Tab')
    expect(await highlighted()).toContain('Select All Layers')
    await page.keyboard.press('Enter')
    expect((await call('get_project')).selectedLayerIds).toHaveLength(3)

    await call('select_layers', { layerIds: [layerIds[0]] })
    const effects = [{ id: 'fx', effectId: 'fill', enabled: true, params: {} }]
    const contents = JSON.stringify({ format: 'quorvel-preset', name: 'House Look', effects })
    // The preset is JSON held as a string within the JSON of the library. Its folder, "Brand", is
    // what the console shows beside "Preset".
    const library = JSON.stringify([{ relPath: 'Brand/House Look.qvelfx', contents }])
    await page.evaluate((text) => localStorage.setItem('quorvel:preset-library', text), library)
    await search('house')
    await panel.getByText('Preset · Brand').click()
    // The shape is the only selected layer and comes last in the counts.
    expect(await effectCounts()).toEqual([0, 0, 1])
    await search('rename')
    await page.keyboard.press('Enter')
    // The command opens a text field, and keys typed before it has the focus wouldn't reach it.
    await page.locator('input:focus').waitFor()
    await page.keyboard.type('Named\n')
    expect((await call('get_layer', { layerId: layerIds[0] })).name).toBe('Named')
  })
})
