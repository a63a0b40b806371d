import styles from './tool-windows.module.css'

/** Dark halo under coloured lines and labels, so that they show on any picture. */
export const OVERLAY_HALO_COLOR = 'rgba(0,0,0,0.5)'
export const OVERLAY_HALO_WIDTH = 3
export const OVERLAY_LINE_WIDTH = 1.5
export const HANDLE_OUTLINE_COLOR = 'rgba(0,0,0,0.7)'
/** One pixel around the picture of the frame. */
export const FRAME_BORDER_COLOR = 'rgba(255,255,255,0.22)'
const PANEL_FALLBACK_COLOR = '#1f1f21'

/** The rectangle that selects by dragging. */
export const MARQUEE_CLASS = `${styles.marquee}`
/** The area that shows footage in a tool window. */
export const VIEWER_FRAME_CLASS = `${styles.viewerFrame}`

/** The colour of panels, for canvases, which can't use style variables. */
export function readPanelColor(): string {
  if (typeof document === 'undefined') return PANEL_FALLBACK_COLOR
  return getComputedStyle(document.documentElement).getPropertyValue('--panel').trim() || PANEL_FALLBACK_COLOR
}
