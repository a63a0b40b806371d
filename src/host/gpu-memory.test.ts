import { expect, it } from 'vitest'
import { detectGpuMemoryGb, parseMacVramString } from './gpu-memory.ts'

const failing = () => Promise.reject(new Error('not installed'))
const nothingReported = () => Promise.resolve({})

// Worked through: 24576 MiB are 24 GiB, and "[N/A]" is dropped. 16 MiB lies under the 32 MiB
// floor, so PowerShell's 4294967296 bytes give 4. A lone 5 in the browser report means 5 MiB, also
// too little, hence null.
it.each([
  ['the largest card of several', 'linux', { 'nvidia-smi': '8192\r\n24576\n[N/A]' }, {}, 24],
  [
    'the next source when the first tells less than is possible',
    'win32',
    { 'nvidia-smi': '16', powershell: '4294967296' },
    {},
    4,
  ],
  [
    'the largest entry of the Mac report',
    'darwin',
    { system_profiler: '{"SPDisplaysDataType":[{"spdisplays_vram":"1536 MB"},{}]}' },
    {},
    1.5,
  ],
  [
    'the browser report, where small numbers are MiB',
    'linux',
    {},
    { gpu: { devices: [{ dedicatedMemory: 4096 }], videoMemory: 2 ** 31 } },
    4,
  ],
  ['nothing when nobody knows', 'linux', {}, { gpu: { videoMemory: 5 } }, null],
] as const)('tells %s', async (_, platform, programs, report, expected) => {
  // Matches by part of the name, so a program given with its full path is found too. One that
  // isn't listed fails as if not installed.
  const run = (program: string) => {
    const found = Object.entries(programs).find(([name]) => program.includes(name))
    return found ? Promise.resolve(found[1]) : failing()
  }
  expect(await detectGpuMemoryGb(() => Promise.resolve(report), run, platform)).toBe(expected)
})

it('goes on when every source fails', async () => {
  expect(await detectGpuMemoryGb(failing, failing, 'win32')).toBeNull()
  expect(await detectGpuMemoryGb(nothingReported, failing, 'linux')).toBeNull()
})

// A number without a unit means MB. "1.2.3" has the right characters but is no number, and 5 is no
// string.
it('reads amounts as the Mac writes them', () => {
  expect(['8 GB', '8GB', ' 512 ', '8 TB', '1.2.3', 5].map(parseMacVramString)).toEqual([
    8 * 2 ** 30,
    8 * 2 ** 30,
    512 * 2 ** 20,
    null,
    null,
    null,
  ])
})
