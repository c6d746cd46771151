import { i18n } from '../../../services/i18n.ts'
import { showSuccess, showWarning } from '../../../utils/toast.ts'

/** Says that it is done, and what will not work over there. Empty lines count for nothing. */
export function tellOutcome(done: string, ...faults: readonly string[]): void {
  const lines = faults.filter(Boolean)
  if (lines.length === 0) showSuccess(done)
  else showWarning([done, ...lines].join('\n'))
}

const mostNames = 8

/** Empty where nothing is missing. */
export function lackText(
  key: 'cp.share.leftOut' | 'cp.share.notHere' | 'cp.share.unread',
  missing: readonly string[] = [],
): string {
  const all = [...new Set(missing.filter(Boolean))]
  const more = all.length > mostNames ? ` … (+${all.length - mostNames})` : ''
  return all.length === 0 ? '' : i18n.t(key, { names: all.slice(0, mostNames).join(', ') + more })
}
