import type { Layer, Marker } from './layer-types.ts'
import type { RigidBodyWorldSettings } from './rigid-body-types.ts'
import type { Color, Vec2 } from './value-types.ts'

export interface MotionBlurSettings {
  enabled: boolean
  /** Degrees. */
  shutterAngle: number
  shutterPhase: number
  samples: number
}

export interface Composition {
  id: string
  name: string
  width: number
  height: number
  fps: number
  duration: number
  bgColor: Color
  motionBlur: MotionBlurSettings
  /** Index 0 is on top. At most one camera, kept first. */
  layers: Layer[]
  markers?: Marker[]
  folderId?: string | null
  labelColor?: string
  /** How far crops and new sizes have moved what it shows. The editor's guides, which undo leaves alone, follow it. */
  contentShift?: Vec2
  rigidBodyWorld?: Partial<RigidBodyWorldSettings>
  /** Of the file that it was made from. */
  importKey?: string
  /** Its id in the project that it was imported from, by which layers copied there know it. */
  importedId?: string
}

export interface AssetHdrInfo {
  format: 'exr'
  bitDepth?: 16 | 32
  thumbnail?: string
  primaries?: 'rec709' | 'ap0' | 'ap1'
}

/** The frames of an image sequence, stored back to back. */
export interface SequenceInfo {
  fps: number
  /** Bytes of each frame. */
  sizes: number[]
  mime: string
  /** Set when all frames come from one folder. */
  dir?: string
  files?: string[]
}

/** An imported medium. Its bytes are kept apart from the document. */
export interface Asset {
  id: string
  name: string
  type: 'image' | 'video' | 'audio'
  importKey?: string
  /** Bytes of the file that the other members tell of, when it was exchanged on the disk after the import. */
  readSize?: number
  /** Where this page or worker reads the bytes; set anew when a project is read. */
  objectUrl?: string
  width?: number
  height?: number
  duration?: number
  /** Absent counts as having sound. */
  hasAudio?: boolean
  fps?: number
  hdr?: AssetHdrInfo
  filePath?: string
  sequence?: SequenceInfo
  folderId?: string | null
  labelColor?: string
  colorSpace?: string
  vector?: boolean
  /** Of a layer of a file with layers: where its middle lies in that, and the file's size, in the asset's pixels. */
  placeInDocument?: { x: number; y: number; width: number; height: number } | null
  /** Its id in the project that it was imported from, as that of a composition. */
  importedId?: string
}

export interface Folder {
  id: string
  name: string
  parentId?: string | null
  labelColor?: string
  importKey?: string
}

export type ColorConfigRef =
  | { kind: 'builtin'; name: string }
  | { kind: 'custom'; name: string; configPath: string; files: { path: string; data: string }[] }

export interface ColorManagementSettings {
  enabled: boolean
  config: ColorConfigRef
  workingSpace: string
  display: string
  view: string
  look?: string
  authoringSpace?: string
}

export interface LutFile {
  id: string
  name: string
  /** The file's bytes in base64. */
  data: string
}

export interface WorkArea {
  start: number
  end: number
}

interface ProjectUiState {
  panelExpansion?: Record<string, boolean>
  /** By composition. */
  workAreas?: Record<string, WorkArea>
  /** 0 to 1; absent means 1. */
  previewVolume?: number
}

export interface Project {
  id: string
  name: string
  compositions: Composition[]
  assets: Asset[]
  activeCompId: string
  folders?: Folder[]
  swatches?: Color[]
  colorManagement?: ColorManagementSettings
  lutFiles?: LutFile[]
  uiState?: ProjectUiState
}
