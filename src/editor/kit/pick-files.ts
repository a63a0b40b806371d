type TakeFiles = (files: [File, ...File[]]) => void

function pick(wanted: Partial<Pick<HTMLInputElement, 'accept' | 'multiple' | 'webkitdirectory'>>, take: TakeFiles) {
  const input = Object.assign(document.createElement('input'), { type: 'file' }, wanted)
  input.onchange = () => {
    const [first, ...others] = input.files ?? []
    if (first) take([first, ...others])
  }
  input.click()
}

/** Opens the system's file picker. `take` is only called when something was chosen. */
export const pickFiles = (accept: string, multiple: boolean, take: TakeFiles): void => pick({ accept, multiple }, take)

/** The same for all files in and below one folder. */
export const pickFilesOfFolder = (take: TakeFiles): void => pick({ webkitdirectory: true }, take)
