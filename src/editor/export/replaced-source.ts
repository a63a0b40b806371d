import type { Asset, Composition, Project } from '../../document/records/document-types.ts'
import { joinPath, pathBelow } from '../../media/asset-store/desktop-paths.ts'
import { isSequenceFormat } from '../../preview/export/output-formats.ts'
import { reachableDocument } from '../../render/compositor/engine/reachable-document.ts'
import { layerAssetId } from '../state/layers/source-range.ts'
import { baseNameOf, shownOutputName, type ExportForm } from './export-form.ts'

function pathsOf({ filePath, sequence }: Asset): string[] {
  const { dir, files = [] } = sequence ?? {}
  return dir ? files.map((file) => joinPath(dir, file)) : filePath ? [filePath] : []
}

/**
 * A medium within the composition whose file the render would take the place of, as a composition that is called after
 * its film would beside it: the film would be lost, and the next render be made of this one.
 */
export function replacedSource(form: ExportForm, comp: Composition, project: Project): Asset | undefined {
  const { dirPath } = form.location
  if (!dirPath) return undefined
  // Some systems take names that differ in capitals for the same.
  const output = shownOutputName(form).toLowerCase()
  const frame = `${output}/${baseNameOf(form).toLowerCase()}_`
  const ending = `.${form.format}`
  function isReplaced(path: string): boolean {
    const name = pathBelow(path, dirPath!)?.toLowerCase()
    if (!name || !isSequenceFormat(form.format)) return name === output
    return name.startsWith(frame) && name.endsWith(ending) && /^\d+$/.test(name.slice(frame.length, -ending.length))
  }
  const { shown } = reachableDocument(comp, project.compositions, project.assets)
  const ids = new Set(shown.flatMap(({ layers }) => layers.map(layerAssetId)))
  return project.assets.find((asset) => ids.has(asset.id) && pathsOf(asset).some(isReplaced))
}
