/*
 * Drives one fake through requests, messages and events, first checking what is recorded and
 * answered, then who still hears an event after a removal.
 */
import { expect, it } from 'vitest'
import { createFakeDesktopBridge } from './fake-desktop-bridge.ts'

it('records calls, answers from its table and sends events until a listener is removed', async () => {
  const fake = createFakeDesktopBridge({ saveFile: async (_name, _contents, path) => path ?? '/picked.qvel' })
  expect(await fake.bridge.saveFile('a.qvel', new Uint8Array(), null)).toBe('/picked.qvel')
  fake.bridge.setDirty(true)
  expect(fake.calls.map((call) => call.member)).toEqual(['saveFile', 'setDirty'])
  expect(fake.callsOf('setDirty')).toEqual([[true]])
  // The answers hold no `openFile`, so the default request rejects. It is recorded all the same,
  // so the list of calls is compared before this line.
  await expect(fake.bridge.openFile()).rejects.toThrow('no answer for openFile')

  const heard: string[] = []
  const remove = fake.bridge.onMenuCommand((command) => heard.push(command))
  fake.bridge.onMenuCommand((command) => heard.push(`second ${command}`))
  fake.emit('onMenuCommand', 'close-request')
  remove()
  fake.emit('onMenuCommand', 'end-request')
  expect(heard).toEqual(['close-request', 'second close-request', 'second end-request'])
})
