import type { ModelStyleGroupEntry, StyleCatalogGroup, StyleLayerMode } from '../../../../bridge/control-panel.ts'
import { i18n } from '../../../services/i18n.ts'
import type { TabResource, WorkflowExecutionStrategy } from '../resource.ts'
import { nameOfGroup } from './style-names.ts'
import { groupKeyOf, type StyleRecord } from './style-record.ts'

export interface StyledModel {
  readonly id: string
  readonly name: string
}

const groupPrefix = 'model-style-group:'
const modelPrefix = 'model-style:'

/** Encodes both parts, because they may contain colons. */
export function groupResourceID(modelID: string, groupKey: string): string {
  return `${groupPrefix}${encodeURIComponent(modelID)}:${encodeURIComponent(groupKey)}`
}

/** Null for a damaged id, and for the id of a whole model, which earlier workflows use. */
export function partsOfGroupResource(id: string): { readonly modelID: string; readonly groupKey: string } | null {
  const [, modelID, groupKey] = /^model-style-group:([^:]*):(.*)$/s.exec(id) ?? []
  if (modelID === undefined || groupKey === undefined) return null
  try {
    return { modelID: decodeURIComponent(modelID), groupKey: decodeURIComponent(groupKey) }
  } catch {
    return null
  }
}

export function modelOfResource(id: string): string | null {
  return id.startsWith(modelPrefix) ? id.slice(modelPrefix.length) : null
}

/** Returns the group's current colour as a resource for workflows. Null unless the user has enabled the group. */
export function groupResource(
  record: StyleRecord,
  { id: modelID, name: modelName }: StyledModel,
  group: StyleCatalogGroup,
): TabResource | null {
  const groupStateKey = groupKeyOf(group)
  const stateKey = `${modelID}:${groupStateKey}`
  const entry = group.available && workflowEntries(record, modelID, modelName).find(each => each.stateKey === stateKey)
  if (!entry) return null
  const name = nameOfGroup(group)
  const snapshot = snapshotOf(modelID, modelName, [entry], 'merge_preset_layer')
  return {
    ...commonMembers(snapshot),
    id: groupResourceID(modelID, groupStateKey),
    name,
    meta: { ...metaOf(modelID, modelName), modelStyleStateKey: stateKey },
    raw: { modelID, modelName, groupName: name, groupStateKey, modelStyleSnapshot: structuredClone(snapshot) },
  }
}

/** Returns all colours of a model as one resource. It replaces the colours that earlier steps have set. */
export function modelResource(record: StyleRecord, modelID: string, modelName: string): TabResource {
  const groups = workflowEntries(record, modelID, modelName)
  const snapshot = snapshotOf(modelID, modelName, groups, 'replace_preset_layer')
  return {
    ...commonMembers(snapshot),
    id: `${modelPrefix}${modelID}`,
    name: i18n.t('cp.modelStyles.workflowResourceName', { model: modelName, count: groups.length }),
    meta: metaOf(modelID, modelName),
    raw: { modelID, modelName, modelStyleSnapshot: structuredClone(snapshot) },
  }
}

export function styleStrategy({ id, type }: TabResource): WorkflowExecutionStrategy | null {
  if (type !== 'modelStyle') return null
  return {
    action: 'applyModelStyle',
    executionPolicy: 'apply-model-style-snapshot',
    exclusiveGroup: id.startsWith(groupPrefix) ? `model-style:${id}` : 'model-style:legacy-replace',
    requiresReload: false,
    preflightDelay: 0,
    postExecuteDelay: 0,
  }
}

function commonMembers(modelStyleSnapshot: ModelStyleWorkflowSnapshot) {
  return {
    moduleId: 'modelStyles',
    moduleLabel: i18n.t('cp.tabModelStyles'),
    type: 'modelStyle',
    resourceKind: 'special',
    requireReload: false,
    params: { modelStyleSnapshot },
    sharePolicy: { exportMode: 'reference_only' },
  } as const
}

function metaOf(modelID: string, modelName: string) {
  return {
    assetless: true,
    optionalCapability: 'model_style_workflow_v1',
    targetModelID: modelID,
    targetModelName: modelName,
  }
}

/** The colours of a workflow step. They apply to their own model, whichever is loaded when the step runs. */
interface ModelStyleWorkflowSnapshot {
  readonly schema: 'cp_model_style_workflow_v1'
  readonly modelID: string
  readonly modelName: string
  readonly groups: readonly ModelStyleGroupEntry[]
  readonly mode: StyleLayerMode
}

function snapshotOf(
  modelID: string,
  modelName: string,
  groups: readonly ModelStyleGroupEntry[],
  mode: StyleLayerMode,
): ModelStyleWorkflowSnapshot {
  return { schema: 'cp_model_style_workflow_v1', modelID, modelName, groups, mode }
}

/** Leaves out the colour of white groups, so that the user who plays the workflow keeps their own. */
function workflowEntries(record: StyleRecord, modelID: string, modelName: string): ModelStyleGroupEntry[] {
  const own = record.snapshot().groups.filter(({ selector }) => selector.modelID === modelID)
  return own.map(entry => {
    const copy = { ...entry, selector: { ...entry.selector, modelName } }
    const setting = record.settingOf(modelID, entry.stateKey.slice(modelID.length + 1))
    if (setting?.workflowColorPolicy !== 'inherit') return copy
    const { color: _white, ...colourless } = copy
    return { ...colourless, colorPolicy: 'inherit' }
  })
}
