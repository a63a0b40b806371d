import { generateId } from '../../../base/ids.ts'
import { createComposition, createLayer, staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Asset, Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import { deleteAssetMedia, getAssetObjectUrl, storeAssetMedia } from '../../../media/asset-store/asset-media.ts'
import { editorStore } from '../../state/editor-store.ts'
import { clampName } from '../../state/names.ts'

/** A composition. One that the project doesn't hold yet brings the folder with all that it needs. */
interface ImportedComposition {
  type: 'precomp'
  id: string
  folder?: { name: string; compositions: readonly Composition[]; assets: readonly Asset[] }
  /** It stands beside that folder, not in it. */
  isBesideFolder?: boolean
}

/** What a file has become. Its media are stored, but the project only changes with `keepImport`. */
export type ImportedItem = Asset | ImportedComposition

/** Does nothing for what the project holds already. */
export function keepImport(item: ImportedItem): void {
  const { project, addAsset, mergeProjectAsFolder, moveItemsToFolder } = editorStore.getState()
  if (item.type !== 'precomp') {
    if (!project.assets.some(({ id }) => id === item.id)) addAsset({ ...item, name: clampName(item.name) })
  } else if (item.folder) {
    mergeProjectAsFolder(clampName(item.folder.name), item.folder.compositions, item.folder.assets)
    if (item.isBesideFolder) moveItemsToFolder([item.id], null)
  }
}

/** Collects the compositions and pictures that a file with layers becomes. Nothing is stored before `finish`. */
export class LayeredImport {
  readonly root: Composition
  readonly #compositions: Composition[] = []
  readonly #pictures: { asset: Asset; blob: Blob }[] = []
  readonly #size: { width: number; height: number }

  constructor({ name, width, height }: Pick<Composition, 'name' | 'width' | 'height'>, importKey: string) {
    this.#size = { width, height }
    this.root = Object.assign(this.addComposition(name), { importKey })
  }

  /** Transparent, as the file is where it has nothing. */
  addComposition(name: string): Composition {
    const comp = createComposition({ name: clampName(name), ...this.#size, bgColor: { r: 0, g: 0, b: 0, a: 0 } })
    this.#compositions.push(comp)
    return comp
  }

  /** Answers a layer that shows the picture in `box`. It is not put into any composition. */
  addPicture(
    name: string,
    blob: Blob,
    { x, y, w, h }: Rect,
    facts: Pick<Asset, 'vector' | 'placeInDocument'> = {},
  ): Layer {
    const asset: Asset = {
      id: generateId('asset'),
      name: clampName(name),
      type: 'image',
      width: w,
      height: h,
      ...facts,
    }
    this.#pictures.push({ asset, blob })
    const layer = createLayer('image', this.root, { name, assetId: asset.id })
    layer.transform.position = staticProperty({ x: x + w / 2, y: y + h / 2 })
    return layer
  }

  /** Stores all pictures, or none when it fails. */
  async finish(folderName: string, onProgress: (progress: number) => void): Promise<ImportedComposition> {
    const assets: Asset[] = []
    try {
      for (const { asset, blob } of this.#pictures) {
        await storeAssetMedia(asset.id, blob)
        assets.push({ ...asset, objectUrl: (await getAssetObjectUrl(asset.id)) ?? undefined })
        onProgress(assets.length / this.#pictures.length)
      }
    } catch (error) {
      await Promise.allSettled(this.#pictures.map(({ asset }) => deleteAssetMedia(asset.id)))
      throw error
    }
    return { type: 'precomp', id: this.root.id, folder: { name: folderName, compositions: this.#compositions, assets } }
  }
}
