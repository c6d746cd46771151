import { ActionFailure, texts } from './errors.ts'
import type { AnswerOf } from './requests.ts'
import type { Memory, Session } from './session.ts'

export type CurrentModel = AnswerOf<'CurrentModelRequest'>

/** The model on stage as VTube Studio shows it now. Waits a moment when one is being loaded; without one it fails. */
export async function currentModel(session: Session): Promise<CurrentModel> {
  const model = await session.request('CurrentModelRequest')
  if (model.modelLoaded) return model
  if (session.isBetweenModels && (await session.waitFor('ModelLoadedEvent', event => event.modelLoaded, 1000))) {
    const next = await session.request('CurrentModelRequest')
    if (next.modelLoaded) return next
  }
  throw new ActionFailure(texts.noModel)
}

/** What the panel knows the model on stage by. */
export interface StageModel {
  readonly modelID: string
  readonly modelName: string
  readonly vtsModelName: string
  readonly modelLoaded: boolean
}

export function modelRecord({ modelID, modelName, vtsModelName, modelLoaded }: CurrentModel): StageModel {
  return { modelID, modelName, vtsModelName, modelLoaded }
}

export const hotkeysOfModel: Memory<AnswerOf<'HotkeysInCurrentModelRequest'>> = {
  staleAfter: ['ModelLoadedEvent', 'ModelConfigChangedEvent'],
  read: session => session.request('HotkeysInCurrentModelRequest', {}),
}

/** Files of the expressions that the model shows. */
export async function activeExpressions(session: Session): Promise<ReadonlySet<string>> {
  const { expressions } = await session.request('ExpressionStateRequest', { details: false })
  return new Set(expressions.filter(({ active }) => active).map(({ file }) => file))
}
