export interface ModifierPath {
  /** The path of the property that the modifier changes. */
  basePath: string
  modifierId: string
  param: string
}

/** Reads "<property path>.mod.<modifier id>.<setting>". */
export function parseModifierPath(path: string): ModifierPath | null {
  const start = path.indexOf('.mod.')
  if (start < 0) return null
  const setting = path.slice(start + '.mod.'.length)
  const dot = setting.indexOf('.')
  if (dot < 0) return null
  return { basePath: path.slice(0, start), modifierId: setting.slice(0, dot), param: setting.slice(dot + 1) }
}

export function modifierParamPath(basePath: string, modifierId: string, param: string): string {
  return `${basePath}.mod.${modifierId}.${param}`
}

interface EffectPath {
  fxId: string
  paramId: string
  /** Everything after the instance's id. */
  tail: string
  modifier: ModifierPath | null
}

/** Reads "effects.<instance id>.<parameter id>", also where a setting of a modifier follows. */
export function parseEffectPath(path: string): EffectPath | null {
  const [, fxId, tail] = /^effects\.([^.]*)\.(.*)$/s.exec(path) ?? []
  if (fxId === undefined || tail === undefined) return null
  const modifier = parseModifierPath(path)
  return { fxId, paramId: modifier ? modifier.basePath.slice(`effects.${fxId}.`.length) : tail, tail, modifier }
}

/** The same parameter of another effect instance. Other paths stay. */
export function retargetEffectPath(path: string, fxId: string): string {
  const parsed = parseEffectPath(path)
  return parsed ? `effects.${fxId}.${parsed.tail}` : path
}
