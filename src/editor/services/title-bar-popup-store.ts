import { createStore } from '../../base/observable-store.ts'

type PopupName = 'file' | 'shape' | 'layerAdd' | 'snapping' | 'gizmo'

export const TitleBarPopup = createStore<{ open: PopupName | null }>({ open: null })

export const openTitleBarPopup = (open: PopupName) => TitleBarPopup.set({ open })
export const closeTitleBarPopup = () => TitleBarPopup.set({ open: null })
