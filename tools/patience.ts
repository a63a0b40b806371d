/** How long tests wait for a state, in milliseconds. They go on as soon as it is there. */
export const PATIENCE_MS = 60_000
