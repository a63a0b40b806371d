/** Whether Windows takes the name of a file for a device, as it does whatever follows the first dot. */
export function isDeviceName(name: string): boolean {
  return /^(con|prn|aux|nul|(com|lpt)[1-9])(\.|$)/i.test(name)
}

/** "con.a" becomes "con_.a". */
export function avoidDeviceName(name: string): string {
  return isDeviceName(name) ? name.replace(/^[^.]+/, '$&_') : name
}
