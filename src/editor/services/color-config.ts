import { useEffect, useState } from 'react'
import type { ColorConfigRef } from '../../document/records/document-types.ts'
import { loadColorConfig, ocioConfigKey, type LoadedColorConfig } from '../../render/compositor/color/color-configs.ts'
import type { SelectOption } from '../kit/select-menu/select-options.ts'
import { errorMessageOf } from './feedback/error-dialog-store.ts'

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

/** The configuration's colour spaces in its own order, with a line between families. */
export function colorSpaceOptions(
  { info }: LoadedColorConfig,
  isTaken: (encoding: string, family: string) => boolean,
): SelectOption[] {
  const spaces = info.colorSpaces.filter(({ encoding, family }) => isTaken(encoding, family))
  return spaces.map(({ name, family }, index) => ({
    value: name,
    label: name,
    separatorBefore: index > 0 && family !== spaces[index - 1]!.family,
  }))
}
