/** Opens the system's file picker. `take` is only called when something was chosen. */
export function pickFiles(accept: string, multiple: boolean, take: (files: [File, ...File[]]) => void): void {
  const input = document.createElement('input')
  input.type = 'file'
  input.accept = accept
  input.multiple = multiple
  input.onchange = () => {
    const [first, ...others] = input.files ?? []
    if (first) take([first, ...others])
  }
  input.click()
}
