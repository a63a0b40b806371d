import { runSteps } from '../../base/cooperative-tasks.ts'
import { runAsTask } from '../../base/task-list.ts'
import { applyCameraData } from '../../media/camera-data/apply-camera-data.ts'
import { bakeCameraData, hasCameraData } from '../../media/camera-data/bake-camera-data.ts'
import { cameraDataFileName, readCameraData } from '../../media/camera-data/camera-file.ts'
import { pickFiles } from '../kit/pick-files.ts'
import { errorMessageOf, showErrorDialog } from '../services/feedback/error-dialog-store.ts'
import { saveFileAs } from '../services/save-file-as.ts'
import { getActiveComp } from '../state/document-lookups.ts'
import { editorStore } from '../state/editor-store.ts'

const CAMERA_DATA = {
  title: 'Export Camera Data',
  description: 'Quorvel camera data',
  mime: 'application/json',
  extension: 'json',
}

/** The camera and the nulls of the open composition, frame by frame. */
export async function exportCameraDataFile(): Promise<void> {
  const comp = getActiveComp(editorStore.getState().project)
  if (!comp || !hasCameraData(comp)) {
    showErrorDialog('Nothing to export', 'The active composition has no camera and no null layers.')
    return
  }
  try {
    await runAsTask('Baking camera data…', async () => {
      const data = await runSteps(bakeCameraData(comp), new AbortController().signal)
      await saveFileAs(new Blob([JSON.stringify(data)]), cameraDataFileName(comp.name), CAMERA_DATA)
    })
  } catch (error) {
    showErrorDialog('Could not export camera data', errorMessageOf(error, 'The camera data could not be exported.'))
  }
}

export function openCameraDataPicker(): void {
  pickFiles('.json,application/json', false, ([file]) => void importCameraDataFile(file))
}

/** Into the open composition, as one undo step. */
async function importCameraDataFile(file: File): Promise<void> {
  try {
    const data = readCameraData(await file.text())
    editorStore.getState().updateComp((comp) => applyCameraData(comp, data))
  } catch (error) {
    showErrorDialog('Could not import camera data', errorMessageOf(error, 'The camera data could not be imported.'))
  }
}
