/**
 * Returns a smaller version of an image as a data URL of roughly `maxLength` characters. Null when the browser can't
 * read the image.
 */
export async function shrinkImage(address: string, maxLength: number): Promise<string | null> {
  try {
    const image = new Image()
    image.src = address
    await image.decode()
    const scale = Math.min(1, sideForLength(maxLength) / Math.max(image.naturalWidth, image.naturalHeight))
    const canvas = new OffscreenCanvas(Math.ceil(image.naturalWidth * scale), Math.ceil(image.naturalHeight * scale))
    // With `drawImage`, the browser would keep each image in memory in its full size
    const { width: resizeWidth, height: resizeHeight } = canvas
    const bitmap = await createImageBitmap(image, { resizeWidth, resizeHeight, resizeQuality: 'medium' })
    canvas.getContext('bitmaprenderer')?.transferFromImageBitmap(bitmap)
    return await dataUrlOf(await canvas.convertToBlob({ type: 'image/webp', quality: 0.7 }))
  } catch {
    return null
  }
}

/**
 * Returns the side in pixels of an image whose data URL has this length. WebP portraits take about a third of a byte
 * per pixel, and a data URL needs four characters for three bytes.
 */
function sideForLength(maxLength: number): number {
  return Math.max(32, Math.floor(Math.sqrt(maxLength * 0.75 * 3)))
}

function dataUrlOf(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(blob)
  })
}
