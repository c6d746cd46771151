import { wfNow } from '../../workflow/ids.ts'

/** Published packages are found again by what is made here, so the same text must give the same id for ever. */

export const longestId = 80

/** A text without letters of the Latin alphabet, digits or Chinese characters gives an id that is never the same again. */
export function slug(value: unknown): string {
  return slugOrNothing(value || 'live_preset') || `live_preset_${wfNow()}`
}

/** As `slug`, but empty where nothing of the text is left. */
export function slugOrNothing(value: unknown): string {
  const words = String(value ?? '')
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9_\-\u4e00-\u9fa5]+/g, '_')
  return words.replace(/^_+|_+$/g, '').slice(0, longestId)
}

/** The ending tells ids apart, so a long id gives way to it. */
export function withEnding(id: string, ending: string): string {
  return id.slice(0, longestId - ending.length) + ending
}

export function safeFileName(value: unknown): string {
  const name = String(value || 'asset')
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what Windows forbids
    .replace(/[<>:"/\\|?*\u0000-\u001f]+/g, '_')
    .replace(/^\.+|\.+$/g, '')
  return name.slice(0, 120) || 'asset'
}

export function shortHash(value: unknown): string {
  return codeUnitsOf(value)
    .reduce((hash, unit) => (Math.imul(hash, 33) ^ unit) >>> 0, 5381)
    .toString(36)
}

/** Keeps things apart that must not share an id. It proves nothing about their content. */
export function stableIdentityToken(value: unknown): string {
  const units = codeUnitsOf(value)
  const first = units.reduce((hash, unit) => Math.imul(hash ^ unit, 16_777_619), 2_166_136_261)
  const second = units.reduce((hash, unit, index) => Math.imul(hash ^ (unit + index), 3_266_489_917), 2_246_822_519)
  return [first, second].map(hash => (hash >>> 0).toString(16).padStart(8, '0')).join('')
}

function codeUnitsOf(value: unknown): readonly number[] {
  const text = String(value ?? '')
  return Array.from({ length: text.length }, (_, index) => text.charCodeAt(index))
}
