/*
 * Builds the buttons above the model cards: new folder, sharing, refresh and, if needed, showing
 * hidden models. The action names given here must match keys in the tab's `actions.tab`, which
 * holds their handlers.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { createFolderButton, toolbarButton } from '../cards/buttons.ts'
import { shareButtons } from '../cards/share.ts'
import type { CPTabBase } from '../tab-base.ts'

/**
 * With `hiddenCount` at 0 the last button is left out.
 */
export function modelsToolbar(tab: CPTabBase, hiddenCount: number): TemplateResult {
  return html`
    ${createFolderButton()}
    ${shareButtons(tab.t('cp.models.selectExportTitle'), tab.t('cp.models.importTitle'))}
    ${toolbarButton({
      action: 'refresh-models',
      label: tab.t('cp.refreshModels'),
      title: tab.t('cp.refresh'),
      icon: ['refresh-cw', '🔄'],
    })}
    ${
      hiddenCount > 0
        ? toolbarButton({
            action: 'unhide-models',
            label: tab.t('cp.models.showHidden', '', { count: hiddenCount }),
            title: tab.t('cp.models.showHiddenTitle'),
            icon: ['eye', '👁'],
          })
        : nothing
    }
  `
}
