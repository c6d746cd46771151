import { html, nothing, type TemplateResult } from 'lit-html'
import { isRecord } from '../../../../../shared/records.ts'
import { errorText } from '../../../../../shared/results.ts'
import type { KeyTriggers } from '../../../../bridge/control-panel.ts'
import { icon } from '../../../components/icon.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showError, showNoChange, showSuccess, showToast, showWarning } from '../../../utils/toast.ts'
import type { CPCardTab } from '../cards/card-tab.ts'
import * as cpUtils from '../cp-utils.ts'
import { mayApply } from '../live/ask-before-restart.ts'
import type { HotkeyRecord } from '../panel.ts'
import type { ModelConfigReloadStatus } from '../reload-status.ts'
import { reloadText } from '../reload-text.ts'
import { askForKeys } from './keys-dialog.ts'
import { type KeyUpdates, StagedKeys } from './staged-keys.ts'

const noKeys: KeyTriggers = { Trigger1: '', Trigger2: '', Trigger3: '' }

/**
 * Changes the keys of the model's hotkeys. VTube Studio only reads them when it loads the model, so changes are pending
 * until the user applies them.
 */
export class KeyChanges {
  readonly #tab: Pick<CPCardTab<HotkeyRecord>, 'cp' | 't' | 'redraw' | 'getContainer'>
  readonly #staged = new StagedKeys()
  #isApplying = false

  constructor(tab: Pick<CPCardTab<HotkeyRecord>, 'cp' | 't' | 'redraw' | 'getContainer'>) {
    this.#tab = tab
  }

  get isEmpty(): boolean {
    return this.#staged.isEmpty
  }

  get updates(): KeyUpdates {
    return this.#staged.updates
  }

  keysOf({ hotkeyID, triggers }: HotkeyRecord): KeyTriggers {
    return this.#staged.wantedFor(hotkeyID) ?? triggers
  }

  async edit(hotkeyID: string): Promise<void> {
    const hotkey = this.#find(hotkeyID)
    if (!hotkey) return
    const modelID = this.#modelID
    const all = this.#tab.cp.hotkeys.map(each => ({ ...each, triggers: this.keysOf(each) }))
    const wanted = await askForKeys({ ...hotkey, triggers: this.keysOf(hotkey) }, all)
    if (!wanted) return
    // The hotkeys may have been read again while the dialog was open
    const present = this.#find(hotkeyID)
    if (!present || this.#modelID !== modelID) return this.#showModelChanged()
    this.#staged.stage(modelID, hotkeyID, present.triggers, wanted)
    present.triggers = { ...wanted }
    this.#tab.redraw()
    this.#refreshStatus()
    // The bar with pending changes shows the same, if it is visible
    const bar = this.#tab.getContainer()?.querySelector('.cp-reload-bar')
    if (!bar?.checkVisibility()) showSuccess(i18n.t('cp.pendingChanges'))
  }

  /** Reloads the model with the new keys and all other pending changes of the panel. */
  async apply(): Promise<void> {
    if (this.#isApplying) return
    const { cp } = this.#tab
    this.#showApplying(true)
    try {
      const told = cp.getModelConfigReloadState()
      const statusBefore = await cp.refreshModelConfigReloadState({ notifyTabs: true })
      if (this.isEmpty || !(await mayApply(told, statusBefore))) return
      const applied = this.updates
      const result = await cp.applyUnifiedModelConfigReload({
        reloadWait: 4.5,
        rerenderShell: true,
        rerenderActiveTab: false,
        notifyTabs: true,
        reason: 'expression-pending-reload-applied',
        statusBefore,
      })
      if (result.cancelled) return
      // If the model already had these keys, no reload was needed and none has dropped them
      if (result.success && !this.isEmpty) this.drop(applied)
      if (!result.success) showError(reasonOf(result) || i18n.t('cp.applyFailed'))
      else if (result.skipped) showToast(reasonOf(result))
      else showSuccess(i18n.t('cp.changesApplied'))
    } catch (error) {
      showError(errorText(error))
    } finally {
      this.#showApplying(false)
    }
  }

  /**
   * Discards the pending keys. Writes the old keys into the model's file, since a failed reload may have left the new
   * ones there.
   */
  async cancel(): Promise<void> {
    // Check the model first: another one may be loaded, and would get the keys
    const status = await this.#tab.cp.refreshModelConfigReloadState({ notifyTabs: true })
    if (this.isEmpty) return
    if (!status.success) return showError(reasonOf(status) || i18n.t('cp.applyFailed'))
    const answer = await apiService.cpUpdateMultipleHotkeyTriggers(Object.fromEntries(this.#staged.before))
    if (!answer.success) return showError(reasonOf(answer) || i18n.t('cp.applyFailed'))
    this.#restore()
    this.drop()
    this.#tab.redraw()
    showSuccess(i18n.t('cp.changesCancelled'))
  }

  /** Drops the pending keys that the model has now, or all of them without `applied`. */
  drop(applied?: unknown): void {
    if (isRecord(applied)) this.#staged.settle(applied)
    else this.#staged.clear()
    this.#refreshStatus()
  }

  /** Drops the pending keys when another model was loaded. */
  dropForNewModel(): void {
    if (this.isEmpty) return
    this.#staged.clear()
    this.#showModelChanged()
  }

  dropForOtherModel({ success, modelID }: ModelConfigReloadStatus): void {
    if (!success || !modelID || !this.#staged.isForOtherModel(modelID)) return
    this.#restore()
    this.dropForNewModel()
    this.#tab.redraw()
  }

  async clearAll(): Promise<void> {
    const { cp } = this.#tab
    const modelID = this.#modelID
    const question = [
      i18n.t('cp.clearAllTriggers'),
      i18n.t('cp.clearAllTriggersConfirm'),
      i18n.t('dialog.confirm'),
    ] as const
    if (!(await cpUtils.showConfirmDialog(this.#tab, ...question, 'destroys'))) return
    const stage = await apiService.cpGetCurrentModel()
    if (stage.success && stage.model.modelID !== modelID) return this.#showModelChanged()
    const answer = stage.success ? await apiService.cpClearAllTriggers() : stage
    if (!answer.success) return showError(reasonOf(answer) || i18n.t('cp.clearAllTriggersFailed'))
    if (answer.cleared > 0) showSuccess(i18n.t('cp.clearAllTriggersDone', { count: answer.cleared }))
    else showNoChange(i18n.t('cp.clearAllTriggersNone'))
    this.#stageCleared(modelID)
    const redraws = { rerenderShell: true, rerenderActiveTab: false, notifyTabs: true }
    await cp.refreshModelContext({ ...redraws, reason: 'expression-triggers-cleared' })
  }

  /** Marks all keys for removal. They stay active until the model was reloaded. */
  #stageCleared(modelID: string): void {
    const { before } = this.#staged
    this.#staged.clear()
    for (const { hotkeyID, triggers } of this.#tab.cp.hotkeys) {
      const keys = before.get(hotkeyID) ?? triggers
      if (Object.values(keys).some(Boolean)) this.#staged.stage(modelID, hotkeyID, keys, noKeys)
    }
  }

  /** Returns the bar for pending changes, with buttons to apply or discard them. */
  bar(): TemplateResult | typeof nothing {
    if (this.isEmpty) return nothing
    // Other pending changes are applied as well, and may need a restart
    const restarts = this.#tab.cp.getModelConfigReloadState().summary.applyMode === 'restart'
    const hint = restarts ? 'cp.coRestartHint' : 'cp.pendingChanges'
    return html`
      <div class="cp-reload-bar" role="status">
        ${icon('info', 'ℹ️')}${reloadText(i18n.t(hint), restarts)}
        <button class="btn btn-ghost" type="button" data-cp-action="cancel-keys" data-cp-interactive="1"
          ?disabled=${this.#isApplying}>${i18n.t('cp.cancelChanges')}</button>
        <button class="btn btn-primary" type="button" data-cp-action="apply-keys" data-cp-interactive="1"
          aria-busy=${this.#isApplying}
        >${i18n.t(this.#isApplying ? 'cp.applyingChanges' : 'cp.applyChanges')}</button>
      </div>
    `
  }

  /** Shows the model's current keys on the cards again. */
  #restore(): void {
    for (const [hotkeyID, before] of this.#staged.before) {
      const hotkey = this.#find(hotkeyID)
      if (hotkey) hotkey.triggers = before
    }
  }

  #showApplying(isApplying: boolean): void {
    this.#isApplying = isApplying
    this.#tab.redraw()
  }

  #refreshStatus(): void {
    const refresh = this.#tab.cp.refreshModelConfigReloadState({ notifyTabs: true })
    refresh.catch(error => console.warn('[CP:Expr] model config status:', error))
  }

  #showModelChanged(): void {
    showWarning(i18n.t('cp.expressions.otherModel'))
  }

  #find(hotkeyID: string): HotkeyRecord | undefined {
    return this.#tab.cp.hotkeys.find(hotkey => hotkey.hotkeyID === hotkeyID)
  }

  get #modelID(): string {
    return this.#tab.cp.modelInfo?.modelID ?? ''
  }
}
