/*
 * Makes a project's items ready to join another one by giving them fresh ids and storing their
 * media under those. A map from old to new ids is filled first, and later references are looked up
 * in it; an id that it lacks stays as it is. Layers are rewritten in place by one shared function,
 * so the import hands it clones, while renaming assets changes the given project itself.
 */
import { generateId } from '../../base/ids.ts'
import { DEFAULT_PROJECT_NAME } from '../../document/layers/layer-factory.ts'
import type { Asset, Composition, Folder, Project } from '../../document/records/document-types.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import {
  getAssetObjectUrl,
  isAssetMediaLinked,
  keepFoundMedia,
  readAssetMedia,
  type FoundMedia,
} from '../asset-store/asset-media.ts'

interface ProjectImportResult {
  name: string
  compositions: Composition[]
  assets: Asset[]
  folders: Folder[]
}

/**
 * The items of another project, with ids of their own, ready to be put into the open one. `media` came with it, by the
 * assets' old ids.
 */
export async function reidentifyProject(
  project: Project,
  media: ReadonlyMap<string, FoundMedia>,
  fileName: string,
): Promise<ProjectImportResult> {
  // Filled before any item is copied, since folders, assets and layers may refer to items that
  // stand later in their lists.
  const ids = new Map<string, string>()
  const { compositions, assets, folders = [] } = project
  for (const { id } of assets) ids.set(id, generateId('asset'))
  for (const { id } of compositions) ids.set(id, generateId('comp'))
  for (const { id } of folders) ids.set(id, generateId('folder'))
  const newId = (id: string) => ids.get(id) ?? id
  const folderIds = new Set(folders.map(({ id }) => id))
  // A folder that the project lacks, or one that names itself as its parent, gives null, so the
  // item lands at the top level.
  const newFolder = (id: string | null | undefined, own = '') =>
    id && id !== own && folderIds.has(id) ? newId(id) : null
  // Under the default name, “Shot.qvel” becomes “Shot”, and a file called just “.qvel” becomes
  // “Imported Project”.
  return {
    name:
      (project.name === DEFAULT_PROJECT_NAME ? fileName.replace(/\.qvel$/i, '') : project.name) || 'Imported Project',
    folders: folders.map(({ importKey: _key, ...folder }) => ({
      ...folder,
      id: newId(folder.id),
      parentId: newFolder(folder.parentId, folder.id),
    })),
    assets: await Promise.all(
      assets.map(async (asset) => {
        const id = newId(asset.id)
        const objectUrl = (await keepMedia(asset, id, media.get(asset.id))) ?? undefined
        return { ...asset, id, importedId: asset.id, folderId: newFolder(asset.folderId), objectUrl }
      }),
    ),
    compositions: compositions.map((comp) => ({
      ...structuredClone(comp),
      id: newId(comp.id),
      importedId: comp.id,
      folderId: newFolder(comp.folderId),
      layers: comp.layers.map((layer) => withNewSources(structuredClone(layer), newId)),
    })),
  }
}

async function keepMedia({ id }: Asset, newId: string, found?: FoundMedia): Promise<string | null> {
  // Media that came with the project wins; otherwise the store is asked under the old id. With
  // neither, the asset is still imported, without an objectUrl.
  const blob = found ? null : await readAssetMedia(id)
  const media = found ?? (blob && { blob, isOnDisk: isAssetMediaLinked(id) })
  if (!media) return null
  // Must finish before the URL is asked for, which goes by the new id.
  await keepFoundMedia(newId, media)
  return getAssetObjectUrl(newId)
}

/** Gives assets other ids, in place. */
export function renameAssets({ assets, compositions }: Project, ids: ReadonlyMap<string, string>): void {
  const newId = (id: string) => ids.get(id) ?? id
  for (const asset of assets) asset.id = newId(asset.id)
  for (const layer of compositions.flatMap(({ layers }) => layers)) withNewSources(layer, newId)
}

function withNewSources(layer: Layer, newId: (id: string) => string): Layer {
  const { props } = layer
  if (props.type === 'image') props.image.assetId = newId(props.image.assetId)
  else if (props.type === 'video') props.video.assetId = newId(props.video.assetId)
  else if (props.type === 'audio') props.audio.assetId = newId(props.audio.assetId)
  else if (props.type === 'precomp') props.precomp.compId = newId(props.precomp.compId)
  return layer
}
