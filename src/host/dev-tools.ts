/** Whether the browser's tools for developers may be opened. */
export const allowsDevTools = (): boolean => process.env['QUORVEL_DEVTOOLS'] === '1'
