import type { UnknownRecord } from '../../../shared/records.ts'

/** Returns when the backed-up model settings were saved, such as a time or a range. Empty when the time is unknown. */
export function formatRuntimeFallbackSaveTime(
  { oldestSavedAt, newestSavedAt }: UnknownRecord,
  language: string,
): string {
  const times = [oldestSavedAt, newestSavedAt]
    .map(value => (value ? new Date(String(value)).getTime() : Number.NaN))
    .filter(Number.isFinite)
  if (times.length === 0) return ''
  const format = new Intl.DateTimeFormat(language, { dateStyle: 'medium', timeStyle: 'short' })
  const [oldest, newest] = [Math.min(...times), Math.max(...times)]
  if (newest - oldest < 60_000) return format.format(newest)
  return `${format.format(oldest)} – ${format.format(newest)}`
}
