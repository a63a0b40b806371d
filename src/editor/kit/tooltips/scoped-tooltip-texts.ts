/**
 * Texts for labels that mean something else within a group of controls or a dialog, by the name of that group. Most
 * are the choices of one menu.
 */
export const SCOPED_TOOLTIP_ROWS: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  'Save Effects Preset': {
    Save: 'Store the selected effects and included animation as a reusable preset.',
  },
  'Formula presets': {
    Save: 'Store the current formula under the entered name.',
  },
  Window: {
    Save: 'Store the present arrangement of panels as a workspace.',
    Default: 'Restore the built-in panel layout without changing project content.',
  },
  'Paragraph alignment': {
    'Align left': 'Start every line at the left edge.',
    'Align center': 'Center every line.',
    'Align right': 'End every line at the right edge.',
    'Justify last left': 'Stretch all lines to the full width and start the last one at the left.',
    'Justify last center': 'Stretch all lines to the full width and center the last one.',
    'Justify last right': 'Stretch all lines to the full width and end the last one at the right.',
    'Justify all': 'Stretch every line to the full width, the last one as well.',
  },
  'Vertical alignment': {
    'Align top': 'Start the text at the top of its box.',
    'Align middle': 'Center the text between the top and bottom of its box.',
    'Align bottom': 'End the text at the bottom of its box.',
  },
  'Collide with composition edges': {
    Left: 'Let bodies bounce off the left edge.',
    Top: 'Let bodies bounce off the top edge.',
    Right: 'Let bodies bounce off the right edge.',
    Bottom: 'Let bodies land on the bottom edge.',
  },
  'Variable mode': {
    'Time Display': 'Write the time as a running clock.',
    Counter: 'Write a number that counts between two values.',
    'Frame Counter': 'Write the number of the frame.',
  },
  'Time format': {
    'MM:SS': 'Write minutes and seconds.',
    'HH:MM:SS': 'Write hours, minutes, and seconds.',
    Seconds: 'Write whole seconds.',
    'Seconds.d': 'Write seconds and hundredths.',
  },
  'Corner Pin mode': {
    Pins: 'Place each corner by hand.',
    Trackers: 'Attach each corner to a tracker of a video layer.',
  },
  'Tracking quality': {
    'Low (fast)': 'Track quickly, for clear and slowly moving details.',
    Medium: 'Balance speed and precision.',
    'High (adaptive)': 'Track more exactly and adapt to details that change their look.',
    'Source frame rate': 'Track every frame of the footage, whatever the rate of the composition.',
  },
  'Preview resolution': {
    Full: 'Render the preview with every pixel of the composition.',
    Half: 'Render the preview at half the width and height to reduce processing and memory use.',
    Third: 'Render the preview at a third of the width and height.',
    Quarter: 'Render the preview at a quarter of the width and height, for the fastest playback.',
  },
  'Output resolution': {
    Full: 'Write the picture at the size of the composition.',
    Half: 'Write the picture at half the width and height.',
    Quarter: 'Write the picture at a quarter of the width and height.',
    'Custom dimensions': 'Write the picture at a width and height that you enter.',
  },
  'Export mode': {
    'Video only': 'Write the pictures without sound.',
    'Audio only': 'Write the sound without pictures.',
    'Video + audio': 'Write pictures and sound into one file.',
  },
  'Output format': {
    MP4: 'Write a video that plays almost everywhere.',
    MOV: 'Write a video for editing programs.',
    WebM: 'Write a compact video for web pages.',
    MKV: 'Write a video in an open format for media players.',
    'PNG sequence (folder)': 'Write every frame as a lossless image with transparency.',
    'JPG sequence (folder)': 'Write every frame as a small image without transparency.',
    WAV: 'Write uncompressed sound.',
  },
  'Quality preset': {
    'Draft · smaller files': 'Use lower compression bitrates for smaller files and faster sharing.',
    'Standard · balanced': 'Use bitrates that suit most videos.',
    'High · best quality': 'Use high bitrates to keep fine detail and smooth gradients.',
  },
  'Render range': {
    'Full composition': 'Render from the first to the last frame.',
    'Work area': 'Render only the time marked in the timeline.',
    'Custom range': 'Render between two times that you enter.',
  },
  'Layers that get guides': {
    'All visible layers': 'Draw guides for every layer that can be seen.',
    'Selected layers': 'Draw guides only for the layers selected in the timeline.',
  },
  'Guide color source': {
    'Layer tag colors': 'Draw the guides of each layer in its label color.',
    'Custom color': 'Draw all guides in one color.',
  },
  'Paint type': {
    None: 'Leave this part unpainted.',
    Solid: 'Paint with a single color.',
    Linear: 'Paint with a gradient along a straight line.',
    Radial: 'Paint with a gradient from a center outward.',
    Path: 'Paint with a gradient that follows the outline.',
  },
  'Gradient color space': {
    RGB: 'Mix colors directly, which can pass through gray.',
    HSV: 'Mix colors along the color circle, which keeps them vivid.',
  },
  'Gradient interpolation': {
    Linear: 'Change evenly from one color to the next.',
    Ease: 'Change slowly near each color and faster in between.',
    Constant: 'Keep each color until the next one begins.',
  },
  'Stroke position': {
    Inside: 'Draw the stroke within the shape.',
    Center: 'Draw the stroke on both sides of the outline.',
    Outside: 'Draw the stroke around the shape.',
  },
  'Camera type': {
    Perspective: 'Show distant layers smaller, as a real lens does.',
    Orthographic: 'Show all layers at their own size, whatever their distance.',
  },
  'Loop type': {
    Cycle: 'Repeat the keyframes from the start each time.',
    'Ping Pong': 'Alternate between playing the keyframe sequence forward and backward.',
    Offset: 'Repeat the keyframes, each time starting from the value reached.',
    Continue: 'Carry on at the speed of the last keyframe.',
  },
  'Loop direction': {
    In: 'Repeat before the first keyframe.',
    Out: 'Repeat after the last keyframe.',
    Both: 'Repeat before and after the keyframes.',
  },
  'Staggering mode': {
    Stagger: 'Start each layer a fixed time after the one before it.',
    Sequence: 'Start each layer when the one before it ends.',
  },
  'Stagger target': {
    'Whole layers': 'Move the layers with all their keyframes.',
    'In transitions': 'Move only where the layers begin; their keyframes stay.',
    'Out transitions': 'Move only where the layers end; their keyframes stay.',
  },
  'Layer order': {
    Asc: 'Follow the layer stack from top to bottom.',
    Desc: 'Follow the layer stack from bottom to top.',
    Random: 'Shuffle the layers.',
  },
  'Align to': {
    Selection: 'Align layers with the bounds of the whole selection.',
    Composition: 'Align layers with the edges of the composition.',
  },
  '3D Gizmo space': {
    Global: 'Keep the axes parallel to those of the scene.',
    Local: 'Turn the axes with the layer.',
    View: 'Keep the axes parallel to the screen.',
  },
  '3D Gizmo': {
    Location: 'Show arrows that move the layer along its axes.',
    Rotation: 'Show rings that turn the layer around its axes.',
    Scale: 'Show handles that scale the layer along its axes.',
  },
  'Body type': {
    Passive: 'Keep the layer where it is and let others collide with it.',
    Active: 'Let gravity, forces, and collisions move the layer.',
  },
  'Collision shape': {
    Precise: 'Collide along the true outline, with all its hollows.',
    'Convex Hull': 'Collide along a tight outline without hollows, which is faster.',
    Rectangle: "Collide along the layer's box, which is fastest.",
  },
  'Force field type': {
    None: 'Act on no other body.',
    Wind: 'Push bodies in one direction.',
    Vortex: 'Swirl bodies around the layer.',
    Turbulence: 'Push bodies about irregularly.',
    Magnet: 'Pull bodies toward the layer or push them away.',
  },
  'Magnet polarity': {
    Attract: 'Pull bodies toward the layer.',
    Repel: 'Push bodies away from the layer.',
  },
  'Magnet falloff': {
    Linear: 'Weaken the force evenly with distance.',
    Inverse: 'Weaken the force quickly at first and slowly farther away.',
    'Inverse Square': 'Weaken the force as gravity does, so that it acts mostly nearby.',
  },
  'Focal length mode': {
    Auto: 'Estimate the focal length from the footage.',
    Manual: 'Enter the focal length with which the footage was shot.',
  },
  'Analysis accuracy': {
    Standard: 'Find a good solution in a short time.',
    High: 'Use more points and passes for a steadier camera.',
    Maximum: 'Take as long as needed for the most exact camera.',
  },
  'Stabilization axes': {
    Both: 'Hold the footage still in every direction.',
    Horizontal: 'Hold the footage still from left to right only.',
    Vertical: 'Hold the footage still from top to bottom only.',
  },
  'Preview renderer': {
    Multithreaded: 'Render beside the interface, which stays responsive.',
    Legacy: 'Render together with the interface, for systems where the other way fails.',
  },
  'Frame pacing while editing': {
    'Drop frames': 'Skip steps of a change that the preview has no time for.',
    'Every frame': 'Show each step of a change, even if the preview falls behind.',
  },
  'PSD import mode': {
    'Recreate Styles & Adjustments': 'Import separate layers with their styles and adjustments as effects.',
    'Basic Layers Only': 'Import separate layers without styles and adjustments.',
    'Flattened Image': 'Import the whole document as one picture.',
  },
  'Composition overlays': {
    None: 'Draw nothing over the picture.',
    Grid: 'Draw evenly spaced lines.',
    'Action Safe': 'Mark the area that every screen shows.',
    'Title Safe': 'Mark the area in which text is readable on every screen.',
    'Rule of Thirds': 'Divide the picture into thirds.',
    'Golden Ratio': 'Divide the picture in the golden ratio.',
    'Golden Spiral': 'Draw the spiral of the golden ratio.',
    'Diagonal Method': 'Draw the lines that halve each corner.',
    Crosshair: 'Mark the center of the picture.',
  },
}
