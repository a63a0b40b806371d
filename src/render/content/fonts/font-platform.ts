interface FontFaceList {
  add: (face: FontFace) => unknown
  delete: (face: FontFace) => unknown
}

/** Chromium takes variation settings, although its types don't list them. */
type FaceDescriptors = FontFaceDescriptors & { variationSettings?: string }

/** The fonts that canvases of this thread draw with: the page has them in its document, a worker as a global. */
function fontSet(): FontFaceList | undefined {
  const scope = globalThis as { document?: { fonts?: FontFaceList }; fonts?: FontFaceList }
  return scope.document?.fonts ?? scope.fonts
}

export function hasFontFaces(): boolean {
  return typeof FontFace === 'function' && fontSet() !== undefined
}

/** Makes a face that canvases can use once the promise resolves. A face that can't be loaded isn't kept. */
export async function loadFontFace(
  family: string,
  source: string | ArrayBuffer,
  descriptors: FaceDescriptors,
): Promise<FontFace> {
  const face = new FontFace(family, source, descriptors)
  fontSet()?.add(face)
  try {
    await face.load()
    return face
  } catch (error) {
    removeFontFace(face)
    throw error
  }
}

export function removeFontFace(face: FontFace): void {
  fontSet()?.delete(face)
}
