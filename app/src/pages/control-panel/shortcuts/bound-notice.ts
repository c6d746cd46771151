import { i18n } from '../../../services/i18n.ts'

/** Says what has the keys now, and what had them before: it does not answer to them any more. */
export function boundNotice(name: string, shortcut: string, losers: readonly string[]): string {
  const loser = losers.join(', ')
  return loser
    ? i18n.t('workflow.shortcutMovedNotice', { name, shortcut, loser })
    : i18n.t('workflow.shortcutBoundNotice', { name, shortcut })
}
