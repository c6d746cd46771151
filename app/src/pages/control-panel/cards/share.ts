import { html, nothing, type TemplateResult } from 'lit-html'
import { i18n } from '../../../services/i18n.ts'
import type { CPTabBase } from '../tab-base.ts'
import { toolbarButton } from './buttons.ts'

/** What stands on the toolbar's buttons for files that others can use; nothing while the program has no such files. */
export function shareButtons(
  tab: CPTabBase,
  exportTitle: string,
  importTitle: string,
): TemplateResult | typeof nothing {
  if (!tab.exportTabShare || !tab.importTabShare) return nothing
  return html`
    ${toolbarButton({ action: 'export-share-select', label: i18n.t('cp.share.export'), title: exportTitle, icon: ['upload', ''] })}
    ${toolbarButton({ action: 'import-share', label: i18n.t('cp.share.import'), title: importTitle, icon: ['download', ''] })}
  `
}
