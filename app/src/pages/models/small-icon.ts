/** A picture drawn small, as a data address of about so many characters. Null when the browser cannot read it. */
export async function drawSmall(address: string, characters: number): Promise<string | null> {
  try {
    const picture = new Image()
    picture.src = address
    await picture.decode()
    const scale = Math.min(1, sideFor(characters) / Math.max(picture.naturalWidth, picture.naturalHeight))
    const canvas = new OffscreenCanvas(
      Math.ceil(picture.naturalWidth * scale),
      Math.ceil(picture.naturalHeight * scale),
    )
    // Drawn with `drawImage`, each picture would stay in memory in its full size
    const { width: resizeWidth, height: resizeHeight } = canvas
    const small = await createImageBitmap(picture, { resizeWidth, resizeHeight, resizeQuality: 'medium' })
    canvas.getContext('bitmaprenderer')?.transferFromImageBitmap(small)
    return await dataAddress(await canvas.convertToBlob({ type: 'image/webp', quality: 0.7 }))
  } catch {
    return null
  }
}

/** Portraits take about a third of a byte for each pixel, and four characters for three bytes. */
function sideFor(characters: number): number {
  return Math.max(32, Math.floor(Math.sqrt(characters * 0.75 * 3)))
}

function dataAddress(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(blob)
  })
}
