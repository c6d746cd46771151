import { LatestWins } from '../../../shared/async/latest-wins.ts'
import { isRecord, textOf } from '../../../shared/records.ts'
import { type Answer, errorText } from '../../../shared/results.ts'
import type { Action, ActionContext } from '../action.ts'
import { currentModel } from '../current-model.ts'
import { failed, failureOf, texts, VtsRefusal } from '../errors.ts'
import type { Installation } from '../installation.ts'
import { type ModelFile, readModelFile } from '../model-file.ts'
import type { ArtMeshGroup } from '../requests.ts'
import type { LiveSession, Memory } from '../session.ts'
import {
  composeTints,
  type StyledModel,
  type StyleGroup,
  standardGroups,
  standardKeyOf,
  styleGroupsOf,
  type Tint,
  tintChanges,
  tintRequest,
  unknownTint,
} from '../tint-composition.ts'

type StyleState =
  'idle' | 'pending' | 'active' | 'waiting_model' | 'waiting_model_ready' | 'disconnected' | 'unsupported' | 'degraded'

export interface StyleStatus {
  readonly state: StyleState
  readonly lastError: string
  readonly lastError_en?: string | undefined
  readonly lastError_ja?: string | undefined
  readonly lastReason?: string | undefined
}

export interface AppliedStyles {
  readonly status: StyleStatus
  /** Of a failure: its `error`. */
  readonly applyError?: string
}

export interface ArtMeshGroupCatalog {
  readonly model: { readonly id: string; readonly name: string }
  readonly groups: readonly StyleCatalogGroup[]
  /** Names that one setting fits every model by. */
  readonly standardGroups: readonly { readonly key: string; readonly name: string }[]
}

/** A group of art meshes that can be coloured. */
export interface StyleCatalogGroup {
  readonly groupID: string
  readonly groupName: string
  /** Empty when the group has a name of its own. */
  readonly standardKey: string
  /** Whether another group of the model has the same standard name. */
  readonly duplicateName: boolean
  /** Whether the model has all its art meshes. */
  readonly available: boolean
  readonly count: number
  readonly artMeshNames: readonly string[]
}

export interface ModelStylesOptions {
  readonly session: LiveSession
  readonly installation: () => Promise<Installation>
  /** What an earlier session was to show. */
  readonly wanted: readonly StyleGroup[]
  log(text: string): void
}

/** Keeps the colours on stage as the launcher wants them, over model changes and lost connections. Nobody else tints. */
export class ModelStyles {
  readonly #options: ModelStylesOptions
  readonly #model: Memory<StyledModel | null>
  #wanted: readonly StyleGroup[]
  #status: StyleStatus = { state: 'idle', lastError: '' }
  /** What the model on stage has got from this connection. VTube Studio forgets it with either of them. */
  #sent = new Map<string, Tint>()
  #later: NodeJS.Timeout | undefined

  readonly #applying = new LatestWins<{ readonly forced: boolean }, StyleStatus>({
    run: async ({ forced }) => {
      this.#status = { state: 'pending', lastError: '' }
      this.#status = await this.#apply(forced)
      if (['degraded', 'waiting_model_ready'].includes(this.#status.state)) this.#applyAfter(2000)
      return this.#status
    },
    superseded: () => ({ state: 'pending', lastError: '' }),
    merge: (overtaken, newest) => ({ forced: overtaken.forced || newest.forced }),
  })

  constructor(options: ModelStylesOptions) {
    const { session } = options
    this.#options = options
    this.#wanted = options.wanted
    this.#model = styledModel(options.installation)
    session.onConnected(() => this.#startAfresh(0))
    // Right after its event VTube Studio is still busy with the new model.
    session.on('ModelLoadedEvent', () => this.#startAfresh(300))
    session.on('ModelConfigChangedEvent', () => this.#applyAfter(300))
  }

  get wanted(): readonly StyleGroup[] {
    return this.#wanted
  }

  readonly actions: StyleActions = {
    model_style_catalog: context => this.#catalog(context),
    model_style_status: async () => ({ success: true, ...this.#shownStatus() }),
    model_style_sync: async ({ payload }) => {
      const wanted = styleGroupsOf(payload.snapshot)
      if (!wanted)
        return failed({
          zh: '颜色方案无效',
          en: 'This is not a colour snapshot',
          ja: 'これはカラースナップショットではありません',
        })
      this.#wanted = wanted
      return answerFor(await this.#applying.submit({ forced: payload.forceApply === true }))
    },
    model_style_reapply: async () => answerFor(await this.#applying.submit({ forced: true })),
  }

  close(): void {
    clearTimeout(this.#later)
  }

  #startAfresh(milliseconds: number): void {
    this.#sent = new Map()
    this.#applyAfter(milliseconds)
  }

  #applyAfter(milliseconds: number): void {
    clearTimeout(this.#later)
    this.#later = setTimeout(() => void this.#applying.submit({ forced: true }), milliseconds)
  }

  #shownStatus(): StyleStatus {
    const isAway = this.#wanted.length > 0 && this.#options.session.state !== 'connected'
    return isAway ? { state: 'disconnected', lastError: '' } : this.#status
  }

  async #apply(forced: boolean): Promise<StyleStatus> {
    const { session, log } = this.#options
    const sent = this.#sent
    if (this.#wanted.length === 0 && sent.size === 0) return { state: 'idle', lastError: '' }
    if (session.state !== 'connected') return { state: 'disconnected', lastError: '' }
    try {
      const model = await session.recall(this.#model)
      if (!model) return { state: session.isBetweenModels ? 'waiting_model_ready' : 'waiting_model', lastError: '' }
      if (model.artMeshNames.size === 0) {
        session.forget(this.#model)
        return { state: 'waiting_model_ready', lastError: '' }
      }
      const { tints, missing, concerned } = composeTints(this.#wanted, model)
      const changes = [...tintChanges(tints, sent, forced)]
      await Promise.all(changes.map(([tint, names]) => this.#send(tint, names, sent)))
      const lastError = missing.length === 0 ? '' : `模型中没有分组 (not in the model): ${missing.join(', ')}`
      if (this.#wanted.length === 0) return { state: 'idle', lastError }
      if (concerned === 0) return { state: 'waiting_model', lastError }
      return { state: missing.length === concerned ? 'unsupported' : 'active', lastError }
    } catch (error) {
      log(`Colours were not applied: ${errorText(error)}`)
      return this.#statusAfter(error)
    }
  }

  async #send(tint: Tint, names: readonly string[], sent: Map<string, Tint>): Promise<void> {
    // Until the answer comes nobody knows which colour shows, so a lost one is sent again or cleared later.
    for (const name of names) sent.set(name, unknownTint)
    const { matchedArtMeshes } = await this.#options.session.request('ColorTintRequest', tintRequest(tint, names))
    for (const name of names) sent.set(name, tint)
    if (matchedArtMeshes < names.length) {
      this.#options.log(`Only ${matchedArtMeshes} of ${names.length} art meshes took a colour: ${names.join(', ')}`)
    }
  }

  #statusAfter(error: unknown): StyleStatus {
    const { error: lastError = errorText(error), error_en, error_ja, reason: lastReason } = failureOf(error) ?? {}
    const reason = { lastError, lastError_en: error_en, lastError_ja: error_ja, lastReason }
    if (error instanceof VtsRefusal && error.errorID === 7) return { state: 'unsupported', ...reason }
    if (error instanceof VtsRefusal && error.errorID === 250) return { state: 'waiting_model', lastError: '' }
    return { state: this.#options.session.state === 'connected' ? 'degraded' : 'disconnected', ...reason }
  }

  async #catalog({ session }: ActionContext): Promise<Answer<ArtMeshGroupCatalog>> {
    let model = await session.recall(this.#model)
    if (!model && (await currentModel(session))) model = await session.recall(this.#model)
    if (!model) return failed(texts.noModel)
    return { success: true, ...catalogOf(model), standardGroups }
  }
}

interface StyleActions {
  readonly model_style_catalog: Action<ArtMeshGroupCatalog>
  readonly model_style_status: Action<StyleStatus>
  readonly model_style_sync: Action<AppliedStyles>
  readonly model_style_reapply: Action<AppliedStyles>
}

/** Colours that wait for VTube Studio or a model are on their way, not lost. */
function answerFor(status: StyleStatus): Answer<AppliedStyles> {
  if (status.state !== 'degraded') return { success: true, status }
  const { lastError: error, lastError_en: error_en, lastError_ja: error_ja, lastReason: reason } = status
  return { success: false, status, error, error_en, error_ja, reason, applyError: error }
}

export function catalogOf({
  modelID,
  modelName,
  groups,
  artMeshNames,
}: StyledModel): Omit<ArtMeshGroupCatalog, 'standardGroups'> {
  const keys = groups.map(({ groupName }) => standardKeyOf(groupName))
  return {
    model: { id: modelID, name: modelName },
    groups: groups.map((group, index) => {
      const standardKey = keys[index] ?? ''
      const existing = group.artMeshNames.filter(name => artMeshNames.has(name))
      return {
        groupID: group.groupID,
        groupName: group.groupName,
        standardKey,
        duplicateName: standardKey !== '' && keys.filter(key => key === standardKey).length > 1,
        available: existing.length > 0 && existing.length === group.artMeshNames.length,
        count: existing.length,
        artMeshNames: existing,
      }
    }),
  }
}

function styledModel(installation: () => Promise<Installation>): Memory<StyledModel | null> {
  return {
    staleAfter: ['ModelLoadedEvent', 'ModelConfigChangedEvent'],
    read: async session => {
      const [model, artMeshes] = await Promise.all([
        session.request('CurrentModelRequest'),
        session.request('ArtMeshListRequest'),
      ])
      if (!model.modelLoaded) return null
      const groups = artMeshes.artMeshGroups ?? groupsIn(await readModelFile((await installation()).models, model))
      const { modelID, modelName } = model
      return { modelID, modelName, groups, artMeshNames: new Set(artMeshes.artMeshNames) }
    },
  }
}

/** Versions that do not tell the groups store them in the model's file. */
function groupsIn(file: ModelFile | null): ArtMeshGroup[] {
  const details = file?.content.ArtMeshDetails
  const groups = isRecord(details) && Array.isArray(details.ModelArtMeshGroups) ? details.ModelArtMeshGroups : []
  return groups.filter(isRecord).map(({ ID, Name, Entries }) => ({
    groupID: textOf(ID),
    groupName: textOf(Name),
    artMeshNames: Array.isArray(Entries) ? Entries.filter(entry => typeof entry === 'string') : [],
  }))
}
