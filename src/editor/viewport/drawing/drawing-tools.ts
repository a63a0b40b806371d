import type { EditorStoreState, ToolId } from '../../state/editor-store-types.ts'

const DRAWING_TOOLS: readonly ToolId[] = ['shape', 'pen', 'text', 'puppet']

/** These tools begin anywhere in the picture, so guides and grids leave the presses to them. */
export function isDrawingToolActive({ activeTool }: EditorStoreState): boolean {
  return DRAWING_TOOLS.includes(activeTool)
}
