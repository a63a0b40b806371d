import { revealViewport, toolNeedsViewport } from '../dock/viewport-visibility.ts'
import type { ToolId } from '../editor-store-types.ts'
import { getPathScope, getSelectionScope, setSelectionScope } from '../selection-scope.ts'
import { getState, setState } from '../store-state.ts'

interface ToolActions {
  setActiveTool: (tool: ToolId | 'rotate') => void
}

function setActiveTool(tool: ToolId | 'rotate') {
  // The select tool also rotates.
  const activeTool = tool === 'rotate' ? 'select' : tool
  const scope = getSelectionScope()
  if (scope === 'points' && activeTool !== 'pen') setSelectionScope(getPathScope())
  if (scope === 'puppet' && activeTool !== 'puppet') setSelectionScope('layers')
  if (toolNeedsViewport(activeTool)) revealViewport()
  const { selectedLayerIds } = getState()
  setState({
    activeTool,
    maskEditPrevTool: null,
    ...(activeTool !== 'pen' && { penTarget: null, penDrawing: false }),
    ...(activeTool !== 'text' && { textEditLayerId: null, textEditSelection: null }),
    // Pins belong to one layer.
    ...(activeTool === 'puppet' && selectedLayerIds.length > 1 && { selectedLayerIds: selectedLayerIds.slice(-1) }),
  })
}

export const toolActions: ToolActions = { setActiveTool }
