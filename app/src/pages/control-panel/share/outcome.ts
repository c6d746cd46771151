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
  key: `cp.share.${'leftOut' | 'harmful' | 'notHere' | 'unread' | 'unknownFiles'}`,
  missing: readonly string[] = [],
): string {
  const all = [...new Set(missing.filter(Boolean))]
  return all.length === 0 ? '' : i18n.t(key, { names: firstOf(all) })
}

export interface LeftOut {
  readonly missing?: readonly string[]
  readonly harmful?: readonly string[]
}

/** What an export says of files that it does without. `lost` are those that their workflows miss already. */
export function leftOutTexts({ missing = [], harmful }: LeftOut, lost: readonly string[] = []): readonly string[] {
  return [lackText('cp.share.leftOut', [...lost, ...missing]), lackText('cp.share.harmful', harmful)]
}

/** As many names as a message can hold. */
export function firstOf(names: readonly string[]): string {
  const more = names.length > mostNames ? ` … (+${names.length - mostNames})` : ''
  return names.slice(0, mostNames).join(', ') + more
}
