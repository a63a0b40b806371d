import { createStore, type ReadableStore } from '../../../base/observable-store.ts'
import { countPathVertices } from '../../../document/paths/path-model.ts'
import { type ResolvedPenTarget, resolvePenTarget } from '../drawing/pen-target.ts'
import { pathKey } from './path-writing.ts'

interface SelectedVertices {
  /** The path that they belong to. */
  key: string
  /** Counted through all contours. */
  indexes: readonly number[]
}

const NOTHING: SelectedVertices = { key: '', indexes: [] }

/** What is selected of this path: nothing while the selection belongs to another one. */
export function selectedOf({ key, indexes }: SelectedVertices, target: ResolvedPenTarget | null): readonly number[] {
  if (!target || key !== pathKey(target)) return NOTHING.indexes
  const count = countPathVertices(target.value)
  return indexes.filter((index) => index < count)
}

/** The vertices that the pen has selected. */
export class VertexSelection {
  readonly #store = createStore(NOTHING)
  readonly store: ReadableStore<SelectedVertices> = this.#store

  of(target: ResolvedPenTarget | null): readonly number[] {
    return selectedOf(this.#store.get(), target)
  }

  select(target: ResolvedPenTarget, indexes: readonly number[]): void {
    this.#store.set({ key: pathKey(target), indexes })
  }

  readonly clear = () => this.#store.set(NOTHING)

  readonly hasAny = () => this.of(resolvePenTarget()).length > 0
}
