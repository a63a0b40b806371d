import {
  AudioLines,
  Box,
  Camera,
  Contrast,
  FileImage,
  Film,
  Frame,
  Lasso,
  Layers,
  RectangleHorizontal,
  Route,
  Shapes,
  Type,
  type LucideIcon,
} from 'lucide-react'
import type { Layer, LayerType } from '../../../document/records/layer-types.ts'
import { isBornAdjustment } from '../../../document/records/value-predicates.ts'
import { LabelColorOverrides, layerLabelColor } from '../../state/label-colors.ts'
import { classNames } from '../class-names.ts'
import { useStore } from '../use-store.ts'
import styles from './layer-type-icon.module.css'

type Kind = readonly [name: string, icon: LucideIcon]

const KINDS: Readonly<Partial<Record<LayerType, Kind>>> = {
  video: ['Video', Film],
  image: ['Image', FileImage],
  audio: ['Audio', AudioLines],
  text: ['Text', Type],
  solid: ['Solid', RectangleHorizontal],
  shape: ['Shape', Shapes],
  connector: ['Connector', Route],
  convexHull: ['Convex Hull', Lasso],
  camera: ['Camera', Camera],
}

/** What the layer is, with the icon for it. */
export function layerKind(layer: Layer): Kind {
  const isPrecomp = layer.type === 'precomp'
  if (!isPrecomp && isBornAdjustment(layer)) return ['Adjustment Layer', Contrast]
  const plain: Kind | undefined = isPrecomp ? ['Composition', Layers] : layer.isNull ? ['Null Layer', Frame] : undefined
  const [name, icon] = plain ?? KINDS[layer.type] ?? ['Layer', Box]
  return [layer.adjustment ? `${name} (Adjustment)` : name, icon]
}

/** The kind of a layer, in the layer's label colour. */
export function LayerTypeIcon({ layer, className }: { layer: Layer; className?: string }) {
  // The colour may be the user's default for the kind.
  const { colors } = useStore(LabelColorOverrides)
  const [name, Icon] = layerKind(layer)
  return (
    <span
      role="img"
      aria-label={name}
      title={name}
      className={classNames(styles.icon, className)}
      style={{ color: layerLabelColor(layer, colors) }}
    >
      <Icon aria-hidden />
    </span>
  )
}
