import { createStore } from '../../base/observable-store.ts'
import { createProject } from '../../document/layers/layer-factory.ts'
import type { Composition, Project } from '../../document/records/document-types.ts'
import type { PreviewEditor, PreviewEditorState, PreviewSound } from '../client/preview-editor.ts'

/** An editor for tests of the preview: its state is set from outside. */
export interface FakeEditor extends PreviewEditor {
  set(change: Partial<PreviewEditorState>): void
  show(isVisible: boolean): void
  /** What was played: the times and paces of the last call. */
  readonly heard: { time: number; isPlaying: boolean; pace: number }[]
  recoveries: number
  readonly failures: string[]
}

export function projectOf(...compositions: Composition[]): Project {
  return { ...createProject(), id: 'project', compositions, activeCompId: compositions[0]!.id }
}

export function createFakeEditor(project: Project, initial: Partial<PreviewEditorState> = {}): FakeEditor {
  const store = createStore<PreviewEditorState>({
    project,
    currentTime: 0,
    isPlaying: false,
    previewResolution: 1,
    workAreas: {},
    activeTool: 'select',
    textEditLayerId: null,
    textEditSelection: null,
    idleCaching: false,
    ...initial,
  })
  const visibility = createStore({ isVisible: true })
  const heard: FakeEditor['heard'] = []
  const sound: PreviewSound = {
    sync: (_project, _comp, time, isPlaying, { pace }) => void heard.push({ time, isPlaying, pace }),
    releaseDocumentMedia() {},
    destroy() {},
  }
  const editor: FakeEditor = {
    heard,
    recoveries: 0,
    failures: [],
    set: store.set,
    show: (isVisible) => visibility.set({ isVisible }),
    getState: store.get,
    subscribe: store.subscribe,
    setTime: (currentTime) => store.set({ currentTime }),
    setPreviewResolution: (previewResolution) => store.set({ previewResolution }),
    isVisible: () => visibility.get().isVisible,
    onVisibilityChange: (listener) => visibility.subscribe(({ isVisible }) => listener(isVisible)),
    setColorSampler() {},
    isViewNavigation: () => false,
    reportFailure: (message) => void editor.failures.push(message),
    async recoverGpu() {
      editor.recoveries++
      return false
    },
    createSound: () => sound,
  }
  return editor
}
