import { useEffect, useState } from 'react'
import { listBuiltinOcioConfigs } from '../../../render/compositor/color/color-configs.ts'
import type { BuiltinConfigs } from './color-choices.ts'

export function useBuiltinConfigs(): BuiltinConfigs | undefined {
  const [configs, setConfigs] = useState<BuiltinConfigs>()
  // When the library can't start, loading the configuration fails too, and says why.
  useEffect(() => void listBuiltinOcioConfigs().then(setConfigs, () => setConfigs([])), [])
  return configs
}
