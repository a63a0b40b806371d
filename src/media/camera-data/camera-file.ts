/*
 * Turns the text of a JSON camera file into checked, typed tracks. The small helpers at the top
 * never throw: they turn a value of the wrong kind into an empty object, undefined, null or an
 * empty list, and the readers decide which gaps are fatal. readCameraData checks format, version
 * and frame rate before it reads a track, because a sample may give only a frame number, which
 * needs the rate to become seconds. Both kinds of track then go through readSample and inOrder.
 */
import type { Mat4 } from '../../document/records/geometry-types.ts'

export const CAMERA_BAKE_FORMAT = 'quorvel.camera-bake'
export const CAMERA_BAKE_VERSION = 1

/** Into the world, column by column. x points right, y down and z into the screen, in the composition's pixels. */
export interface MatrixSample {
  time: number
  matrix: Mat4
}

/**
 * This list feeds both the CameraSample type and the loop in readCamera, so a name added here is
 * typed and read at once.
 */
const LENS_VALUES = [
  'lensShiftX',
  'lensShiftY',
  'orthoScale',
  'focusDistance',
  'fStop',
  'blades',
  'apertureRotation',
  'apertureRatio',
] as const

export type CameraSample = MatrixSample & { zoom: number } & Partial<Record<(typeof LENS_VALUES)[number], number>>

export interface CameraTrack {
  name: string
  projection: 'perspective' | 'orthographic'
  depthOfField: boolean
  /** The id of one of the nulls. */
  focusObjectId: string | null
  frames: CameraSample[]
}

export interface NullTrack {
  id: string | null
  name: string
  inPoint?: number
  outPoint?: number
  frames: MatrixSample[]
}

/** What an import needs of a file. Frames are sorted by time. */
export interface CameraData {
  camera: CameraTrack | null
  nulls: NullTrack[]
}

type Fields = Record<string, unknown>

/**
 * Arrays pass as well, but looking up a named field on one just gives undefined, as on the empty
 * object.
 */
const fieldsOf = (value: unknown): Fields => (typeof value === 'object' && value !== null ? (value as Fields) : {})
const numberOf = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : undefined)
const textOf = (value: unknown) => (typeof value === 'string' && value !== '' ? value : null)
const listOf = (value: unknown): Fields[] => (Array.isArray(value) ? value.map(fieldsOf) : [])

/** Never −0. */
export function roundTo(value: number, decimals: number): number {
  // For −0.001 and 2 decimals, toFixed gives "-0.00", which Number reads as −0; adding 0 makes
  // that 0.
  return Number(value.toFixed(decimals)) + 0
}

export function cameraDataFileName(compName: string): string {
  // "Shot 01 (final)" becomes "Shot-01-final". A name without any ASCII letter, digit, underscore
  // or inner hyphen ends up empty, and so falls back to "camera".
  return `${compName.replace(/[^\w-]+/g, '-').replace(/^-+|-+$/g, '') || 'camera'}.qvelcam.json`
}

/** Checks the text of a file. Fails with a sentence for the user. */
export function readCameraData(text: string): CameraData {
  const file = fieldsOf(parseJson(text))
  if (file['format'] !== CAMERA_BAKE_FORMAT) throw new Error('This is not a Quorvel camera data file.')
  // A missing or non-numeric version counts as Infinity, so it is refused like one that is too
  // new.
  if ((numberOf(file['version']) ?? Infinity) > CAMERA_BAKE_VERSION) {
    throw new Error(`Unsupported camera data version ${String(file['version'])}. Update Quorvel to import it.`)
  }
  const fps = numberOf(fieldsOf(file['composition'])['fps']) ?? 0
  if (fps <= 0) throw new Error('The file has no valid frame rate.')
  const camera = file['camera'] ? readCamera(fieldsOf(file['camera']), fps) : null
  const nulls = listOf(file['nulls']).map((track) => readNull(track, fps))
  if (!camera && nulls.length === 0) throw new Error('The file contains no camera and no nulls.')
  return { camera, nulls }
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new Error('The file is not valid JSON.')
  }
}

function readSample({ time, frame, matrix }: Fields, fps: number): MatrixSample | null {
  // A usable time wins over the frame number; otherwise frame 48 at 24 fps gives 2 seconds.
  // Without either, NaN passes through numberOf and comes out as undefined.
  const seconds = numberOf(time) ?? numberOf((numberOf(frame) ?? NaN) / fps)
  const isMatrix = Array.isArray(matrix) && matrix.length === 16 && matrix.every(Number.isFinite)
  return seconds !== undefined && isMatrix ? { time: seconds, matrix: matrix as unknown as Mat4 } : null
}

/** Of two frames at one time the later in the file counts: a property has one key there. */
function inOrder<Sample extends MatrixSample>(samples: readonly Sample[]): Sample[] {
  // The Map keeps the last sample for a time but at the position of the first, so sorting has to
  // come afterwards.
  return [...new Map(samples.map((sample) => [sample.time, sample])).values()].sort((a, b) => a.time - b.time)
}

function readCamera(track: Fields, fps: number): CameraTrack {
  const frames = listOf(track['frames']).map((frame): CameraSample => {
    const sample = readSample(frame, fps)
    const zoom = numberOf(frame['zoom']) ?? 0
    if (!sample || zoom <= 0) throw new Error('The camera data contains an invalid frame.')
    // Lens values that are missing or not finite become undefined instead of failing the file,
    // unlike time, matrix and zoom.
    return { ...Object.fromEntries(LENS_VALUES.map((name) => [name, numberOf(frame[name])])), ...sample, zoom }
  })
  if (frames.length === 0) throw new Error('The camera has no frames.')
  return {
    name: textOf(track['name']) ?? 'Camera',
    projection: track['projection'] === 'orthographic' ? 'orthographic' : 'perspective',
    depthOfField: track['depthOfField'] === true,
    focusObjectId: textOf(track['focusObjectId']),
    frames: inOrder(frames),
  }
}

function readNull(track: Fields, fps: number): NullTrack {
  const name = textOf(track['name']) ?? 'Null'
  const frames = listOf(track['frames']).map((frame) => {
    const sample = readSample(frame, fps)
    if (!sample) throw new Error(`Null "${name}" contains an invalid frame.`)
    return sample
  })
  if (frames.length === 0) throw new Error(`Null "${name}" has no frames.`)
  const [inPoint, outPoint] = [numberOf(track['inPoint']), numberOf(track['outPoint'])]
  return { id: textOf(track['id']), name, inPoint, outPoint, frames: inOrder(frames) }
}
