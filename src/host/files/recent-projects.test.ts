/*
 * Tests the list of recent projects against a real file in one temporary folder. The tests share
 * that file, so the later ones overwrite it or clear the list before they look. The platform is
 * passed in, which lets the Windows rules be tested on any system.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, expect, it } from 'vitest'
import type { RecentProject } from '../../bridge/desktop-bridge.ts'
import { createRecentProjects } from './recent-projects.ts'

const folder = mkdtempSync(path.join(os.tmpdir(), 'recents-'))
/**
 * The folder 'deep' doesn't exist at first, so the first store has to make it.
 */
const filePath = path.join(folder, 'deep/recent-projects.json')
afterAll(() => rmSync(folder, { recursive: true }))

const stored = () => JSON.parse(readFileSync(filePath, 'utf8')) as string[]

it('keeps the ten newest projects, each once, and stores every change in order', async () => {
  const changes: RecentProject[][] = []
  const recents = createRecentProjects({
    filePath: () => filePath,
    platform: 'linux',
    onChange: (projects) => void changes.push(projects),
  })
  // All eleven wait for the same load and then go to the head in the order of the calls, so 0 is
  // the oldest and falls out when 10 arrives.
  await Promise.all(Array.from({ length: 11 }, (_, index) => recents.record(`/films/${index}.qvel`)))
  // Normalized to /films/5.qvel, it moves the known entry to the head instead of adding a second
  // one.
  await recents.record('/films/./5.qvel')
  for (const wrong of ['films/a.qvel', '/films/a.qvelfx', '/films/a\0.qvel', 7]) await recents.record(wrong)
  expect(stored()).toEqual([5, 10, 9, 8, 7, 6, 4, 3, 2, 1].map((index) => `/films/${index}.qvel`))
  // Eleven records and the repeated 5 make twelve; the four wrong values return before anything is
  // stored.
  expect(changes).toHaveLength(12)
  expect(recents.list()[0]).toEqual({ path: '/films/5.qvel', name: '5.qvel' })
  expect(await recents.open('/films/9.qvel', (entry) => entry === '/films/9.qvel')).toBe(true)
  expect(await recents.open('/films/0.qvel', () => true)).toBe(false)
  await recents.clear()
  expect([stored(), changes.at(-1)]).toEqual([[], []])
})

it('reads what earlier versions or people left in the file', async () => {
  const load = (text: string) => {
    writeFileSync(filePath, text)
    return createRecentProjects({ filePath: () => filePath, platform: 'linux' }).load()
  }
  expect(await load('{"0": "/a.qvel"}')).toEqual([])
  expect(await load('[broken')).toEqual([])
  // The number, the repetition and the relative path are dropped, while the extension counts in
  // any letter case.
  expect(await load('["/a.QVEL", 3, "/a.QVEL", "b.qvel", "/c.qvel"]')).toEqual([
    { path: '/a.QVEL', name: 'a.QVEL' },
    { path: '/c.qvel', name: 'c.qvel' },
  ])
})

it('takes paths that differ in letter case for one project on Windows', async () => {
  const recents = createRecentProjects({ filePath: () => filePath, platform: 'win32' })
  await recents.clear()
  await recents.record('C:/Films/scene.qvel')
  await recents.record('c:\\films\\Scene.qvel')
  // The new spelling stands first when duplicates are sorted out, so it replaces the old one.
  expect(recents.list()).toEqual([{ path: 'c:\\films\\Scene.qvel', name: 'Scene.qvel' }])
})
