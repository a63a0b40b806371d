import {
  ArrowLeftRight,
  Box,
  CircleDot,
  Contrast,
  Eye,
  Lock,
  Slash,
  Sparkle,
  Sun,
  Volume2,
  Wind,
  type LucideIcon,
} from 'lucide-react'

/** The switches of a layer, alike in the header and in the rows. */
export const LABEL_COLUMN_ICONS = {
  video: Eye,
  audio: Volume2,
  solo: CircleDot,
  lock: Lock,
  continuousRaster: Sparkle,
  sampling: Slash,
  motionBlur: Wind,
  threeD: Box,
  adjustment: Contrast,
  invertStencil: ArrowLeftRight,
  lumaStencil: Sun,
} satisfies Record<string, LucideIcon>
