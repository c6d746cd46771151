import { ExclusiveGate } from '../../../../../shared/async/exclusive-gate.ts'
import { isRecord } from '../../../../../shared/records.ts'
import type { Answer } from '../../../../../shared/results.ts'
import type {
  ModelStyleGroupEntry,
  StyleLayerMode,
  StyleStatus,
  SyncedStyles,
} from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import type { StyleRecord } from './style-record.ts'
import { modelStyleRuntime, type StyleAnswer } from './style-runtime.ts'
import type { PersonalStyleSnapshot } from './style-snapshot.ts'

interface StyleEdits {
  readonly modelID: string
  /** Groups whose colour covers that of a workflow, because the user has just changed them. */
  readonly stateKeys: Set<string>
}

/** Sends the user's changes and the steps of workflows to the live bridge, one at a time and in their order. */
export class StyleSync {
  readonly #record: StyleRecord
  readonly #draw: () => void
  readonly #gate = new ExclusiveGate()
  /** The groups that the live bridge has accepted, as JSON text. Empty if they have to be sent again. */
  #sent = ''
  #flush: ReturnType<typeof setTimeout> | undefined
  /** Changes that wait to be sent. Later changes are added to them, so that a slow VTube Studio causes no backlog. */
  #pendingEdits: StyleEdits | null = null
  /** Groups that workflows have coloured since these colours were last removed, by `stateKey`. */
  readonly #workflowColors = new Map<string, ModelStyleGroupEntry>()
  status: StyleStatus | null = null
  error = ''

  constructor(record: StyleRecord, draw: () => void) {
    this.#record = record
    this.#draw = draw
  }

  /** Sends a change after a delay. Another change within this time restarts the delay, and both are sent together. */
  sendSoon(milliseconds: number, modelID: string, stateKey: string): void {
    this.stop()
    this.#flush = setTimeout(() => {
      this.#record.save()
      this.#sendEdits(modelID, [stateKey])
    }, milliseconds)
  }

  /** Sends several groups at once, even if their colours have not changed. */
  sendAll(modelID: string, stateKeys: readonly string[]): void {
    this.#record.save()
    this.#sent = ''
    this.#sendEdits(modelID, stateKeys)
  }

  showStatus({ state, lastError }: StyleStatus): void {
    this.status = { state, lastError }
    // The live bridge repeats failed requests itself, so the colours have arrived since
    if (state === 'active' || state === 'idle') this.error = ''
    this.#draw()
  }

  get hasColorsOfWorkflows(): boolean {
    return this.#workflowColors.size > 0
  }

  forget(): void {
    this.status = null
    this.error = ''
  }

  stop(): void {
    clearTimeout(this.#flush)
  }

  /**
   * Sends the user's colours for the loaded model, unless the live bridge already has them. With `isForced`, VTube
   * Studio applies them again in any case.
   */
  async restore(modelID: string, reason: string, isForced: boolean): Promise<void> {
    if (this.#isChanged) await this.#send(new Set(), isForced)
    else if (isForced) this.#applyAnswer(await modelStyleRuntime.reapply({ reason, modelID }))
  }

  /** Restores the user's own colours before a workflow begins, and removes those of the last workflow. */
  prepareRun(): Promise<StyleAnswer> {
    this.stop()
    this.#record.save()
    return this.#runInOrder(async () => {
      const sent = this.#nextRevision()
      const answer = await modelStyleRuntime.syncSaved({ force: true, clearPresetLayer: true })
      if (answer.success) {
        this.#remember(sent)
        this.#workflowColors.clear()
      }
      this.#applyAnswer(answer)
      return answer
    })
  }

  /** Applies the colours of a workflow step. `given` may come from a package, so invalid groups are dropped. */
  runStep(given: readonly unknown[], isMerged: boolean): Promise<Answer<SyncedStyles>> {
    const groups = given.filter(isStyleEntry)
    return this.#runInOrder(async () => {
      if (!isMerged) this.#workflowColors.clear()
      for (const group of groups) this.#workflowColors.set(group.stateKey, group)
      return sendPresetLayer(groups, isMerged ? 'merge_preset_layer' : 'replace_preset_layer')
    })
  }

  #sendEdits(modelID: string, stateKeys: readonly string[]): void {
    if (this.#pendingEdits?.modelID === modelID) {
      for (const key of stateKeys) this.#pendingEdits.stateKeys.add(key)
      return
    }
    const edits = { modelID, stateKeys: new Set(stateKeys) }
    void this.#runInOrder(() => {
      if (this.#pendingEdits === edits) this.#pendingEdits = null
      return this.#send(edits.stateKeys, true)
    })
    this.#pendingEdits = edits
  }

  /** Runs an operation after all earlier ones. Later changes wait behind it. */
  #runInOrder<Answer>(operation: () => Promise<Answer>): Promise<Answer> {
    this.#pendingEdits = null
    return this.#gate.run(operation)
  }

  /** Sends the user's colours. Also removes a workflow's colour from the groups that the user has turned off. */
  async #send(stateKeys: ReadonlySet<string>, isForced: boolean): Promise<void> {
    const snapshot = this.#nextRevision()
    const shown = new Set(snapshot.groups.map(({ stateKey }) => stateKey))
    const personalOverrideStateKeys = [...stateKeys.intersection(shown)]
    const off = [...stateKeys.difference(shown)]
    const clearPresetLayer = off.length > 0 && [...this.#workflowColors.keys()].every(key => off.includes(key))
    const answer = await apiService.cpModelStyleSync({
      ...snapshot,
      ...(personalOverrideStateKeys.length > 0 && { personalOverrideStateKeys }),
      ...(clearPresetLayer && { clearPresetLayer }),
      ...(isForced && { forceApply: true }),
    })
    if (answer.success) {
      this.#remember(snapshot)
      modelStyleRuntime.rememberSnapshot(snapshot)
      const colored = off.flatMap(key => this.#workflowColors.get(key) ?? [])
      for (const key of off) this.#workflowColors.delete(key)
      if (!clearPresetLayer && colored.length > 0) await sendPresetLayer(colored.map(colorless), 'merge_preset_layer')
    }
    this.#applyAnswer(answer)
  }

  get #isChanged(): boolean {
    return JSON.stringify(this.#record.snapshot().groups) !== this.#sent
  }

  /** Returns the colours to send. Changed colours get a new revision, or the live bridge would ignore them. */
  #nextRevision(): PersonalStyleSnapshot {
    if (this.#isChanged) this.#record.raiseRevision()
    // Count everything as changed until a request succeeds: even after a failure the live bridge may have kept these
    // colours
    this.#sent = ''
    this.#record.save()
    return this.#record.snapshot()
  }

  /** Stores what the live bridge has accepted. Ignores a late answer if newer colours have been sent since. */
  #remember({ revision, groups }: PersonalStyleSnapshot): void {
    if (revision === this.#record.state.revision) this.#sent = JSON.stringify(groups)
  }

  #applyAnswer(answer: StyleAnswer): void {
    // An answer without a status only says whether the colours were sent
    this.status = answer.status ?? (answer.success ? this.status : { state: 'degraded', lastError: '' })
    this.error = answer.success ? '' : reasonOf(answer) || i18n.t('cp.modelStyles.syncFailed')
    this.#draw()
  }
}

/** Sends colours that cover the user's own. */
function sendPresetLayer(groups: readonly ModelStyleGroupEntry[], mode: StyleLayerMode): Promise<Answer<SyncedStyles>> {
  return apiService.cpModelStyleLayerSync('preset', { groups, mode, forceApply: true })
}

/** Removes the colour of a group, so that the colour of the layer below is visible. */
function colorless({ color: _, ...group }: ModelStyleGroupEntry): ModelStyleGroupEntry {
  return { ...group, colorPolicy: 'inherit', sceneLightingMix: 0 }
}

function isStyleEntry(value: unknown): value is ModelStyleGroupEntry {
  return isRecord(value) && typeof value.stateKey === 'string' && isRecord(value.selector)
}
