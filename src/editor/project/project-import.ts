import { createStore, type ReadableStore } from '../../base/observable-store.ts'
import { isSameValue } from '../../base/same-value.ts'
import { startTask } from '../../base/task-list.ts'
import type { Asset, Project } from '../../document/records/document-types.ts'
import { keepImport, type ImportedItem } from '../commands/imports/imported-item.ts'
import { reportImportFailures, type ImportFailure } from '../commands/imports/import-failures.ts'
import { importFileAsItem } from '../commands/imports/import-file.ts'
import { askAboutPsdFiles } from '../commands/imports/import-psd.ts'
import { pictureOfPart } from '../commands/imports/psd-parts.ts'
import { importLayeredSvg, SvgQuestions } from '../commands/imports/import-svg.ts'
import { drawingOfPart } from '../commands/imports/svg-part-versions.ts'
import { pickFiles } from '../kit/pick-files.ts'
import { isInteractionLocked } from '../services/interaction-lock.ts'
import { errorMessageOf, queueErrorDialog } from '../services/feedback/error-dialog-store.ts'
import { showStatusMessage } from '../services/feedback/status-message.ts'
import { readProjectFile } from '../services/project-file/project-payload.ts'
import { isProjectLoadCancelled } from '../services/project-file/version-gate.ts'
import { tellWhatIsMissing } from '../services/session/open-project.ts'
import { afterOpenStep, watchForWork } from '../services/user-work.ts'
import { editorStore } from '../state/editor-store.ts'
import { addLate } from '../state/late-edits.ts'
import { addFolderAncestors } from '../state/layers/folders.ts'
import { setSelectionScope } from '../state/selection-scope.ts'
import { copyLayersAsNew } from '../state/layers/layer-copies.ts'
import { isAssetInUse } from '../state/layers/source-range.ts'
import { type HistoryPlace, markHistory } from '../state/undo-history.ts'
import { getFilePath } from '../../media/asset-store/desktop-paths.ts'
import {
  dedupeDroppedFiles,
  findAssetByImportKey,
  importKeyOfFile,
  importKeyOfSequence,
} from '../../media/asset-store/import-key.ts'
import { readDroppedFiles } from '../../media/import/dropped-files.ts'
import { groupImageSequences, pickReimportFrames, type ImageSequenceGroup } from '../../media/import/image-sequence.ts'
import {
  DEFAULT_SEQUENCE_FPS,
  importImageSequence,
  replaceAssetMedia,
  replaceAssetWithSequence,
  type AssetMediaChange,
} from '../../media/import/import-media.ts'
import { reportImportNotice } from '../../media/import/import-notices.ts'
import { reidentifyProject } from '../../media/import/import-project.ts'
import { MEDIA_ACCEPT } from '../../media/import/media-kind.ts'
import { isPsdFile } from '../../media/psd/psd-file.ts'
import { splitLayeredSvg, type LayeredSvg } from '../../media/svg/svg-layers.ts'
import { isSvgFile, normalizeSvgFile } from '../../media/svg/svg-size.ts'
import { revealProjectItems, selectItems, setImporting, watchPanel } from './panel-state.ts'
import { offerRelinkSiblings } from './relink-siblings.ts'
import { applyReplacements } from './media-replacements.ts'

const PICKER_PAUSE_MS = 700
const UNREADABLE = 'The file could not be read.'

/** Numbered frames among dropped files: the user says what they are to become. */
export interface PendingSequenceChoice {
  id: number
  sequences: readonly ImageSequenceGroup[]
  rest: readonly File[]
  projectId: string
}

interface SequenceChoice {
  sequences: readonly ImageSequenceGroup[]
  separate: readonly File[]
  fps: number
}

/** What the files of one run share. */
interface ImportBatch {
  /** The project that was open when the user chose them. No other gets them. */
  projectId: string
  /** Of what was imported or found; selected at the end. */
  ids: string[]
  /** Of the drawings that the user is asked about. */
  askedKeys: Set<string>
  /** The assets that lacked their media before. */
  missing: ReadonlySet<string>
  /** Where the import began: undo takes it back as one step there. */
  place: HistoryPlace
  /** Whether the user has gone on working since the import began. */
  hasGoneOn: () => boolean
}

const questions = createStore<{ pending: readonly PendingSequenceChoice[] }>({ pending: [] })
/** The first is being asked. */
export const SequenceQuestions: ReadableStore<{ pending: readonly PendingSequenceChoice[] }> = questions

let lastQuestion = 0
let lastPickerAt = -Infinity
let lastRun: Promise<void> = Promise.resolve()

export function openImportPicker(projectOnly = false): void {
  const now = performance.now()
  if (now - lastPickerAt < PICKER_PAUSE_MS || isInteractionLocked()) return
  lastPickerAt = now
  pickFiles(projectOnly ? '.qvel' : `${MEDIA_ACCEPT},.qvel`, !projectOnly, (files) => void importFiles(files))
}

/** What was dropped on the panel, with the files inside dropped folders. */
export async function importDrop(data: DataTransfer): Promise<void> {
  try {
    await importFiles(await readDroppedFiles(data))
  } catch (error) {
    reportFailedImport(error)
  }
}

function reportFailedImport(error: unknown) {
  queueErrorDialog('Could not import file', errorMessageOf(error, UNREADABLE))
}

/**
 * Files that were dropped or picked. Numbered frames are asked about first. Until the user works elsewhere, keys such as
 * Delete mean what is imported.
 */
export async function importFiles(dropped: readonly File[]): Promise<void> {
  selectItems([])
  setSelectionScope('files')
  const projectId = editorStore.getState().project.id
  const { sequences, rest } = await groupImageSequences(await dedupeDroppedFiles(dropped))
  if (sequences.length === 0) return startRun([], rest, DEFAULT_SEQUENCE_FPS, projectId)
  questions.set(({ pending }) => ({ pending: [...pending, { id: ++lastQuestion, sequences, rest, projectId }] }))
}

/** Null imports nothing of what was dropped together. */
export async function answerSequenceChoice(choice: SequenceChoice | null): Promise<void> {
  const [first, ...pending] = questions.get().pending
  questions.set({ pending })
  if (!first || !choice) return
  await startRun(choice.sequences, [...first.rest, ...choice.separate], choice.fps, first.projectId)
}

/** One after the other, so that the same file is never imported twice. */
function afterOtherRuns(run: () => Promise<void>): Promise<void> {
  lastRun = lastRun.then(() => run().catch(reportFailedImport))
  return lastRun
}

type Run = [sequences: readonly ImageSequenceGroup[], files: readonly File[], fps: number, projectId: string]

function startRun(...run: Run): Promise<void> {
  const [, files] = run
  askAboutPsdFiles(files)
  return afterOtherRuns(() => runImport(...run))
}

const isOpen = ({ projectId }: ImportBatch) => editorStore.getState().project.id === projectId

async function runImport(...[sequences, files, fps, projectId]: Run) {
  const count = sequences.length + files.length
  const task = startTask(count === 1 ? 'Importing media' : `Importing ${count} files`, count === 1 ? null : 0)
  const ids: string[] = []
  const missing = new Set(editorStore.getState().project.assets.flatMap(({ id, objectUrl }) => (objectUrl ? [] : id)))
  const user = { place: markHistory(), hasGoneOn: watchForWork() }
  const batch: ImportBatch = { projectId, ids, askedKeys: new Set(), missing, ...user }
  const failures: ImportFailure[] = []
  let found: { id: string; file: File } | null = null
  let done = 0
  const run = async (name: string, job: () => Promise<string | null>) => {
    if (!isOpen(batch)) return null
    const id = await job().catch((error: unknown) => {
      failures.push({ name, error })
      return null
    })
    if (id) ids.push(id)
    if (count > 1) task.update(++done / count)
    return id
  }
  const isPanelUsed = watchPanel()
  setImporting(true)
  try {
    for (const sequence of sequences) await run(sequence.name, () => importSequence(sequence, fps, batch))
    for (const file of files) {
      const id = await run(file.name, () => importFile(file, batch))
      if (id && missing.has(id)) found = { id, file }
    }
  } finally {
    task.done()
    setImporting(false)
    // Delete would take them in place of what was chosen meanwhile.
    if (ids.length > 0 && isOpen(batch) && !isPanelUsed()) revealProjectItems(ids)
  }
  reportImportFailures(failures)
  if (!isOpen(batch)) return showStatusMessage('The import has ended, as another project was opened.')
  if (found) await offerRelinkSiblings(found.id, found.file)
}

/** The composition or folder that the same contents were imported as before. */
function existingContainer(key: string): string | null {
  const { compositions, folders = [] } = editorStore.getState().project
  // Whoever has deleted or moved all that a project brought, and imports it again, wants to have it.
  const filled = addFolderAncestors(folders, new Set(compositions.flatMap(({ folderId }) => folderId ?? [])))
  const items = [...compositions, ...folders.filter(({ id }) => filled.has(id))]
  return items.find(({ importKey }) => importKey === key)?.id ?? null
}

/** The asset that was imported from the same contents before. Media that are missing get them back. */
async function existingAsset(
  key: string,
  byteSize: number,
  giveMedia: (asset: Asset) => Promise<AssetMediaChange | null>,
): Promise<string | null> {
  const asset = await findAssetByImportKey(editorStore.getState().project.assets, key, byteSize)
  if (!asset) return null
  const change = asset.objectUrl ? null : await giveMedia(asset)
  if (change) await applyReplacements([{ assetId: asset.id, change }])
  return asset.id
}

/** Puts the item into the project and opens it when it is a composition and nobody works in another. Answers its id. */
async function addItem(item: ImportedItem | null, batch: ImportBatch): Promise<string | null> {
  if (item?.type === 'precomp') await afterOpenStep()
  if (!item || !isOpen(batch)) return null
  addLate(() => keepImport(item), batch.place)
  if (item.type === 'precomp' && !batch.hasGoneOn()) editorStore.getState().openComp(item.id)
  return item.id
}

const findAsset = (assetId: string) => editorStore.getState().project.assets.find(({ id }) => id === assetId)

async function importSequence({ name, files }: ImageSequenceGroup, fps: number, batch: ImportBatch) {
  const key = await importKeyOfSequence(files)
  const byteSize = files.reduce((sum, { size }) => sum + size, 0)
  const known = await existingAsset(key, byteSize, (asset) =>
    replaceAssetWithSequence(asset, files, asset.sequence?.fps ?? fps),
  )
  return known ?? addItem(await importImageSequence(files, name, fps, key), batch)
}

const existingAssetOfFile = (file: File, key: string) =>
  existingAsset(key, file.size, (asset) => replaceAssetMedia(asset, file))

async function importFile(file: File, batch: ImportBatch): Promise<string | null> {
  // Which earlier import counts depends on the mode that the user is yet to choose.
  if (isPsdFile(file)) return addItem(await importFileAsItem(file), batch)
  const key = await importKeyOfFile(file)
  const container = existingContainer(key)
  // A drawing that came in flat may now be wanted in layers, and the other way round.
  const asset = container && !isSvgFile(file) ? null : await existingAssetOfFile(file, key)
  const known = container ?? asset
  const canBeAnother = isSvgFile(file) && !(container && asset) && !(asset && batch.missing.has(asset))
  if ((known && !canBeAnother) || batch.askedKeys.has(key)) return known
  if (/\.qvel$/i.test(file.name)) return importProject(file, key, batch)
  return isSvgFile(file) ? importSvg(file, key, known, batch) : addItem(await importFileAsItem(file), batch)
}

/** A drawing with layers waits for the user's answer and holds up no other file. */
async function importSvg(file: File, key: string, known: string | null, batch: ImportBatch): Promise<string | null> {
  // Drawings imported before there were keys are stored as they were rewritten.
  const rewritten = await normalizeSvgFile(file)
  const keyless = editorStore.getState().project.assets.filter(({ vector, importKey }) => vector && !importKey)
  const earlier = rewritten && (await findAssetByImportKey(keyless, await importKeyOfFile(rewritten), rewritten.size))
  if (earlier) return earlier.id
  const drawing = await splitLayeredSvg(await (rewritten ?? file).text(), file.name).catch((error: unknown) => {
    console.error('Layered SVG parse failed, importing flat:', error)
    return null
  })
  if (!drawing) return known ?? addItem(await importFileAsItem(file), batch)
  batch.askedKeys.add(key)
  void SvgQuestions.ask({ fileName: file.name, layerCount: drawing.layers.length }).then(async (mode) => {
    const answered = { ...batch, hasGoneOn: watchForWork() }
    if (mode) await afterOtherRuns(() => importAnsweredSvg(file, mode === 'layered' ? drawing : null, answered))
  })
  return null
}

async function importAnsweredSvg(file: File, drawing: LayeredSvg | null, batch: ImportBatch) {
  const { ids } = batch
  if (!isOpen(batch)) return
  const isPanelUsed = watchPanel()
  setImporting(true)
  try {
    const key = await importKeyOfFile(file)
    const known = drawing ? existingContainer(key) : await existingAssetOfFile(file, key)
    const id =
      known ?? (await addItem(await (drawing ? importLayeredSvg(drawing, key) : importFileAsItem(file)), batch))
    if (id) ids.push(id)
    if (isOpen(batch) && !isPanelUsed()) revealProjectItems(ids)
  } catch (error) {
    reportImportFailures([{ name: file.name, error }])
  } finally {
    setImporting(false)
  }
}

const OTHER_COLORS = 'The imported project has other color settings and looks different here.'

function hasSameColors(...projects: readonly [Project, Project]): boolean {
  const [imported, present] = projects.map(({ colorManagement }) => (colorManagement?.enabled ? colorManagement : null))
  return isSameValue(imported, present)
}

async function importProject(file: File, key: string, batch: ImportBatch): Promise<string | null> {
  try {
    const options = { fileName: file.name, mode: 'import', filePath: await getFilePath(file) } as const
    const { project, media } = await readProjectFile(new Uint8Array(await file.arrayBuffer()), options)
    const { name, compositions, assets, folders } = await reidentifyProject(project, media, file.name)
    await afterOpenStep()
    if (!isOpen(batch)) return null
    // Another copy of the same project may be open or nested beside it: its layers must be told apart.
    const comps = compositions.map((comp) => ({ ...comp, layers: copyLayersAsNew(comp.layers).layers }))
    const { addLutFile, mergeProjectAsFolder, setWorkArea, project: present } = editorStore.getState()
    if (!hasSameColors(project, present)) reportImportNotice(OTHER_COLORS)
    void tellWhatIsMissing({ assets, compositions: comps })
    // The newest step: undo of what was done since the import began would take the work areas back.
    return addLate(() => {
      const folderId = mergeProjectAsFolder(name, comps, assets, key, folders)
      // Their ids come from their contents, so the effects find them as they are.
      for (const lutFile of project.lutFiles ?? []) addLutFile(lutFile)
      project.compositions.forEach(({ id }, index) => {
        const area = project.uiState?.workAreas?.[id]
        if (area) setWorkArea(comps[index]!.id, area)
      })
      return folderId
    })
  } catch (error) {
    if (isProjectLoadCancelled(error)) return null
    console.error('Project import failed:', error)
    const fallback = `"${file.name}" could not be read as a Quorvel project.`
    queueErrorDialog('Could not import project', errorMessageOf(error, fallback))
    return null
  }
}

/** Lets the user choose what takes the place of an asset's media. */
export function openReimportPicker(assetId: string): void {
  const isSequence = Boolean(findAsset(assetId)?.sequence)
  pickFiles(MEDIA_ACCEPT, isSequence, (files) => void reimport(assetId, files))
}

export async function reimport(assetId: string, files: readonly File[]): Promise<void> {
  const asset = findAsset(assetId)
  if (!asset) return
  const isInUse = isAssetInUse(editorStore.getState().project, assetId)
  setImporting(true)
  try {
    const change = files.length > 1 ? await reimportFrames(asset, files) : await reimportFile(asset, files[0]!, isInUse)
    if (!change) throw new Error('Unsupported file type')
    await applyReplacements([{ assetId, change }])
    if (files.length === 1) await offerRelinkSiblings(assetId, files[0]!)
  } catch (error) {
    queueErrorDialog('Could not reimport file', errorMessageOf(error, UNREADABLE))
  } finally {
    setImporting(false)
  }
}

async function reimportFile(asset: Asset, file: File, isInUse: boolean) {
  const { project } = editorStore.getState()
  const part = (await pictureOfPart(asset, file, project)) ?? (await drawingOfPart(asset, file, project))
  const change = await replaceAssetMedia(asset, part?.file ?? file, isInUse)
  return part && change ? { ...change, placeInDocument: part.place } : change
}

async function reimportFrames(asset: Asset, files: readonly File[]) {
  const frames = await pickReimportFrames(files)
  if (frames.length < 2) throw new Error('Select the frames of the sequence, two or more image files.')
  return replaceAssetWithSequence(asset, frames, asset.sequence?.fps ?? DEFAULT_SEQUENCE_FPS)
}
