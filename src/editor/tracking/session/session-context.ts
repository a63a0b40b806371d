import { createContext, use } from 'react'
import { useStore } from '../../kit/use-store.ts'
import type { TrackingSession } from './tracking-session.ts'
import { selectedAmong, trackersOf, type TrackingState } from './tracking-state.ts'

export const SessionContext = createContext<TrackingSession | null>(null)

export const useSession = (): TrackingSession => use(SessionContext)!

export function useTracking<Selected>(select: (state: TrackingState) => Selected): Selected {
  return useStore(useSession().store, select)
}

export function useSelectedTrackers() {
  const selectedIds = useTracking((state) => state.selectedTrackerIds)
  return selectedAmong(useTracking(trackersOf), selectedIds)
}

/** For a `CollapsibleSection`, which stays as open as it was when its tab is shown again. */
export function useSectionToggle(key: string) {
  const { store } = useSession()
  const closed = useTracking((state) => state.closedSections)
  const open = !closed.includes(key)
  const onToggle = () => store.set({ closedSections: open ? [...closed, key] : closed.filter((one) => one !== key) })
  return { open, onToggle }
}
