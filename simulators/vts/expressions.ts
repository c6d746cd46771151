/*
 * Keeps the on/off state of a model's expressions, with an optional end time, and answers the
 * requests that read and switch them. `expressionsOf` builds the objects for a Live2D model, keyed
 * by file name; the requests look them up in the current model and change them in place. No timer
 * runs here: that an expression has run out shows only when `active` is read.
 */
import { isRecord } from '../../shared/records.ts'
import { type Live2dModel, readRecord } from './live2d-files.ts'
import type { Hotkey } from './model-file.ts'
import type { LoadedModel, Models } from './models.ts'
import { ApiError, flagIn, type RequestTable, textIn } from './request.ts'

export class Expression {
  readonly file: string
  readonly path: string
  #on: boolean
  #endsAt = Number.POSITIVE_INFINITY

  constructor(file: string, path: string, on: boolean) {
    this.file = file
    this.path = path
    this.#on = on
  }

  /**
   * Compares with the clock at each read. After `set(true, 2)` this is true for 2000 ms and then
   * false, although `#on` stays true.
   */
  get active(): boolean {
    return this.#on && performance.now() < this.#endsAt
  }

  /** Seconds until the expression ends by itself; 0 if it doesn't. */
  get secondsRemaining(): number {
    return this.active && Number.isFinite(this.#endsAt) ? (this.#endsAt - performance.now()) / 1000 : 0
  }

  /**
   * Replaces the end time together with the state, so a call without `forSeconds` removes an
   * earlier time limit.
   */
  set(active: boolean, forSeconds = Number.POSITIVE_INFINITY): void {
    this.#on = active
    this.#endsAt = performance.now() + forSeconds * 1000
  }
}

export function expressionsOf(live2d: Live2dModel, active: readonly string[]): Map<string, Expression> {
  return new Map(
    [...live2d.expressions].map(([file, path]) => [file, new Expression(file, path, active.includes(file))]),
  )
}

export function expressionRequests(models: Models): RequestTable {
  return {
    ExpressionStateRequest(data) {
      const model = models.current
      const file = textIn(data, 'expressionFile')
      if (file && !file.endsWith('.exp3.json')) throw new ApiError(600, 'The name does not end in .exp3.json.')
      // Without a model the lookup gives undefined, so a named expression fails with 601, while a
      // request without a name gets an empty list.
      if (file && !model?.expressions.has(file)) throw new ApiError(601, `The model has no expression "${file}".`)
      const wanted = [...(model?.expressions.values() ?? [])].filter(expression => !file || expression.file === file)
      return {
        modelLoaded: model !== null,
        modelName: model?.entry.name ?? '',
        modelID: model?.entry.id ?? '',
        expressions: wanted.map(expression => ({
          ...describe(expression),
          ...(model && flagIn(data, 'details') ? details(expression, model) : { usedInHotkeys: [], parameters: [] }),
        })),
      }
    },

    ExpressionActivationRequest(data) {
      const file = textIn(data, 'expressionFile')
      // The name is required here: an empty one lacks the ending and fails with 650, even when no
      // model is loaded.
      if (!file.endsWith('.exp3.json')) throw new ApiError(650, 'The name does not end in .exp3.json.')
      if (!models.current) throw new ApiError(652, 'No model is loaded.')
      const expression = models.current.expressions.get(file)
      if (!expression) throw new ApiError(651, `The model has no expression "${file}".`)
      expression.set(flagIn(data, 'active'))
      return {}
    },
  }
}

function describe(expression: Expression) {
  return {
    name: expression.file.replace('.exp3.json', ''),
    file: expression.file,
    active: expression.active,
    deactivateWhenKeyIsLetGo: false,
    autoDeactivateAfterSeconds: expression.secondsRemaining > 0,
    secondsRemaining: expression.secondsRemaining,
  }
}

function details(expression: Expression, model: LoadedModel) {
  // Reads the expression's file at each call. If `Parameters` is no array, the list stays empty.
  const { Parameters } = readRecord(expression.path)
  const usesIt = (hotkey: Hotkey) => hotkey.Action === 'ToggleExpression' && hotkey.File === expression.file
  return {
    usedInHotkeys: model.file.Hotkeys.filter(usesIt).map(hotkey => ({ name: hotkey.Name, id: hotkey.HotkeyID })),
    parameters: (Array.isArray(Parameters) ? Parameters.filter(isRecord) : []).map(({ Id, Value }) => ({
      name: Id,
      value: Value,
    })),
  }
}
