import type { Composition, Project, WorkArea } from '../../document/records/document-types.ts'
import type { Color } from '../../document/records/value-types.ts'
import type { TextSelection } from '../../document/text/text-selection.ts'

/** What the preview reads of the editor's state. */
export interface PreviewEditorState {
  readonly project: Project
  readonly currentTime: number
  readonly isPlaying: boolean
  readonly previewResolution: number
  readonly workAreas: Readonly<Record<string, WorkArea | null>>
  readonly activeTool: string
  readonly textEditLayerId: string | null
  readonly textEditSelection: TextSelection | null
  readonly idleCaching: boolean
}

/** The editor as the preview sees it. The interface, which stands above this folder, makes one. */
export interface PreviewEditor {
  getState(): PreviewEditorState
  subscribe(listener: (state: PreviewEditorState, previous: PreviewEditorState) => void): () => void
  setTime(time: number): void
  setPreviewResolution(scale: number): void
  /** Whether the panel with the picture is the one in front. */
  isVisible(): boolean
  onVisibilityChange(listener: (isVisible: boolean) => void): () => void
  /** The sampler reads the picture of the editor's project, or of another version of that. */
  setColorSampler(
    sampler: ((clientX: number, clientY: number, project?: Project) => Promise<Color | null>) | null,
  ): void
  /** Whether the input only pans or zooms a view, which edits nothing. */
  isViewNavigation(event: Event): boolean
  /** Tells the user why the picture isn't the one of the moment, again and again for as long as it isn't. */
  reportFailure(message: string): void
  /** Asks what to do about the lost GPU: true when the application restarts, false when the user continues. */
  recoverGpu(): Promise<boolean>
  createSound(): PreviewSound
}

/** How playback goes on from a moment. */
interface PlaybackCourse {
  /** 1 is real time, less means that frames come late. */
  pace: number
  /** What is played in rounds. Nothing behind its end is heard, however late the next round comes. */
  range: WorkArea
}

/** Plays a composition's sound in step with its pictures. */
export interface PreviewSound {
  /** Called at every display refresh. */
  sync(project: Project, comp: Composition, time: number, isPlaying: boolean, course: PlaybackCourse): void
  /** Another document was opened. */
  releaseDocumentMedia(): void
  destroy(): void
}
