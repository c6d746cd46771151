import { isRecord, textOf, type UnknownRecord } from '../../../../../shared/records.ts'
import { letterForm } from '../letter-form.ts'
import type { LetterPreset } from '../letter-records.ts'
import { normalizePlatformOptionValue } from '../platforms.ts'

const { APPLY_DIALOG_INTENT } = letterForm
export type ApplyIntent = (typeof APPLY_DIALOG_INTENT)[keyof typeof APPLY_DIALOG_INTENT]

const members = [
  'character_name',
  'order_id',
  'platform',
  'wherebuy',
  'streamer_name',
  'streamer_id',
  'party_name',
  'mail',
] as const

/** Returns the details to fill the form with. An empty record means a new letter. */
export function normalizeEditPreset(letter: unknown): LetterPreset {
  const given: UnknownRecord = isRecord(letter) ? letter : {}
  const texts = members.map(name => [name, textOf(given[name]).trim()] as const)
  return Object.fromEntries(texts.filter(([, text]) => text !== ''))
}

/** True when the letter already has this streamer ID on the same platform. The ID needs no check then. */
export function isSameStreamer(letter: LetterPreset, platform: string, streamerId: string): boolean {
  const { platform: before = letterForm.DEFAULT_APPLY_PLATFORM, streamer_id } = letter
  const isSamePlatform = normalizePlatformOptionValue(before) === normalizePlatformOptionValue(platform)
  return Boolean(streamer_id) && streamer_id === streamerId.trim() && isSamePlatform
}
