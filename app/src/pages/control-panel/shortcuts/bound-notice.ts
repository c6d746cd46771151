import { i18n } from '../../../services/i18n.ts'

/** Says which card has the combination now, which ones have lost it, and what else still reacts to it. */
export function boundNotice(
  name: string,
  shortcut: string,
  losers: readonly string[],
  others: readonly string[] = [],
): string {
  const loser = losers.join(', ')
  const notice = loser
    ? i18n.t('workflow.shortcutMovedNotice', { name, shortcut, loser })
    : i18n.t('workflow.shortcutBoundNotice', { name, shortcut })
  return others.length > 0 ? i18n.t('workflow.shortcutSharedNotice', { notice, names: others.join(', ') }) : notice
}
