import type { UnknownRecord } from '../../../../../shared/records.ts'
import type { Result } from '../../../../../shared/results.ts'
import type { Panel } from '../panel.ts'
import type { WorkflowScript } from './records.ts'

/** What playing uses of other features, looked up at the moment of use. What needs a missing one is left out. */
interface Neighbours {
  readonly controlPanelPage: Pick<Panel, 'getTab' | 'currentTab'>
  readonly cameraStoreInstance: { getCamera(id: string): UnknownRecord | null }
  readonly ItemSceneConfigProtocol: ItemSceneProtocol
  readonly modelStyleRuntime: { syncSaved?(options: StyleSync): Promise<Result> }
  readonly LivePresetLoadNotice: { show(workflow: WorkflowScript, preset: UnknownRecord): boolean }
}

interface ItemSceneProtocol {
  /** Null for a step without a scene. A damaged one may throw. */
  fromStep(step: object): UnknownRecord | null
  validateRuntimeConfig?(config: UnknownRecord | null): { readonly valid: boolean; readonly reason?: string }
}

interface StyleSync {
  readonly force: boolean
  readonly clearPresetLayer: boolean
}

export const neighbours = globalThis as unknown as Partial<Neighbours>
