/*
 * Defines the tools that read, create, open and change compositions, and the one that renders a
 * frame. Each finds its composition with requireComp, and those that edit look it up again after
 * the store action, since the record they hold stays as it was before. Settings from the client
 * pass through readSettings, which creating and updating share. A capture runs against a time
 * limit and returns its image beside a JSON text of facts.
 */
import { lastFrameTime } from '../../document/evaluation/frame-index.ts'
import type { NewCompositionSettings } from '../../document/layers/layer-factory.ts'
import type { Composition } from '../../document/records/document-types.ts'
import { SavedFileStore } from '../../editor/services/feedback/saved-file.ts'
import { editorStore } from '../../editor/state/editor-store.ts'
import { clampName } from '../../editor/state/names.ts'
import { parseMcpColor } from '../client-values.ts'
import { type ArgumentSchema, McpRawResult, mcpTool, McpToolError, type ArgumentsOf } from '../mcp-tool.ts'
import { summarizeComp, summarizeLayer } from '../summaries.ts'
import { requireComp } from '../tool-targets.ts'
import { MAX_DURATION, NAME_ARG } from './shared-arguments.ts'

const COMP_ID_ARG = {
  type: 'string',
  description: 'A composition id from get_project; omit it for the active composition.',
} as const

/**
 * None of these is required, since both tools accept any subset. The color has no type here
 * because it can be a string or an object; parseMcpColor reads it.
 */
const SETTINGS_ARGS = {
  name: NAME_ARG,
  width: { type: 'integer', minimum: 1, maximum: 16_384, description: 'Width in pixels.' },
  height: { type: 'integer', minimum: 1, maximum: 16_384, description: 'Height in pixels.' },
  fps: { type: 'number', minimum: 1, maximum: 240, description: 'Frames per second.' },
  duration: { type: 'number', minimum: 0.001, maximum: MAX_DURATION, description: 'Length in seconds.' },
  bgColor: { description: 'Background color: "#rrggbb" or {r, g, b, a} with components in 0..1.' },
} as const satisfies Record<string, ArgumentSchema>

/** Only those that were given. */
function readSettings(args: ArgumentsOf<typeof SETTINGS_ARGS>): NewCompositionSettings {
  const { name, width, height, fps, duration, bgColor } = args
  const settings: NewCompositionSettings = {
    ...{ width, height, fps, duration },
    name: name && clampName(name),
    bgColor: bgColor === undefined ? undefined : parseMcpColor(bgColor),
  }
  // Entries without a value have to go, because updateComposition copies the result over the
  // composition with Object.assign, which would write undefined over the present settings. From {
  // fps: 24 } comes { fps: 24 } alone, so the width, height and the rest stay.
  return Object.fromEntries(Object.entries(settings).filter(([, value]) => value !== undefined))
}

export const getProject = mcpTool({
  name: 'get_project',
  title: 'Get Project',
  description:
    'Overview of the open project: its compositions, imported assets, the active composition, the playhead time and the selection. Start here.',
  readOnly: true,
  run() {
    // One snapshot serves the whole answer, so that the playhead, selection and compositions fit
    // together.
    const { project, currentTime, isPlaying, selectedLayerIds } = editorStore.getState()
    // The name of the saved file wins over the one in the project, less its ending in upper or
    // lower case: "Intro.QVEL" gives "Intro". With no file name, project.name is used.
    return {
      // As the user sees it: projects get their name from their file.
      name: SavedFileStore.get().fileName?.replace(/\.qvel$/i, '') ?? project.name,
      activeCompId: project.activeCompId,
      currentTime,
      isPlaying,
      selectedLayerIds,
      compositions: project.compositions.map(summarizeComp),
      assets: project.assets.map(({ id, name, type, width, height, duration }) => {
        // Picks these fields by name, so that whatever else an asset record holds stays out of the
        // answer.
        return { id, name, type, width, height, duration }
      }),
    }
  },
})

export const getComposition = mcpTool({
  name: 'get_composition',
  title: 'Get Composition',
  description:
    'Settings and layer stack of a composition (the active one by default), top layer first, with the ids of its layers and their effect instances.',
  properties: { compId: COMP_ID_ARG },
  readOnly: true,
  run(args) {
    const comp = requireComp(args.compId)
    return { ...summarizeComp(comp), layers: comp.layers.map((layer) => summarizeLayer(layer, comp)) }
  },
})

export const createComposition = mcpTool({
  name: 'create_composition',
  title: 'Create Composition',
  description:
    'Creates a composition, makes it the active one and returns its id. Defaults: 1920 × 1080 pixels, 30 fps, 10 seconds.',
  properties: SETTINGS_ARGS,
  // The id that createComp returns is looked up in the state after the action, so the summary
  // shows the defaults that were filled in as well.
  run: (args) => summarizeComp(requireComp(editorStore.getState().createComp(readSettings(args)))),
})

export const openComposition = mcpTool({
  name: 'open_composition',
  title: 'Open Composition',
  description: "Opens a composition's tab and makes it the active composition, which the layer tools then act on.",
  properties: { compId: { type: 'string', description: 'A composition id from get_project.' } },
  required: ['compId'],
  run(args) {
    // The inner requireComp refuses an unknown id before the store is touched. The one in the next
    // line has no id, so the answer describes the composition that is active now.
    editorStore.getState().openComp(requireComp(args.compId).id)
    return summarizeComp(requireComp())
  },
})

export const updateComposition = mcpTool({
  name: 'update_composition',
  title: 'Update Composition',
  description:
    'Changes a composition\'s name, size, frame rate, duration or background color. Its layers are neither moved nor lengthened. Layers that show it elsewhere are cut when it gets shorter, and "cutLayers" says how many; they stay cut when it gets longer again.',
  properties: { compId: COMP_ID_ARG, ...SETTINGS_ARGS },
  run(args) {
    // The duration is taken before the update, as the old length to compare with. Going from 10 to
    // 6 seconds calls clampLayersToSources; going from 10 to 12, or changing just the name, does
    // not.
    const { id, duration } = requireComp(args.compId)
    const settings = readSettings(args)
    const { updateCompById, clampLayersToSources } = editorStore.getState()
    // The void keeps the callback from returning the composition that Object.assign hands back.
    updateCompById(id, (comp) => void Object.assign(comp, settings))
    // Layers that show it elsewhere must not outlast it.
    const cutLayers = requireComp(id).duration < duration ? clampLayersToSources() : 0
    // When nothing was cut, the spread of false adds no key, so "cutLayers" is absent and not 0.
    return { ...summarizeComp(requireComp(id)), ...(cutLayers > 0 && { cutLayers }) }
  },
})

/** Less than the host waits for an answer. */
const CAPTURE_LIMIT_SECONDS = 50

/** A frame that nobody waits for any more would keep the GPU from the user, and each retry would add another. */
async function captureInTime(comp: Composition, time: number, maxSize: number) {
  // The clock starts before the imports, so loading the modules counts towards the limit too.
  const signal = AbortSignal.timeout(CAPTURE_LIMIT_SECONDS * 1000)
  const { captureCompositionFrame } = await import('../../preview/export/frame-capture.ts')
  const { drawWithFreshMedia } = await import('../../editor/services/media-refresh.ts')
  try {
    // The await is needed: without it a rejection would leave the function past the catch below.
    // The callback gets its first arguments from drawWithFreshMedia, and the time, size and signal
    // follow them.
    return await drawWithFreshMedia(comp, (...fresh) => captureCompositionFrame(...fresh, time, maxSize, signal))
  } catch (error) {
    // Once the signal has aborted, whatever was thrown is reported as the time limit. An error
    // before that goes on unchanged.
    if (!signal.aborted) throw error
    throw new McpToolError(
      `The frame was not drawn within ${CAPTURE_LIMIT_SECONDS} seconds. Lower the costliest effect settings or the size of the composition; "maxSize" does not shorten the work.`,
    )
  }
}

export const captureFrame = mcpTool({
  name: 'capture_frame',
  title: 'Capture Frame',
  description:
    'Renders one frame of a composition at full quality and returns it as a PNG image, so that you can see the result of your edits. The playhead stays where it is; "incomplete": true means that some media had not loaded in time.',
  properties: {
    compId: COMP_ID_ARG,
    time: { type: 'number', minimum: 0, description: 'Seconds, at most the last frame. Default: the playhead.' },
    maxSize: { type: 'integer', minimum: 64, maximum: 4096, description: 'Longest side in pixels. Default: 1024.' },
  },
  readOnly: true,
  async run(args) {
    const { currentTime } = editorStore.getState()
    const comp = requireComp(args.compId)
    // The playhead needs the limit as well as a given time: it belongs to the active composition,
    // and compId may name a shorter one.
    const time = Math.min(args.time ?? currentTime, lastFrameTime(comp.duration, comp.fps))
    const maxSize = args.maxSize ?? 1024
    const { base64, width, height, isComplete } = await captureInTime(comp, time, maxSize)
    // Rounding gives the nearest frame and absorbs floating-point error: 0.29 * 100 is
    // 28.999999999999996, yet it is frame 29. At 30 fps, 0.51 seconds is 15.3 and is reported as
    // frame 15.
    const facts = { compId: comp.id, time, frame: Math.round(time * comp.fps), width, height }
    // The content is built here so that the picture travels as an image item; the size and frame
    // that go with it are in the text item.
    return new McpRawResult({
      content: [
        { type: 'image', data: base64, mimeType: 'image/png' },
        { type: 'text', text: JSON.stringify(isComplete ? facts : { ...facts, incomplete: true }) },
      ],
    })
  },
})
