/*
 * Gives tabs the same pair of share buttons, which differ only in the titles passed in.
 */
import { html, type TemplateResult } from 'lit-html'
import { i18n } from '../../../services/i18n.ts'
import { toolbarButton } from './buttons.ts'

/** Returns the toolbar's buttons for exporting and importing bundles. */
export function shareButtons(exportTitle: string, importTitle: string): TemplateResult {
  // The action names are fixed, so a tab that shows these buttons has to handle both of them.
  return html`
    ${toolbarButton({ action: 'export-share-select', label: i18n.t('cp.share.export'), title: exportTitle, icon: ['upload', ''] })}
    ${toolbarButton({ action: 'import-share', label: i18n.t('cp.share.import'), title: importTitle, icon: ['download', ''] })}
  `
}
