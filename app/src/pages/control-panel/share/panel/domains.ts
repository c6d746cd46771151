import { i18n } from '../../../../services/i18n.ts'
import type { Panel } from '../../panel.ts'
import { cardKinds, type TabId, tabDefinitions } from '../../tab-definitions.ts'
import { modelFilesOf } from '../model-files.ts'
import { askWhatToShare, type IncludedFiles, type ShareRow } from '../selection-dialog.ts'
import { modelsOfWorkflows } from '../workflows/outgoing.ts'

/** The parts of the panel that can be left at home. */
export interface ShareDomain {
  readonly id: string
  readonly labelKey: string
  readonly icon: NonNullable<ShareRow['icon']>
  readonly tabs: readonly TabId[]
}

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

/** Null when the user backs out. */
export async function askForDomains(panel: Panel): Promise<ChosenDomains | null> {
  const rows = shareDomains.map(domain => {
    const resources = domain.tabs.flatMap(tabId => panel.getTab(tabId)?.listWorkflowResources() ?? [])
    const workflowTab = domain.id === 'workflow' && panel.getTab('workflow')
    const ofWorkflows = workflowTab ? modelsOfWorkflows(panel)(workflowTab.store.listScripts()) : []
    // That his own models go along is what the user asks for
    const models = [...modelFilesOf(panel, resources), ...ofWorkflows].filter(({ kind }) => kind === 'encrypted')
    return { name: i18n.t(domain.labelKey), icon: domain.icon, models, domain }
  })
  const choice = await askWhatToShare({
    title: i18n.t('cp.controlShare.exportTitle'),
    assetsLabel: i18n.t('cp.share.includeAssets'),
    rows,
    emptyText: '',
  })
  if (!choice) return null
  return { ...choice, domains: rows.filter(choice.isChosen).map(({ domain }) => domain) }
}
