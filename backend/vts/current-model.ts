import { ActionFailure } from '../failures.ts'
import { texts } from './errors.ts'
import type { KnownModel } from './model-file.ts'
import type { AnswerOf } from './requests.ts'
import type { CachedValue, Session } from './session.ts'

export type CurrentModel = AnswerOf<'CurrentModelRequest'> & KnownModel

/** Returns the model that VTube Studio shows. Waits up to a second while one is loading. Throws when there is none. */
export async function currentModel(session: Session): Promise<CurrentModel> {
  const model = await session.request('CurrentModelRequest')
  if (model.modelLoaded) return withCopies(session, model)
  if (session.isBetweenModels && (await session.waitFor('ModelLoadedEvent', event => event.modelLoaded, 1000))) {
    const next = await session.request('CurrentModelRequest')
    if (next.modelLoaded) return withCopies(session, next)
  }
  throw new ActionFailure(texts.noModel)
}

function withCopies(session: Session, model: AnswerOf<'CurrentModelRequest'>): CurrentModel {
  const copiesInVts = async () => {
    const { availableModels } = await session.request('AvailableModelsRequest')
    const { uptime } = await session.request('StatisticsRequest')
    const count = availableModels.filter(({ modelID }) => modelID === model.modelID).length
    return { count, startedAt: Date.now() - uptime }
  }
  return { ...model, copiesInVts }
}

/** What the control panel gets to know about the model that VTube Studio shows. */
export interface StageModel {
  readonly modelID: string
  readonly modelName: string
  readonly vtsModelName: string
  readonly modelLoaded: boolean
}

export function modelRecord({ modelID, modelName, vtsModelName, modelLoaded }: CurrentModel): StageModel {
  return { modelID, modelName, vtsModelName, modelLoaded }
}

export const hotkeysOfModel: CachedValue<AnswerOf<'HotkeysInCurrentModelRequest'>> = {
  staleAfter: ['ModelLoadedEvent', 'ModelConfigChangedEvent'],
  read: session => session.request('HotkeysInCurrentModelRequest', {}),
}

/** Returns the file names of the model's active expressions. */
export async function activeExpressions(session: Session): Promise<ReadonlySet<string>> {
  const { expressions } = await session.request('ExpressionStateRequest', { details: false })
  return new Set(expressions.filter(({ active }) => active).map(({ file }) => file))
}
