import { wfNow } from '../../workflow/ids.ts'

/** Makes ids from texts. Published packages depend on them, so a text must always give the same id. */

export const maxIdLength = 80

/**
 * Turns a text into an id. Without any Latin letter, digit or Chinese character the id contains the time, and differs
 * with each call.
 */
export function slug(value: unknown): string {
  return slugOrNothing(value || 'live_preset') || `live_preset_${wfNow()}`
}

/** Like `slug`, but returns an empty text if no character can be used. */
export function slugOrNothing(value: unknown): string {
  const words = String(value ?? '')
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9_\-\u4e00-\u9fa5]+/g, '_')
  return words.replace(/^_+|_+$/g, '').slice(0, maxIdLength)
}

/** Adds a suffix that makes an id unique. A long id is shortened first. */
export function withSuffix(id: string, suffix: string): string {
  return id.slice(0, maxIdLength - suffix.length) + suffix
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

/** Returns a token that tells two texts apart. Not a cryptographic digest. */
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
