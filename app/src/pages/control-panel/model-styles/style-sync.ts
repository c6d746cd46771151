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
  /** The user's word on them counts more than that of a workflow. */
  readonly stateKeys: Set<string>
}

/** Brings the user's edits and the steps of workflows to the live bridge, one at a time and in their order. */
export class StyleSync {
  readonly #record: StyleRecord
  readonly #draw: () => void
  readonly #gate = new ExclusiveGate()
  /** The groups that the live bridge has taken from here, as text; empty makes the next ones count as changed. */
  #sent = ''
  #flush: ReturnType<typeof setTimeout> | undefined
  /** Edits that wait for their turn take the next ones along, so that a slow VTube Studio leaves no backlog. */
  #waiting: StyleEdits | null = null
  /** What workflows have coloured since the last clearing, by the keys of the groups. */
  readonly #ofWorkflows = new Map<string, ModelStyleGroupEntry>()
  status: StyleStatus | null = null
  error = ''

  constructor(record: StyleRecord, draw: () => void) {
    this.#record = record
    this.#draw = draw
  }

  /** A newer edit takes the place of one that has not been sent yet; what that one changed travels along. */
  sendSoon(milliseconds: number, modelID: string, stateKey: string): void {
    this.stop()
    this.#flush = setTimeout(() => {
      this.#record.save()
      this.#sendEdits(modelID, [stateKey])
    }, milliseconds)
  }

  /** After a change of several groups, or to have viewers see what the cards say. */
  sendAll(modelID: string, stateKeys: readonly string[]): void {
    this.#record.save()
    this.#sent = ''
    this.#sendEdits(modelID, stateKeys)
  }

  showStatus({ state, lastError }: StyleStatus): void {
    this.status = { state, lastError }
    // The live bridge goes on trying by itself: what had failed has arrived since
    if (state === 'active' || state === 'idle') this.error = ''
    this.#draw()
  }

  get hasColorsOfWorkflows(): boolean {
    return this.#ofWorkflows.size > 0
  }

  forget(): void {
    this.status = null
    this.error = ''
  }

  stop(): void {
    clearTimeout(this.#flush)
  }

  /** Gives the model on stage its colours, and the live bridge those that it lacks. */
  async bringBack(modelID: string, reason: string, isForced: boolean): Promise<void> {
    if (this.#isChanged) await this.#send(new Set(), isForced)
    else if (isForced) this.#take(await modelStyleRuntime.reapply({ reason, modelID }))
  }

  /** A workflow begins with the user's own colours, and without those of the one before. */
  prepareRun(): Promise<StyleAnswer> {
    this.stop()
    this.#record.save()
    return this.#inTurn(async () => {
      const sent = this.#nextRevision()
      const answer = await modelStyleRuntime.syncSaved({ force: true, clearPresetLayer: true })
      if (answer.success) {
        this.#remember(sent)
        this.#ofWorkflows.clear()
      }
      this.#take(answer)
      return answer
    })
  }

  /** Groups of a workflow's step, which may come from anywhere. */
  runStep(given: readonly unknown[], isMerged: boolean): Promise<Answer<SyncedStyles>> {
    const groups = given.filter(isStyleEntry)
    return this.#inTurn(async () => {
      if (!isMerged) this.#ofWorkflows.clear()
      for (const group of groups) this.#ofWorkflows.set(group.stateKey, group)
      return layOver(groups, isMerged ? 'merge_preset_layer' : 'replace_preset_layer')
    })
  }

  #sendEdits(modelID: string, stateKeys: readonly string[]): void {
    if (this.#waiting?.modelID === modelID) {
      for (const key of stateKeys) this.#waiting.stateKeys.add(key)
      return
    }
    const edits = { modelID, stateKeys: new Set(stateKeys) }
    void this.#inTurn(() => {
      if (this.#waiting === edits) this.#waiting = null
      return this.#send(edits.stateKeys, true)
    })
    this.#waiting = edits
  }

  /** Whoever comes next does not overtake. */
  #inTurn<Answer>(operation: () => Promise<Answer>): Promise<Answer> {
    this.#waiting = null
    return this.#gate.run(operation)
  }

  /** What the user has switched off goes from the picture also where a workflow has coloured it. */
  async #send(stateKeys: ReadonlySet<string>, isForced: boolean): Promise<void> {
    const snapshot = this.#nextRevision()
    const shown = new Set(snapshot.groups.map(({ stateKey }) => stateKey))
    const personalOverrideStateKeys = [...stateKeys.intersection(shown)]
    const off = [...stateKeys.difference(shown)]
    const clearPresetLayer = off.length > 0 && [...this.#ofWorkflows.keys()].every(key => off.includes(key))
    const answer = await apiService.cpModelStyleSync({
      ...snapshot,
      ...(personalOverrideStateKeys.length > 0 && { personalOverrideStateKeys }),
      ...(clearPresetLayer && { clearPresetLayer }),
      ...(isForced && { forceApply: true }),
    })
    if (answer.success) {
      this.#remember(snapshot)
      modelStyleRuntime.rememberSnapshot(snapshot)
      const colored = off.flatMap(key => this.#ofWorkflows.get(key) ?? [])
      for (const key of off) this.#ofWorkflows.delete(key)
      if (!clearPresetLayer && colored.length > 0) await layOver(colored.map(colorless), 'merge_preset_layer')
    }
    this.#take(answer)
  }

  get #isChanged(): boolean {
    return JSON.stringify(this.#record.snapshot().groups) !== this.#sent
  }

  /** The live bridge takes other colours only under a new number. */
  #nextRevision(): PersonalStyleSnapshot {
    if (this.#isChanged) this.#record.raiseRevision()
    // It may keep them even if it answers with a failure, so until a success everything counts as changed
    this.#sent = ''
    this.#record.save()
    return this.#record.snapshot()
  }

  /** An answer that comes late says nothing about what was sent after it. */
  #remember({ revision, groups }: PersonalStyleSnapshot): void {
    if (revision === this.#record.state.revision) this.#sent = JSON.stringify(groups)
  }

  #take(answer: StyleAnswer): void {
    // An answer without a status tells no more than that something was sent, or was not
    this.status = answer.status ?? (answer.success ? this.status : { state: 'degraded', lastError: '' })
    this.error = answer.success ? '' : reasonOf(answer) || i18n.t('cp.modelStyles.syncFailed')
    this.#draw()
  }
}

/** Over the user's own colours. */
function layOver(groups: readonly ModelStyleGroupEntry[], mode: StyleLayerMode): Promise<Answer<SyncedStyles>> {
  return apiService.cpModelStyleLayerSync('preset', { groups, mode, forceApply: true })
}

/** Leaves the group to the layer below. */
function colorless({ color: _, ...group }: ModelStyleGroupEntry): ModelStyleGroupEntry {
  return { ...group, colorPolicy: 'inherit', sceneLightingMix: 0 }
}

function isStyleEntry(value: unknown): value is ModelStyleGroupEntry {
  return isRecord(value) && typeof value.stateKey === 'string' && isRecord(value.selector)
}
