const urls = import.meta.glob<string>('./footage/*', { query: '?url', import: 'default' })

/** One of the small files that other programs wrote; make-footage.sh tells what each holds. */
export async function footageFile(name: string): Promise<File> {
  const response = await fetch(await urls[`./footage/${name}`]!())
  return new File([await response.blob()], name)
}
