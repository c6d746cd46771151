/*
 * Divides the control panel into the parts that an export can contain and asks the user which of
 * them to take. A table derived from the card kinds supplies the dialog's rows and the tab ids
 * behind them. The question is built from the lists as they stand at that moment, because nothing
 * is reloaded here.
 */
import { i18n } from '../../../../services/i18n.ts'
import type { Panel } from '../../panel.ts'
import { cardKinds, type TabId, tabDefinitions } from '../../tab-definitions.ts'
import { modelFilesOf } from '../model-files.ts'
import { askWhatToShare, type IncludedFiles, type ShareRow } from '../selection-dialog.ts'
import { modelsOfWorkflows } from '../workflows/exportable-workflows.ts'

/** Parts of the control panel that the user can leave out of an export. */
export interface ShareDomain {
  readonly id: string
  readonly labelKey: string
  readonly icon: NonNullable<ShareRow['icon']>
  readonly tabs: readonly TabId[]
}

/**
 * These two share one row, so they are taken out of the rest. Any other card kind gets a row of
 * its own.
 */
const { expressions, models, ...others } = cardKinds

export const shareDomains: readonly ShareDomain[] = [
  {
    id: 'expressionsModels',
    labelKey: 'cp.controlShare.expressionsModels',
    icon: expressions.icon,
    tabs: [expressions.tabId, models.tabId],
  },
  ...Object.values(others).map(({ tabId, labelKey, icon }) => ({ id: tabId, labelKey, icon, tabs: [tabId] })),
  { id: 'workflow', ...tabDefinitions.workflow, tabs: ['workflow'] },
]

export interface ChosenDomains extends IncludedFiles {
  readonly domains: readonly ShareDomain[]
}

/** Lets the user choose the parts to export. Null if they cancel. */
export async function askForDomains(panel: Panel): Promise<ChosenDomains | null> {
  const rows = shareDomains.map(domain => {
    const resources = domain.tabs.flatMap(tabId => panel.getTab(tabId)?.listWorkflowResources() ?? [])
    const workflowTab = domain.id === 'workflow' && panel.getTab('workflow')
    // The workflow row also names the models that its scripts use, not only those of its cards.
    const ofWorkflows = workflowTab ? modelsOfWorkflows(panel)(workflowTab.store.listScripts()) : []
    const models = [...modelFilesOf(panel, resources), ...ofWorkflows]
    return { name: i18n.t(domain.labelKey), icon: domain.icon, models, domain }
  })
  const choice = await askWhatToShare({
    title: i18n.t('cp.controlShare.exportTitle'),
    assetsLabel: i18n.t('cp.share.includeAssets'),
    rows,
    emptyText: '',
  })
  if (!choice) return null
  // The dialog gets these same row objects, so each chosen row leads straight back to its domain.
  return { ...choice, domains: rows.filter(choice.isChosen).map(({ domain }) => domain) }
}
