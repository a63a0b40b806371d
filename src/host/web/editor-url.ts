/** Whether an address belongs to the editor's own pages: its origin exactly, without user name and password. */
export function isEditorUrl(address: string, editorOrigin: string): boolean {
  if (!URL.canParse(address)) return false
  const { protocol, host, username, password } = new URL(address)
  return `${protocol}//${host}` === editorOrigin && !username && !password
}
