import type { ComponentType } from 'react'
import { CropEditor } from './crop/crop-editor.tsx'
import { AverageColorAreaControls } from './effect-points/average-color-area-controls.tsx'
import { EffectPointControls } from './effect-points/effect-point-controls.tsx'
import { FocusDistancePicker } from './effect-points/focus-distance-picker.tsx'
import { LensBlurFocusControls } from './effect-points/lens-blur-focus-controls.tsx'
import { GradientControls } from './gradient/gradient-controls.tsx'
import { MeshWarpControls } from './mesh-warp/mesh-warp-controls.tsx'
import { MotionPathOverlay } from './motion-path/motion-path-overlay.tsx'
import type { OverlayProps, ViewOverlayProps } from './overlay-types.ts'
import { CompositionOverlayGuides } from './overlays/composition-overlay-guides.tsx'
import { CompositionOverlayMenu } from './overlays/composition-overlay-menu.tsx'
import { RenderingStripe } from './overlays/rendering-stripe.tsx'
import { PuppetPinTool } from './puppet-tool/puppet-pin-tool.tsx'
import { PenTool } from './pen-tool/pen-tool.tsx'
import { RulersAndGuides } from './rulers/rulers-and-guides.tsx'
import { ShapeTool } from './shape-tool/shape-tool.tsx'
import { ProjectItemDrop, ProjectItemDropPreview } from './drops/project-item-drop.tsx'
import { TransformBox } from './transform-box/transform-box.tsx'
import { TypeTool } from './type-tool/type-tool.tsx'

type Overlays<Properties> = readonly ComponentType<Properties>[]

// All overlays of the viewport, from the bottom up: one line each. An overlay decides by itself whether it shows for
// the active tool and selection.

/** Tools and handles. They are gone while something plays, a task blocks the editor or a gradient is being edited. */
export const TOOL_OVERLAYS: Overlays<OverlayProps> = [
  TransformBox,
  MotionPathOverlay,
  PenTool,
  ShapeTool,
  TypeTool,
  LensBlurFocusControls,
  AverageColorAreaControls,
  EffectPointControls,
  MeshWarpControls,
  PuppetPinTool,
  FocusDistancePicker,
  ProjectItemDropPreview,
]

/** The handles of the gradient that is being edited; gone while something plays. */
export const GRADIENT_OVERLAYS: Overlays<OverlayProps> = [GradientControls]

/** Also shown during playback. */
export const GUIDE_OVERLAYS: Overlays<OverlayProps> = [CompositionOverlayGuides]

/** Above everything else in the frame; gone while something plays. */
export const CROP_OVERLAYS: Overlays<OverlayProps> = [CropEditor]

/** Over the whole visible area, also beside the composition. */
export const VIEW_OVERLAYS: Overlays<ViewOverlayProps> = [RulersAndGuides, RenderingStripe, ProjectItemDrop]

/** Menus in the bar below the picture. */
export const FOOTER_MENUS: Overlays<object> = [CompositionOverlayMenu]
