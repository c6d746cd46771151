import { fileURLToPath } from 'node:url'
import { isRecord } from '../../shared/records.ts'
import { state } from './shared.ts'

const imageMembers = new Set(['thumbnailFileUrl', 'iconBase64', 'frames'])

/**
 * Replaces the file addresses of images with addresses that the page can open. Changes the answer in place, since
 * copying a long one would take longer than everything else.
 */
export function withImageAddresses<Answer>(answer: Answer): Answer {
  return converted(answer, false) as Answer
}

function converted(value: unknown, isImage: boolean): unknown {
  if (typeof value === 'string') return isImage && value.startsWith('file:') ? addressFor(value) : value
  if (Array.isArray(value)) {
    for (const [index, item] of value.entries()) value[index] = converted(item, isImage)
  } else if (isRecord(value)) {
    for (const name of Object.keys(value)) value[name] = converted(value[name], imageMembers.has(name))
  }
  return value
}

/** Keeps the query of the address, which changes with the file, so that the browser doesn't show an old image. */
function addressFor(fileAddress: string): string {
  try {
    const url = new URL(fileAddress)
    const address = state.mainWindow?.imageAddress(fileURLToPath(url))
    return address ? address + url.search : fileAddress
  } catch {
    // a damaged address costs only its own image, not the whole list
    return fileAddress
  }
}
