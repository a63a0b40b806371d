/** Events of the window, for notices to the user. */
export const GPU_OOM_EVENT = 'quorvel:gpu-oom'
export const GPU_RESTORED_EVENT = 'quorvel:gpu-restored'
