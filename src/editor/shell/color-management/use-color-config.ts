import { useEffect, useState } from 'react'
import type { ColorConfigRef } from '../../../document/records/document-types.ts'
import {
  listBuiltinOcioConfigs,
  loadColorConfig,
  ocioConfigKey,
  type LoadedColorConfig,
} from '../../../render/compositor/color/color-configs.ts'
import { errorMessageOf } from '../../services/feedback/error-dialog-store.ts'
import type { BuiltinConfigs } from './color-choices.ts'

export const failureText = (error: unknown): string => errorMessageOf(error, String(error))

interface ConfigLoad {
  loaded?: LoadedColorConfig
  failure?: string
}

/** Has neither field while the configuration loads. */
export function useColorConfig(config: ColorConfigRef): ConfigLoad {
  const key = ocioConfigKey(config)
  const [load, setLoad] = useState<ConfigLoad & { key?: string }>({})
  const isSettled = load.key === key
  useEffect(() => {
    if (isSettled) return
    let isWanted = true
    loadColorConfig(config).then(
      (loaded) => isWanted && setLoad({ key, loaded }),
      (error: unknown) => isWanted && setLoad({ key, failure: failureText(error) }),
    )
    return () => void (isWanted = false)
  }, [config, key, isSettled])
  return isSettled ? load : {}
}

export function useBuiltinConfigs(): BuiltinConfigs | undefined {
  const [configs, setConfigs] = useState<BuiltinConfigs>()
  // When the library can't start, loading the configuration fails too, and says why.
  useEffect(() => void listBuiltinOcioConfigs().then(setConfigs, () => setConfigs([])), [])
  return configs
}
