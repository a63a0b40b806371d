import { clamp } from '../../base/clamp.ts'
import { BITCRUSHER_PROCESSOR, hasAudioProcessors, PITCH_PROCESSOR } from './audio-processors.ts'
import { DriveShaper, SHAPER_DELAY } from './drive-shaper.ts'
import type { GraphMoment } from './graph-moments.ts'
import { dbToGain, type ParamWriter } from './param-writers.ts'
import type { PitchShifterOptions } from './processors/pitch-shifter.ts'
import { ReverbRoom } from './reverb-room.ts'

export type EffectValues = Readonly<Record<string, number>>

/** The nodes of one effect. */
export interface AudioEffectUnit {
  input: AudioNode
  output: AudioNode
  update: (values: EffectValues, write: ParamWriter, moment: GraphMoment) => void
  dispose: () => void
}

type UnitFactory = (graph: BaseAudioContext, values: EffectValues) => AudioEffectUnit

/** By then the longest reverb has died away. */
export const RINGING_SECONDS = 12
const BASS_SHELF_HZ = 200
const TREBLE_SHELF_HZ = 2000
/** In samples. */
const BLOCK = 128

const read = (values: EffectValues, name: string, min: number, max: number) => clamp(values[name] ?? 0, min, max)

function disposer(...nodes: readonly AudioNode[]) {
  return () => {
    for (const node of nodes) node.disconnect()
  }
}

/** Connects nodes one after the other and answers the last. */
export function connectInOrder(first: AudioNode, ...rest: readonly AudioNode[]): AudioNode {
  return rest.reduce((from, to) => from.connect(to), first)
}

function createDryWet(graph: BaseAudioContext) {
  const [input, output, dry, wet] = [0, 1, 2, 3].map(() => graph.createGain()) as [
    GainNode,
    GainNode,
    GainNode,
    GainNode,
  ]
  connectInOrder(input, dry, output)
  wet.connect(output)
  const setMix = (percent: number, write: ParamWriter) => {
    const part = clamp(percent / 100, 0, 1)
    write(wet.gain, part)
    write(dry.gain, 1 - part)
  }
  return { input, output, dry, wet, setMix }
}

/** Gives a mono source both channels before they are parted. */
function createStereoGain(graph: BaseAudioContext): GainNode {
  const gain = graph.createGain()
  gain.channelCount = 2
  gain.channelCountMode = 'explicit'
  gain.channelInterpretation = 'speakers'
  return gain
}

function createReverb(graph: BaseAudioContext): AudioEffectUnit {
  const { input, output, dry, wet, setMix } = createDryWet(graph)
  const preDelay = graph.createDelay(0.5)
  input.connect(preDelay)
  const room = new ReverbRoom(preDelay, wet)
  return {
    input,
    output,
    update(values, write, moment) {
      const { roomSize = 0, decay = 0, damping = 0 } = values
      room.update({ roomSize, decay, damping }, moment)
      write(preDelay.delayTime, read(values, 'preDelay', 0, 500) / 1000)
      setMix(values['mix'] ?? 0, write)
    },
    dispose() {
      room.dispose()
      disposer(input, dry, preDelay, wet, output)()
    },
  }
}

function createEcho(graph: BaseAudioContext): AudioEffectUnit {
  const { input, output, dry, wet, setMix } = createDryWet(graph)
  const stereo = createStereoGain(graph)
  const splitter = graph.createChannelSplitter(2)
  const merger = graph.createChannelMerger(2)
  connectInOrder(input, stereo, splitter)
  merger.connect(wet)
  // The way back costs a block each time: the loop is so much shorter, and the first echo waits for it as well.
  const block = BLOCK / graph.sampleRate
  const sides = [0, 1].map((channel) => {
    const [ahead, delay, feedback] = [graph.createDelay(), graph.createDelay(3), graph.createGain()]
    splitter.connect(ahead, channel)
    connectInOrder(ahead, delay, feedback, delay)
    delay.connect(merger, 0, channel)
    return { ahead, delay, feedback }
  })
  return {
    input,
    output,
    update(values, write) {
      const base = read(values, 'time', 0, 2000) / 1000
      const offset = 0.5 * read(values, 'stereoOffset', -100, 100) * 0.01
      sides.forEach(({ ahead, delay, feedback }, channel) => {
        const time = clamp(base * (channel === 0 ? 1 + offset : 1 - offset), 0, 3)
        write(ahead.delayTime, Math.min(block, time))
        write(delay.delayTime, Math.max(0, time - block))
        write(feedback.gain, read(values, 'feedback', 0, 95) / 100)
      })
      setMix(values['mix'] ?? 0, write)
    },
    dispose: disposer(
      input,
      stereo,
      splitter,
      ...sides.flatMap(({ ahead, delay, feedback }) => [ahead, delay, feedback]),
      merger,
      dry,
      wet,
      output,
    ),
  }
}

/** An effect on the audio thread; without it the sound passes through. */
function createWorkletUnit(
  graph: BaseAudioContext,
  name: string,
  processorOptions: object,
  update: (param: (name: string) => AudioParam, values: EffectValues, write: ParamWriter) => void,
): AudioEffectUnit {
  const input = graph.createGain()
  const output = graph.createGain()
  const worklet = createWorklet(graph, name, processorOptions)
  if (worklet) connectInOrder(input, worklet, output)
  else input.connect(output)
  return {
    input,
    output,
    update: (values, write) => worklet && update((param) => worklet.parameters.get(param)!, values, write),
    dispose() {
      disposer(input, ...(worklet ? [worklet] : []), output)()
      worklet?.port.postMessage('end')
    },
  }
}

function createWorklet(graph: BaseAudioContext, name: string, processorOptions: object): AudioWorkletNode | null {
  if (!hasAudioProcessors(graph)) return null
  try {
    // Of four channels, processors would hear only the first two.
    const heard = { channelCount: 2, channelCountMode: 'clamped-max' } as const
    return new AudioWorkletNode(graph, name, { ...heard, outputChannelCount: [2], processorOptions })
  } catch {
    return null
  }
}

const createPitch: UnitFactory = (graph, values) => {
  const options: PitchShifterOptions = (values['highQuality'] ?? 0) >= 0.5 ? { search: 1024, isSmooth: true } : {}
  return createWorkletUnit(graph, PITCH_PROCESSOR, options, (param, { semitones = 0, cents = 0 }, write) => {
    write(param('ratio'), 2 ** (clamp(semitones + cents / 100, -24, 24) / 12))
  })
}

const createCrusher: UnitFactory = (graph) =>
  createWorkletUnit(graph, BITCRUSHER_PROCESSOR, {}, (param, values, write) => {
    write(param('bits'), read(values, 'bits', 1, 16))
    write(param('reduction'), read(values, 'reduction', 1, 50))
    write(param('mix'), read(values, 'mix', 0, 100) / 100)
  })

function createDistortion(graph: BaseAudioContext): AudioEffectUnit {
  const { input, output, dry, wet, setMix } = createDryWet(graph)
  // Mixed with an earlier sound, the distorted one would take tones away from it.
  const delay = new DelayNode(graph, { delayTime: SHAPER_DELAY / graph.sampleRate })
  input.disconnect(dry)
  connectInOrder(input, delay, dry)
  const tone = graph.createBiquadFilter()
  tone.type = 'lowpass'
  const gain = graph.createGain()
  const shaper = new DriveShaper(input, tone)
  connectInOrder(tone, gain, wet)
  return {
    input,
    output,
    update(values, write, moment) {
      shaper.update(read(values, 'drive', 0, 100), moment)
      write(tone.frequency, 300 * 60 ** (read(values, 'tone', 0, 100) / 100))
      write(gain.gain, dbToGain(read(values, 'outputGain', -24, 24)))
      setMix(values['mix'] ?? 0, write)
    },
    dispose() {
      shaper.dispose()
      disposer(input, tone, gain, delay, dry, wet, output)()
    },
  }
}

function createPan(graph: BaseAudioContext): AudioEffectUnit {
  const input = createStereoGain(graph)
  const splitter = graph.createChannelSplitter(2)
  const merger = graph.createChannelMerger(2)
  const panner = graph.createStereoPanner()
  const output = graph.createGain()
  const gainOf = (value: number) => new GainNode(graph, { gain: value })
  const [mid, left, right, width, inverted] = [gainOf(0.5), gainOf(0.5), gainOf(-0.5), gainOf(1), gainOf(-1)] as const
  input.connect(splitter)
  for (const channel of [0, 1]) {
    splitter.connect(mid, channel)
    splitter.connect(channel === 0 ? left : right, channel)
    mid.connect(merger, 0, channel)
  }
  left.connect(width)
  right.connect(width)
  width.connect(merger, 0, 0)
  width.connect(inverted)
  inverted.connect(merger, 0, 1)
  connectInOrder(merger, panner, output)
  return {
    input,
    output,
    update(values, write) {
      write(panner.pan, read(values, 'pan', -100, 100) / 100)
      write(width.gain, read(values, 'width', 0, 200) / 100)
    },
    dispose: disposer(input, splitter, mid, left, right, width, inverted, merger, panner, output),
  }
}

/** Also the two shelves that every voice has. */
export function createShelf(graph: BaseAudioContext, type: 'lowshelf' | 'highshelf'): BiquadFilterNode {
  return new BiquadFilterNode(graph, { type, frequency: type === 'lowshelf' ? BASS_SHELF_HZ : TREBLE_SHELF_HZ })
}

function createBassTreble(graph: BaseAudioContext): AudioEffectUnit {
  const bass = createShelf(graph, 'lowshelf')
  const treble = createShelf(graph, 'highshelf')
  const gain = graph.createGain()
  connectInOrder(bass, treble, gain)
  return {
    input: bass,
    output: gain,
    update(values, write) {
      write(bass.gain, read(values, 'bass', -24, 24))
      write(treble.gain, read(values, 'treble', -24, 24))
      write(gain.gain, dbToGain(read(values, 'outputGain', -24, 24)))
    },
    dispose: disposer(bass, treble, gain),
  }
}

export const AUDIO_EFFECT_UNITS: ReadonlyMap<string, UnitFactory> = new Map([
  ['audio-reverb', createReverb],
  ['audio-delay', createEcho],
  ['audio-pitch', createPitch],
  ['audio-bitcrusher', createCrusher],
  ['audio-distortion', createDistortion],
  ['audio-pan', createPan],
  ['audio-bass-treble', createBassTreble],
])
