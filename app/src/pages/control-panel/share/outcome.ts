import type { ExportedShare } from '../../../../bridge/control-panel.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showSuccess, showWarning } from '../../../utils/toast.ts'

/** Shows that an export or import is done, and what is missing. Empty texts are ignored. */
export function showOutcome(done: string, ...problems: readonly string[]): void {
  const lines = problems.filter(Boolean)
  if (lines.length === 0) showSuccess(done)
  else showWarning([done, ...lines].join('\n'))
}

const maxNames = 8

/** Returns an empty text if nothing is missing. */
export function missingText(
  key: `cp.share.${'leftOut' | 'unreadable' | 'harmful' | 'notHere' | 'unread' | 'unknownFiles'}`,
  missing: readonly string[] = [],
): string {
  const all = [...new Set(missing.filter(Boolean))]
  return all.length === 0 ? '' : i18n.t(key, { names: shortNameList(all) })
}

type LeftOut = Pick<ExportedShare, 'missing' | 'unreadable' | 'harmful'>

/**
 * Returns the messages about files that an export has left out. `missingTargets` are names that were already missing in
 * the workflows.
 */
export function leftOutTexts(
  { missing = [], unreadable = [], harmful }: LeftOut,
  missingTargets: readonly string[] = [],
): readonly string[] {
  const refused = unreadable.map(asset => `${asset.name} (${reasonOf(asset)})`)
  return [
    missingText('cp.share.leftOut', [...missingTargets, ...missing]),
    missingText('cp.share.unreadable', refused),
    missingText('cp.share.harmful', harmful),
  ]
}

/** Returns as many names as fit into a message. */
export function shortNameList(names: readonly string[]): string {
  const more = names.length > maxNames ? ` … (+${names.length - maxNames})` : ''
  return names.slice(0, maxNames).join(', ') + more
}
