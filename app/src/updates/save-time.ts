import type { UnknownRecord } from '../../../shared/records.ts'

/** When the model settings that remain were saved; empty when nobody knows. */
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
