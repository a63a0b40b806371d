/** The tips that the first splash picks from. They also begin the editor's own, longer list. */
export const FIRST_SPLASH_TIPS: readonly string[] = [
  'Wiggle modifiers keep a property in gentle motion without a single keyframe, ideal for camera shake and handheld looks.',
  'The graph editor draws a value as a curve over time, so that you can shape an ease by eye and not by trial and error.',
  'Puppet pins bend a still drawing at its joints, so that one flat picture can wave, walk and nod like a character.',
  'Pre-composing packs several layers into one, which lets you move, blur or loop a whole group as if it were a single clip.',
  'Text transitions move each letter or word in turn, so that a title can build itself up from just two keyframes.',
  'Stencils cut one layer out with the shape or brightness of another, which is ideal for footage that plays inside text.',
  'The point tracker follows a detail through your footage, so that labels and effects stay in place on moving things.',
  'Adjustment layers apply their effects to everything below them, so that one color grade can cover a whole sequence.',
  'Formulas link properties with a line of code, so that a hundred layers can follow one slider without being keyframed.',
  'The rigid-body window lets layers fall, bounce and collide, and then turns the result into keyframes you can edit.',
  'The loop modifier repeats your keyframes for as long as the layer lasts, which makes endless spins and pulses easy.',
  'Effect presets keep a stack of effects with all its settings, so that a look you like is one click away in every project.',
  'Motion blur takes its strength from the speed of each layer, which gives fast moves the softness of a real camera.',
  'Projects link to footage where it lies on your disk, so that even films of many gigabytes open and save at once.',
]
