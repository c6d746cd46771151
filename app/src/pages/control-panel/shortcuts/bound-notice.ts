import { i18n } from '../../../services/i18n.ts'

/** Says which card has the combination now, and which ones have lost it. */
export function boundNotice(name: string, shortcut: string, losers: readonly string[]): string {
  const loser = losers.join(', ')
  return loser
    ? i18n.t('workflow.shortcutMovedNotice', { name, shortcut, loser })
    : i18n.t('workflow.shortcutBoundNotice', { name, shortcut })
}
