/*
 * Lets the user pick the file of a colour table, checks it and stores it in the project.
 * LutFileBrowse hands the chosen file to takeFile, which has readLut build the colour transform
 * once, and then adds the record and points the effect's parameter at it. Progress and failure go
 * into a small store keyed by effect instance, because the button and the status line are separate
 * components that must show the same pick. LutFileStatus combines that with the name of the file
 * now in use.
 */
import { bytesToBase64 } from '../../../base/base64.ts'
import { createStore } from '../../../base/observable-store.ts'
import type { EffectParamDefinition } from '../../../document/effects/effect-types.ts'
import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import type { EffectInstance } from '../../../document/records/layer-types.ts'
import { colorManagementConfig, loadColorConfig } from '../../../render/compositor/color/color-configs.ts'
import { lutFileIdentity, ocioEffectTransformSpec } from '../../../render/compositor/color/color-effects.ts'
import { briefOcioFailure } from '../../../render/compositor/color/ocio-module.ts'
import { deleteTransform } from '../../../render/compositor/color/color-transforms.ts'
import { LUT_FILE_EXTENSIONS } from '../../../render/effects/catalogue/lut-and-ocio.ts'
import { keepPointerEvents } from '../../kit/popup-owner.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { useStore } from '../../kit/use-store.ts'
import { errorMessageOf } from '../../services/feedback/error-dialog-store.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { RowLine } from '../../properties/rows/row-line.tsx'
import { pickFiles } from '../../kit/pick-files.ts'
import styles from './lut-file.module.css'
import type { ParameterProps } from './parameter-row.tsx'

/**
 * Equals 67,108,864 bytes, and a file of exactly this size is still accepted. The message in
 * takeFile states the limit as text and has to be changed along with it.
 */
const MAX_BYTES = 64 * 1024 * 1024

/**
 * An error stays until a later pick starts reading or fails with another message. While busy is
 * set, the button is disabled and the status line shows that the file is being read.
 */
interface PickStatus {
  busy: boolean
  error: string | null
}

/**
 * One shared object, so the selector in useLutPickStatus returns the same reference on each run
 * for an effect that has no status.
 */
const IDLE: PickStatus = { busy: false, error: null }
/** By effect instance: what became of the file that was chosen last. */
const statuses = createStore<Readonly<Record<string, PickStatus>>>({})
const setStatus = (fxId: string, status: PickStatus) => statuses.set({ [fxId]: status })
const useLutPickStatus = (fxId: string) => useStore(statuses, (all) => all[fxId] ?? IDLE)

/**
 * The file name is lowered before comparing, so "Look.CUBE" matches ".cube". The entries of the
 * list must be in lower case themselves.
 */
const hasKnownExtension = (name: string) =>
  LUT_FILE_EXTENSIONS.some((extension) => name.toLowerCase().endsWith(extension))

/** Reads the table and builds its colour transform once, so that no broken file gets into the project. */
async function readLut(file: File, effect: EffectInstance, paramId: string) {
  const bytes = new Uint8Array(await file.arrayBuffer())
  // The id is computed from the bytes and not from the name, and the contents are kept as base64
  // text.
  const record = { id: await lutFileIdentity(bytes), name: file.name, data: bytesToBase64(bytes) }
  const { project, currentTime } = editorStore.getState()
  const loaded = await loadColorConfig(colorManagementConfig(project.colorManagement))
  // The trial uses the effect's other parameters as they are at the current time, since they can
  // take part in the transform.
  const values = Object.entries(effect.params).map(([id, property]) => [
    id,
    interpolateKeyframes(property, currentTime),
  ])
  // The new id comes last so that it overrides the file that the effect has now.
  const params = { ...Object.fromEntries(values), [paramId]: record.id }
  // The record is passed along by itself because the project does not contain it yet.
  const spec = ocioEffectTransformSpec(loaded, project.colorManagement, effect.effectId, params, [record])
  // The transform is built just to see whether that throws, and it is deleted at once because
  // nothing else will hold it. An exception leaves readLut before the record is returned, and
  // takeFile turns it into the message.
  if (spec) deleteTransform(spec.build())
  return record
}

/**
 * Checks the cheap conditions, extension and size, before reading anything. The project is changed
 * after readLut has succeeded, so a failing file leaves both the list of tables and the parameter
 * as they were.
 */
async function takeFile(file: File, layerId: string, fxId: string, paramId: string) {
  const fail = (error: string) => setStatus(fxId, { busy: false, error })
  const effect = findActiveLayer(editorStore.getState().project, layerId)?.effects.find(({ id }) => id === fxId)
  // The effect may be gone by the time the dialog is answered, and then there is no card to report
  // to.
  if (!effect) return
  if (!hasKnownExtension(file.name)) return fail('Unsupported file type.')
  if (file.size > MAX_BYTES) return fail('LUT files larger than 64 MB are not supported.')
  setStatus(fxId, { busy: true, error: null })
  try {
    const record = await readLut(file, effect, paramId)
    // The store is read again after the wait, so the value is written at the time that is current
    // now, not at the one when the file was picked.
    const { addLutFile, setPropertyValue, currentTime } = editorStore.getState()
    // The record goes in before the parameter names it, so the id can be resolved as soon as it is
    // set.
    addLutFile(record)
    setPropertyValue(layerId, `effects.${fxId}.${paramId}`, record.id, currentTime)
    setStatus(fxId, IDLE)
  } catch (error) {
    fail(errorMessageOf(error, 'The file could not be read.'))
  }
}

interface LutFileBrowseProps {
  layerId: string
  fxId: string
  param: EffectParamDefinition
  disabled: boolean
}

/** Lets the user choose the file of a colour table. */
export function LutFileBrowse({ layerId, fxId, param, disabled }: LutFileBrowseProps) {
  const { busy } = useLutPickStatus(fxId)
  // Calling join without an argument puts commas between the extensions. The promise can be
  // dropped because takeFile reports reading errors through the status store.
  const browse = () =>
    pickFiles(LUT_FILE_EXTENSIONS.join(), false, ([file]) => void takeFile(file, layerId, fxId, param.id))
  return (
    <button
      type="button"
      {...keepPointerEvents}
      className={styles.browse}
      title={param.tooltip}
      disabled={disabled || busy}
      onClick={(event) => {
        // Keeps the click from also reaching handlers of the elements around the button.
        event.stopPropagation()
        browse()
      }}
    >
      Browse
    </button>
  )
}

/** Which file the effect uses, and what was wrong with the last one. */
export function LutFileStatus({ layerId, fxId, param, title = param.tooltip }: ParameterProps) {
  const { busy, error } = useLutPickStatus(fxId)
  // Resolves the id in the parameter to the name of its record. An id without a record gives null,
  // which is shown as "No file".
  const name = useEditor(({ project }) => {
    const effect = findActiveLayer(project, layerId)?.effects.find(({ id }) => id === fxId)
    const fileId = effect?.params[param.id]?.value
    return project.lutFiles?.find(({ id }) => id === fileId)?.name ?? null
  })
  return (
    <>
      <RowLine label={param.name} title={title}>
        <span className={styles.name} title={name ?? title}>
          {busy ? 'Reading…' : (name ?? 'No file')}
        </span>
      </RowLine>
      {error && (
        <p role="alert" className={styles.error} title={error}>
          {briefOcioFailure(error)}
        </p>
      )}
    </>
  )
}
