import path from 'node:path'
import { expect, it } from 'vitest'
import { userFolders } from './user-folders.ts'

it('keeps the session of Windows out of the folder that follows the user to other machines', () => {
  const env = { APPDATA: '/roaming', LOCALAPPDATA: '/local' }
  const { userData, browserProfile } = userFolders('', env, 'win32')
  expect([userData, browserProfile]).toEqual([path.join('/roaming/Quorvel'), path.join('/local/Quorvel/browser')])
})
