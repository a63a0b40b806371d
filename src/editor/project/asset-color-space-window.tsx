import { useEffect } from 'react'
import type { Asset, ColorManagementSettings } from '../../document/records/document-types.ts'
import { assetColorSpaceName } from '../../render/compositor/color/color-space-names.ts'
import { SectionNote } from '../kit/panel/sections.tsx'
import { SelectMenu } from '../kit/select-menu/select-menu.tsx'
import { useEditor } from '../kit/use-editor.ts'
import { FloatingWindow } from '../kit/windows/floating-window.tsx'
import { colorSpaceOptions, useColorConfig } from '../services/color-config.ts'
import { editorStore } from '../state/editor-store.ts'
import styles from './project-panel.module.css'

const AUTO = ''

interface AssetColorSpaceProps {
  assetId: string
  onClose: () => void
}

/** In colour-managed projects: what the numbers of a file mean, which films of cameras don't say themselves. */
export function AssetColorSpaceWindow({ assetId, onClose }: AssetColorSpaceProps) {
  const asset = useEditor(({ project }) => project.assets.find(({ id }) => id === assetId))
  const settings = useEditor(({ project }) => project.colorManagement)
  const isManaged = settings?.enabled === true
  useEffect(() => {
    if (!asset || !isManaged) onClose()
  }, [asset, isManaged, onClose])
  if (!asset || !isManaged) return null
  return (
    <FloatingWindow
      title="Color Space"
      width={340}
      initialX={Math.max(16, innerWidth / 2 - 170)}
      initialY={120}
      persistKey="asset-color-space"
      onClose={onClose}
    >
      <ColorSpaceField asset={asset} settings={settings} />
      {!asset.hdr && (
        <SectionNote>
          Choose the space of log footage. HDR films and pictures with a color profile arrive as sRGB: leave them on
          Auto.
        </SectionNote>
      )}
    </FloatingWindow>
  )
}

function ColorSpaceField({ asset, settings }: { asset: Asset; settings: ColorManagementSettings }) {
  const { loaded, failure } = useColorConfig(settings.config)
  const { id, name, hdr, colorSpace = AUTO } = asset
  const auto = loaded && { value: AUTO, label: `Auto (${assetColorSpaceName(loaded, { hdr })})` }
  const options = loaded && auto ? [auto, ...colorSpaceOptions(loaded, () => true)] : []
  const isOffered = options.some(({ value }) => value === colorSpace)
  return (
    <div className={styles.rate}>
      <span className={styles.name}>{name}</span>
      <SelectMenu
        searchable
        ariaLabel="Color space of the file"
        menuMinWidth={300}
        value={colorSpace}
        options={options}
        buttonLabel={isOffered ? undefined : colorSpace || (failure ? 'Unavailable' : 'Loading…')}
        disabled={!loaded}
        onChange={(space) => editorStore.getState().setAssetColorSpace(id, space || null)}
      />
    </div>
  )
}
