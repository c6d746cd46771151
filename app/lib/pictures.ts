import { fileURLToPath } from 'node:url'
import { isRecord } from '../../shared/records.ts'
import { state } from './shared.ts'

const pictureMembers = new Set(['thumbnailFileUrl', 'iconBase64', 'frames'])

/**
 * Pictures come from the backend as addresses of files, which the page cannot open: gives it ones that it can. Changes the
 * answer itself, since a copy of a long one would take longer than all the rest.
 */
export function withPictureAddresses<Answer>(answer: Answer): Answer {
  return converted(answer, false) as Answer
}

function converted(value: unknown, isPicture: boolean): unknown {
  if (typeof value === 'string') return isPicture && value.startsWith('file:') ? addressFor(value) : value
  if (Array.isArray(value)) {
    for (const [index, item] of value.entries()) value[index] = converted(item, isPicture)
  } else if (isRecord(value)) {
    for (const name of Object.keys(value)) value[name] = converted(value[name], pictureMembers.has(name))
  }
  return value
}

/** What stands behind a question mark tells one state of the file from the next. */
function addressFor(fileAddress: string): string {
  try {
    const url = new URL(fileAddress)
    const address = state.mainWindow?.pictureAddress(fileURLToPath(url))
    return address ? address + url.search : fileAddress
  } catch {
    // one damaged address costs its picture, not the whole list
    return fileAddress
  }
}
