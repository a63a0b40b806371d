/*
 * Tests the process object against a fake helper script in a temporary folder, and the frame
 * format directly on bytes. The first group covers the reuse of pairs, recovery after failures,
 * and refused requests. Each of its tests gets its own folder and process, so failures counted in
 * one don't carry over. The second group feeds the decoder split, joined and damaged frames.
 */
import { chmodSync, copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import type { OpticalFlowStatus } from '../../bridge/desktop-bridge.ts'
import { Decoder, encode, nextNumber, type FlowFrame } from './flow-protocol.ts'
import { OpticalFlowProcess } from './optical-flow-process.ts'

const image = (width: number, value: number) => new Uint8Array(width * 3).fill(value)
/**
 * With 0 on the left and 200 on the right, the expected value shows the time used: 50 at 0.25, 100
 * at 0.5.
 */
const pair = (key: string, width = 2) => ({
  ...{ key, width, height: 1, time: 0.25 },
  left: image(width, 0),
  right: image(width, 200),
})

// The helper of these tests is a script, which Windows doesn't run as a program.
describe.skipIf(process.platform === 'win32')('the helper', () => {
  let root: string
  let flow: OpticalFlowProcess
  let told: OpticalFlowStatus[]
  beforeEach(() => {
    root = mkdtempSync(path.join(os.tmpdir(), 'flow-'))
    mkdirSync(path.join(root, 'model'))
    const executable = path.join(root, 'quorvel-optical-flow')
    copyFileSync(path.join(import.meta.dirname, '../testing/fake-flow-helper.mjs'), executable)
    chmodSync(executable, 0o755)
    // Only their presence is checked before the helper starts. No program of the application's own
    // is given, so a missing one would be an error.
    for (const name of ['model/flownet.param', 'model/flownet.bin', 'provenance.json']) {
      writeFileSync(path.join(root, name), '')
    }
    told = []
    flow = new OpticalFlowProcess(root, { onChange: (status) => void told.push(status) })
  })
  afterEach(() => {
    flow.dispose()
    rmSync(root, { recursive: true })
  })

  it('gets each pair once, and only the last used pairs stay', async () => {
    expect(await flow.infer({ key: 'a', width: 2, height: 1, time: 0.5 })).toMatchObject({ missingPair: true })
    expect(await flow.infer(pair('a'))).toMatchObject({ pixels: image(2, 50), backend: 'gpu' })
    // With `a` these make six pairs, the most that are held.
    for (const key of ['b', 'c', 'd', 'e', 'f']) await flow.infer(pair(key))
    // Using `a` moves it behind the others, so `b` is now the oldest and has to go when `g` comes.
    expect(await flow.infer({ key: 'a', width: 2, height: 1, time: 0.5 })).toMatchObject({ pixels: image(2, 100) })
    await flow.infer(pair('g'))
    expect(await flow.infer({ key: 'b', width: 2, height: 1, time: 0.5 })).toMatchObject({ missingPair: true })
    // The refused size leaves the held pair alone; it is the release that follows which removes
    // it.
    await expect(flow.infer(pair('a', 3))).rejects.toThrow('dimensions changed')
    await flow.release('a')
    expect(await flow.infer({ key: 'a', width: 2, height: 1, time: 0.5 })).toMatchObject({ missingPair: true })
  })

  it('goes on after an error of its own, on the processor after a crash, and not after the third', async () => {
    // The key isn't sent to the helper, so the misbehaviour hangs on the unusual widths: 14 for an
    // error answer, 13 for a crash, 15 for a malformed answer.
    await expect(flow.infer(pair('hard', 14))).rejects.toThrow('too hard')
    expect(await flow.infer(pair('a'))).toMatchObject({ backend: 'gpu', restarted: false })
    await expect(flow.infer(pair('crash', 13))).rejects.toThrow('exited (3)')
    expect(told.at(-1)).toMatchObject({ available: false, error: 'Optical Flow helper exited (3)' })
    // One failure is counted by now, so the new helper is started for the processor.
    expect(await flow.infer(pair('a'))).toMatchObject({ backend: 'cpu', restarted: true })
    // A malformed answer counts as the second failure, and the crash after it as the third.
    await expect(flow.infer(pair('odd', 15))).rejects.toThrow('Malformed')
    await expect(flow.infer(pair('crash', 13))).rejects.toThrow('exited (3)')
    expect(await flow.status()).toMatchObject({ available: false, error: expect.stringContaining('repeatedly failed') })
  })

  it('refuses wrong requests and more than it can queue', async () => {
    // In turn: a time at the right image itself, a key with a space, 8192 * 2049 = 16,785,408
    // pixels where 16,777,216 are allowed, and one image without the other.
    for (const wrong of [{ time: 1 }, { key: 'a b' }, { width: 8192, height: 2049 }, { right: undefined }]) {
      await expect(flow.infer({ ...pair('a'), ...wrong })).rejects.toThrow('Invalid Optical Flow')
    }
    // All calls are made before any can finish, so sixteen fill the queue and the last is refused.
    // Taking that one off leaves only those that must succeed.
    const all = Array.from({ length: 17 }, () => flow.infer(pair('a')))
    await expect(all.pop()).rejects.toThrow('queue is full')
    await Promise.all(all)
    rmSync(path.join(root, 'provenance.json'))
    flow.dispose()
    // The disposed object refuses before it looks for files, so the removed file matters only to
    // the new one below.
    await expect(flow.infer(pair('a'))).rejects.toThrow('released')
    expect(await new OpticalFlowProcess(root).status()).toMatchObject({ error: expect.stringContaining('missing') })
  })
})

describe('its frames', () => {
  const bytes = (request: Parameters<typeof encode>[0]) => Buffer.concat(encode(request))
  const frame = bytes({ op: 3, id: 7, session: 9, width: 2, height: 1, time: 0.5, payload: image(2, 5) })

  it('are found in pieces of any size', () => {
    const found: FlowFrame[] = []
    const decoder = new Decoder((each) => void found.push(each))
    // Single bytes split even the length field, which has to be gathered like a body. The piece
    // after the loop holds two whole frames instead.
    for (const byte of frame) decoder.push(Buffer.from([byte]))
    decoder.push(Buffer.concat([frame, bytes({ op: 1, id: 8 })]))
    expect(found.map(({ id, time, payload }) => [id, time, payload.length])).toEqual([
      [7, 0.5, 6],
      [7, 0.5, 6],
      [8, 0, 0],
    ])
  })

  it('are refused when anything about them is wrong', () => {
    const broken = (offset: number, value: number) => {
      const copy = Buffer.from(frame)
      copy[offset] = value
      return () => new Decoder(() => {}).push(copy)
    }
    // The first byte is the low one of the length, here 40 + 6 = 46; 39 is less than a header.
    expect(broken(0, 39)).toThrow('Oversized')
    // These hit the magic, the version, and the payload length, which then says 5 where 6 bytes
    // follow.
    for (const [offset, value] of [
      [4, 0],
      [8, 2],
      [36, 5],
    ]) {
      expect(broken(offset!, value!)).toThrow('Invalid')
    }
    expect(() => encode({ op: 3, id: 1, time: Infinity })).toThrow('Invalid')
    // The highest number leaves a remainder of 0, so counting starts again at 1.
    expect([nextNumber(0), nextNumber(2 ** 32 - 2)]).toEqual([1, 1])
  })
})
