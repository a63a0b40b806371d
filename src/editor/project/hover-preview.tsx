import { Clapperboard, ImageOff, Volume2 } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import type { Asset, Composition } from '../../document/records/document-types.ts'
import { usePlaceBeside } from '../kit/place-beside.ts'
import { useEditor } from '../kit/use-editor.ts'
import { useStore } from '../kit/use-store.ts'
import { readAssetMedia } from '../../media/asset-store/asset-media.ts'
import { ModalGate } from '../state/modal-gate.ts'
import { compThumbnail } from './comp-thumbnail.ts'
import { FirstFrame } from './first-frame.tsx'
import { HoverStore } from './hover-state.ts'
import { assetFacts, compositionFacts, type AudioTags, type StoredMediaFacts } from './item-facts.ts'
import styles from './hover-preview.module.css'

/** A picture of the item under the pointer, and what is known of it. */
export function ProjectHoverPreview() {
  const hovered = useStore(HoverStore, (state) => state.hovered)
  const comp = useEditor(({ project }) => project.compositions.find(({ id }) => id === hovered?.itemId))
  const asset = useEditor(({ project }) => project.assets.find(({ id }) => id === hovered?.itemId))
  // The pointer can still rest there when a key opens a window, which the card would cover.
  const isBehindWindow = useStore(ModalGate, ({ openModalCount }) => openModalCount > 0)
  if (!hovered || isBehindWindow || (!comp && !asset)) return null
  const { itemId, x, y } = hovered
  return comp ? (
    <CompositionCard key={itemId} comp={comp} x={x} y={y} />
  ) : (
    <AssetCard key={itemId} asset={asset!} x={x} y={y} />
  )
}

interface Place {
  x: number
  y: number
}

interface CardProps extends Place {
  name: string
  picture: React.ReactNode
  facts: readonly (readonly [label: string, value: string])[]
}

/** To the pointer, both ways. */
const GAP = 14

function Card({ name, picture, facts, x, y }: CardProps) {
  const ref = useRef<HTMLDivElement>(null)
  usePlaceBeside(ref, () => ({ left: x, top: y, bottom: y }), ['below'], { gap: GAP, shift: GAP })
  return createPortal(
    <div ref={ref} role="tooltip" className={styles.card}>
      {picture && <div className={styles.picture}>{picture}</div>}
      <div className={styles.name}>{name}</div>
      <dl className={styles.facts}>
        {facts.map(([label, value]) => (
          <div key={label}>
            <dt>{label}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
    </div>,
    document.body,
  )
}

function CompositionCard({ comp, ...place }: { comp: Composition } & Place) {
  const [thumbnail, setThumbnail] = useState<string | null>(null)
  const project = useEditor((state) => state.project)
  useEffect(() => {
    let isLatest = true
    void compThumbnail(comp, project).then((url) => isLatest && setThumbnail(url))
    return () => {
      isLatest = false
    }
  }, [comp, project])
  const picture = thumbnail ? <img src={thumbnail} alt="" /> : <Clapperboard aria-hidden />
  return <Card {...place} name={comp.name} picture={picture} facts={compositionFacts(comp)} />
}

function AssetCard({ asset, ...place }: { asset: Asset } & Place) {
  const { media, tags, coverUrl } = useMediaFacts(asset)
  const facts = assetFacts(asset, media, tags)
  // Without a cover, sound has nothing to show.
  const picture =
    asset.type === 'audio' && tags && !coverUrl ? null : <AssetPicture asset={asset} coverUrl={coverUrl} />
  return <Card {...place} name={asset.name} picture={picture} facts={facts} />
}

function AssetPicture({ asset, coverUrl }: { asset: Asset; coverUrl: string | null }) {
  const { type, objectUrl, hdr } = asset
  if (coverUrl) return <img src={coverUrl} alt="Album artwork" />
  if (type === 'image' && objectUrl) return <img src={hdr?.thumbnail ?? objectUrl} alt="" />
  if (hdr?.thumbnail) return <img src={hdr.thumbnail} alt="" />
  if (type === 'audio') return <Volume2 aria-hidden />
  return objectUrl ? <FirstFrame asset={asset} /> : <ImageOff aria-hidden />
}

interface MediaFacts {
  media: StoredMediaFacts | null
  tags: AudioTags | null
  coverUrl: string | null
}

/** Read only for the asset that is shown. */
function useMediaFacts({ id, type }: Asset): MediaFacts {
  const [facts, setFacts] = useState<MediaFacts>({ media: null, tags: null, coverUrl: null })
  useEffect(() => {
    let isLatest = true
    let coverUrl: string | null = null
    async function read() {
      const blob = await readAssetMedia(id)
      if (!blob || !isLatest) return
      const media = { size: blob.size, mime: blob.type }
      setFacts({ media, tags: null, coverUrl: null })
      if (type !== 'audio') return
      const tags = await readAudioTags(blob)
      if (!isLatest) return
      coverUrl = tags.cover ? URL.createObjectURL(tags.cover) : null
      setFacts({ media, tags, coverUrl })
    }
    read().catch(console.error)
    return () => {
      isLatest = false
      if (coverUrl) URL.revokeObjectURL(coverUrl)
    }
  }, [id, type])
  return facts
}

async function readAudioTags(file: Blob): Promise<AudioTags> {
  try {
    const { parseBlob, selectCover } = await import('music-metadata')
    const { common } = await parseBlob(file, { skipPostHeaders: true })
    const cover = selectCover(common.picture)
    return {
      ...(common.artist && { artist: common.artist }),
      ...(common.album && { album: common.album }),
      ...(cover && { cover: new Blob([Uint8Array.from(cover.data)], { type: cover.format }) }),
    }
  } catch {
    return {}
  }
}
