import { memo } from 'react'
import { classNames } from '../kit/class-names.ts'
import { column, type LabelColumn } from './element-markers.ts'
import cells from './label-cells.module.css'
import { LABEL_COLUMN_ICONS } from './label-column-icons.ts'
import type { LinkMode } from './layer-row-types.ts'
import styles from './timeline-panel.module.css'

interface SwitchHeaderProps {
  icon: keyof typeof LABEL_COLUMN_ICONS
  title: string
  hideable?: LabelColumn
}

function SwitchHeader({ icon, title, hideable }: SwitchHeaderProps) {
  const Icon = LABEL_COLUMN_ICONS[icon]
  return (
    <span
      role="img"
      className={classNames(cells.switch, styles.switchHeader)}
      title={title}
      aria-label={title}
      {...(hideable && column(hideable))}
    >
      <Icon aria-hidden />
    </span>
  )
}

/** What the columns of the labels hold. */
export const LabelHeader = memo(function LabelHeader({ width, linkMode }: { width: number; linkMode: LinkMode }) {
  return (
    <div
      role="group"
      aria-label="Layer columns"
      className={classNames(cells.cells, styles.labelHeader)}
      style={{ width }}
    >
      <SwitchHeader icon="video" title="Video" />
      <SwitchHeader icon="audio" title="Audio" />
      <SwitchHeader icon="solo" title="Solo, show and edit only the soloed layers" hideable="solo" />
      <SwitchHeader icon="lock" title="Lock" hideable="lock" />
      <span className={cells.expander} />
      <span className={cells.swatch} />
      <span role="img" className={cells.icon} title="Layer Type" aria-label="Layer Type" {...column('icon')} />
      <span className={classNames(cells.name, styles.textHeader)}>Name</span>
      <SwitchHeader
        icon="continuousRaster"
        title="Continuous Rasterization, re-render precomps and vector art at their on-screen size"
      />
      <SwitchHeader icon="sampling" title="Sampling" hideable="sampling" />
      <SwitchHeader icon="motionBlur" title="Motion Blur" />
      <SwitchHeader icon="threeD" title="3D Layer" hideable="threeD" />
      <SwitchHeader icon="adjustment" title="Adjustment Layer" />
      <span className={cells.pick} />
      <span className={classNames(cells.link, styles.textHeader)}>{linkMode === 'parent' ? 'Parent' : 'Stencil'}</span>
      {linkMode === 'matte' && (
        <>
          <SwitchHeader icon="invertStencil" title="Invert Stencil" />
          <SwitchHeader icon="lumaStencil" title="Stencil Source, Alpha / Luma" />
        </>
      )}
    </div>
  )
})
