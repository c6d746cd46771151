/**
 * Functions that wait for audio elements. They return false instead of throwing, because a workflow goes on without its
 * music.
 */

export const metadataTimeoutMs = 2500

const hasMetadata = 1
const canPlay = 3

type Element = HTMLAudioElement | null

/** Starts to load the file's length, unless it is known. Some elements can't be seeked before. */
export function ensureMetadataLoad(element: Element): void {
  if (!element) return
  if (element.preload !== 'auto') element.preload = 'metadata'
  if (element.readyState < hasMetadata && element.src) element.load()
}

export function waitForAudioEvent(element: Element, event: string, timeoutMs = metadataTimeoutMs): Promise<boolean> {
  if (!element) return Promise.resolve(false)
  return new Promise(resolve => {
    const end = new AbortController()
    const settle = (happened: boolean) => {
      end.abort()
      clearTimeout(timer)
      resolve(happened)
    }
    const timer = setTimeout(() => settle(false), timeoutMs)
    element.addEventListener(event, () => settle(true), { signal: end.signal })
    element.addEventListener('error', () => settle(false), { signal: end.signal })
  })
}

export async function waitForMetadata(element: Element, timeoutMs = metadataTimeoutMs): Promise<boolean> {
  if (!element) return false
  if (element.readyState < hasMetadata) ensureMetadataLoad(element)
  return element.readyState >= hasMetadata || waitForAudioEvent(element, 'loadedmetadata', timeoutMs)
}

export async function waitForCanPlay(element: Element, timeoutMs = 2500): Promise<boolean> {
  if (!element) return false
  return element.readyState >= canPlay || waitForAudioEvent(element, 'canplay', timeoutMs)
}

export async function seekAudio(element: Element, seconds: number): Promise<void> {
  await waitForMetadata(element)
  placeAt(element, seconds)
}

export function placeAt(element: Element, seconds: number): void {
  const position = Math.max(0, seconds || 0)
  if (!element || !Number.isFinite(position)) return
  try {
    element.currentTime = position
  } catch {
    // Some files can't be seeked before more of them is loaded
  }
}
