import { i18n } from '../../../../services/i18n.ts'
import { INTERACTIVE_SELECTOR } from '../../cards/card-clicks.ts'
import type { CPResource } from '../../resource.ts'
import { CPResourceProtocol } from '../../resource-protocol.ts'
import type { CPTabBase } from '../../tab-base.ts'
import { isSpecial, type SpecialStep } from '../clips/add-steps.ts'
import { workflowModuleLabel } from '../editor/step-display.ts'
import type { WorkflowHost } from '../host.ts'
import { arrangement, isSortingFolder } from '../step-types.ts'

// Finds the resource that a card stands for, by the card's `data-wf-` attributes

export const RESOURCE_SELECTOR = '[data-wf-resource-id]'
export const FOLDER_SELECTOR = '[data-wf-folder-id]'

/** Returns the resource of the card around the element. Null when there is no card, or workflows can't run it. */
export function getResourceFromEvent(
  tab: CPTabBase | null,
  moduleId: string,
  moduleLabel: string,
  element: Element | null,
): CPResource | null {
  const card = element?.closest<HTMLElement>(RESOURCE_SELECTOR) ?? element?.closest<HTMLElement>(FOLDER_SELECTOR)
  const { wfResourceId, wfFolderId, wfResourceType: type = '', wfDisabled } = card?.dataset ?? {}
  const id = wfResourceId || wfFolderId
  if (!tab || !id || wfDisabled || isSortingFolder(type)) return null
  const known = getResourceById(tab, moduleId, moduleLabel, id, type)
  return known ?? asResource({ id, type, name: id, ...unknownCardDefaults[type] }, moduleId, moduleLabel)
}

export function getResourceById(
  tab: CPTabBase,
  moduleId: string,
  moduleLabel: string,
  id: string,
  type: string | null = null,
): CPResource | null {
  return asResource(tab.resolveWorkflowResource(id, type), moduleId, moduleLabel)
}

function asResource(resource: unknown, moduleId: string, moduleLabel: string): CPResource | null {
  return CPResourceProtocol.normalize(resource, { moduleId, moduleLabel, workflowSource: 'tab' })
}

/** Names and members for cards that their tab no longer knows. The names are stored in Chinese. */
const unknownCardDefaults: Readonly<Record<string, object>> = {
  expressionFolder: { name: '表情文件夹' },
  itemFolder: { name: '挂件文件夹' },
  cameraFolder: { name: '镜头文件夹' },
  background: { requiresReload: true, reloadReason: '背景配置可能需要写入 vtube.json 并重载模型' },
}

/** Returns the resource under the pointer in the materials area. Null on a button of a card. */
export function captureResource(
  { _activeModule: moduleId, catalog }: Pick<WorkflowHost, '_activeModule' | 'catalog'>,
  target: EventTarget | null,
): CPResource | null {
  const element = target as Element | null
  if (element?.closest(INTERACTIVE_SELECTOR)) return null
  if (moduleId === arrangement.id) {
    const type = element?.closest<HTMLElement>('.cp-wf-chip')?.dataset.stepType
    return isSpecial(type) ? specialResource(type) : null
  }
  const label = workflowModuleLabel(moduleId)
  return getResourceFromEvent(catalog.getTab(moduleId), moduleId, label, element)
}

function specialResource(type: SpecialStep): CPResource | null {
  const name = i18n.t(type === 'manual' ? 'workflow.manualContinue' : 'workflow.waitStep')
  return CPResourceProtocol.normalize({
    id: `${arrangement.id}:${type}`,
    type,
    moduleId: arrangement.id,
    moduleLabel: i18n.t('workflow.arrange'),
    name,
    resourceKind: 'special',
    source: 'workflow',
  })
}
