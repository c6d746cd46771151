import { i18n } from '../../../../services/i18n.ts'
import { cardKinds, type TabId, tabDefinitions } from '../../tab-definitions.ts'
import { askWhatToShare, type ShareRow } from '../selection-dialog.ts'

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

export interface ChosenDomains {
  readonly domains: readonly ShareDomain[]
  readonly includeAssets: boolean
}

/** Null when the user backs out. */
export async function askForDomains(): Promise<ChosenDomains | null> {
  const rows = shareDomains.map(domain => ({ name: i18n.t(domain.labelKey), icon: domain.icon, domain }))
  const choice = await askWhatToShare({
    title: i18n.t('cp.controlShare.exportTitle'),
    assetsLabel: i18n.t('cp.share.includeAssets'),
    rows,
    emptyText: '',
  })
  if (!choice) return null
  return {
    domains: rows.filter(choice.isChosen).map(({ domain }) => domain),
    includeAssets: choice.includeAssets,
  }
}
