/**
 * Lists short formulas for the guide, each with a title and the kind of property whose value its
 * result fits. They are plain data in display order: the code is kept as text and isn't run here.
 */
interface SkillExample {
  /**
   * Shown text, not a key; nothing here requires it to be unique.
   */
  readonly name: string
  /** The kind of property that it is meant for. */
  readonly target: 'number' | 'vec2' | 'vec3' | 'color' | 'enum' | 'checkbox'
  /**
   * The last expression is the result, so statements such as seedRandom(index, true) come before
   * it. Math.floor(time) % 2 gives 0 at 2.5 seconds and 1 at 3.5.
   */
  readonly code: string
}

/** The worked examples of the guide. */
export const SKILL_EXAMPLES: readonly SkillExample[] = [
  { name: 'Number: time-driven rotation', target: 'number', code: 'value + time * 90' },
  { name: 'Point: Y-only wiggle', target: 'vec2', code: '[value[0], wiggle(2, 50)[1]]' },
  { name: '3D point: preserve depth', target: 'vec3', code: 'value + [0, Math.sin(time) * 20, 0]' },
  { name: 'Color: normalized RGBA', target: 'color', code: 'rgba(0.5 + Math.sin(time) * 0.5, 0.2, 0.8, 1)' },
  { name: 'Dropdown: alternate first and second options', target: 'enum', code: 'Math.floor(time) % 2' },
  { name: 'Checkbox: toggle every second', target: 'checkbox', code: 'Math.floor(time) % 2 === 0' },
  { name: 'Checkbox: invert animation', target: 'checkbox', code: '!value' },
  { name: 'Held animation', target: 'number', code: 'posterizeTime(12); value' },
  { name: 'Stable random', target: 'number', code: 'seedRandom(index, true); random(0, 100)' },
  { name: 'Safe key access', target: 'number', code: 'numKeys > 0 ? key(1).value : value' },
  {
    name: 'Sample another property',
    target: 'number',
    code: 'thisComp.layer(1).prop("transform.opacity").valueAtTime(time - 0.1)',
  },
]
