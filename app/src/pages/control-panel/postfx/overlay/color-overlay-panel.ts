import type { TemplateResult } from 'lit-html'
import { ExclusiveGate } from '../../../../../../shared/async/exclusive-gate.ts'
import { Generation } from '../../../../../../shared/async/generation.ts'
import type { Answer } from '../../../../../../shared/results.ts'
import type { ColorOverlayPreset } from '../../../../../bridge/control-panel.ts'
import { apiService } from '../../../../services/api-service.ts'
import { i18n } from '../../../../services/i18n.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import { showSuccess, showToast, showWarning } from '../../../../utils/toast.ts'
import * as cpUtils from '../../cp-utils.ts'
import { askBeforeRestart, mayApplyPending } from '../../live/ask-before-restart.ts'
import { restartsVts } from '../../live/reload-status-rules.ts'
import type { Panel } from '../../panel.ts'
import type { ModelConfigReloadStatus } from '../../reload-status.ts'
import type { TabResource, WorkflowExecutionStrategy } from '../../resource.ts'
import {
  activateOverlay,
  type FailedOverlay,
  type OverlayOptions,
  type ShownOverlay,
  stateIn,
} from './activate-overlay.ts'
import { askForCapture } from './capture-dialog.ts'
import { coLightStore } from './co-light-store.ts'
import { askForColor } from './color-dialog.ts'
import { overlayResource, overlayStrategy } from './overlay-resources.ts'
import { shows } from './overlay-state.ts'
import { type OverlayActions, overlayView } from './overlay-view.ts'

const offPresetId = 'builtin_off'
/** Time after a success in which clicks are refused, since VTube Studio isn't ready for the next overlay yet. */
const cooldownMs = 1200

export type ColorOverlayTriggerResult = ShownOverlay | FailedOverlay

/**
 * The panel for the colour overlay, which lights the model in a fixed colour or those of a screen or window. Shown
 * above the effect presets.
 */
export class CPColorOverlayPanel {
  readonly #cp: Panel
  readonly #onChange: () => void
  /** Whether VTube Studio showed an overlay when it was last asked. */
  isLit = false
  readonly #store = coLightStore
  readonly #queue = new ExclusiveGate()
  readonly #statusReads = new Generation()
  #isOpen = false
  /** Id of the preset that is being activated. */
  #awaitedId = ''
  #cooldownUntil = 0
  /** Why the last attempt to read the presets failed. */
  #failure = ''

  constructor(cp: Panel, onChange: () => void) {
    this.#cp = cp
    this.#onChange = onChange
  }

  async refresh(): Promise<void> {
    await this.#loadPresets()
    await this.follow()
    await this.#cp.refreshModelConfigReloadState({ notifyTabs: true })
    this.#onChange()
  }

  /**
   * Reads the state again, since the user can switch the overlay in VTube Studio, too. After a failure the last state
   * stays.
   */
  async follow(): Promise<void> {
    if (this.#awaitedId) return
    // The preset "off" tells whether an overlay that is reported as active shows nothing
    if (this.#store.presets.length === 0) await this.#loadPresets()
    const read = this.#statusReads.begin()
    const overlay = stateIn(await apiService.cpCoStatus())
    if (!overlay || !read.current) return
    const { presets, activePresetId } = this.#store
    // Several presets can look the same: keep the selected one if it fits
    const chosen = presets.filter(({ id }) => id === activePresetId)
    const shown = overlay.active ? [...chosen, ...presets].find(preset => shows(overlay, preset)) : null
    const isOff = !overlay.active || shown?.id === offPresetId
    this.#store.setActivePresetId(isOff ? offPresetId : (shown?.id ?? null))
    this.#onChange()
    void this.#noteLighting(!isOff, `color-overlay-refresh-${isOff ? 'off' : 'on'}`)
  }

  /** Tells the live bridge whether an overlay is active. It adjusts the model's own colours to the light. */
  #noteLighting(sceneLightingActive: boolean, reason: string, force = false): Promise<Answer> {
    this.isLit = sceneLightingActive
    return apiService.cpModelStyleReapply({ reason, sceneLightingActive, force })
  }

  onVtsLost(): void {
    this.#statusReads.cancel()
    this.isLit = false
    this.#store.setActivePresetId(null)
    this.#onChange()
  }

  /** Reads the presets. After a failure the last list stays. */
  async #loadPresets(): Promise<void> {
    const answer = await this.#store.readPresets()
    this.#failure = answer.success ? '' : reasonOf(answer) || i18n.t('cp.coFailed')
  }

  onModelConfigReloadStatusChanged(status: ModelConfigReloadStatus | null): void {
    this.#store.setNeedsReload(status?.summary.needsApply)
    this.#onChange()
  }

  /** Activates a preset for workflows, shortcuts and their cleanup. Succeeds once VTube Studio shows it. */
  async triggerColorOverlayForWorkflow(
    presetId: string,
    options: OverlayOptions = {},
  ): Promise<ColorOverlayTriggerResult> {
    if (this.#queue.pending > 0) return failed('CO_TRIGGER_BUSY', i18n.t('cp.coBusy'))
    return this.#trigger(presetId, () => this.#activate(presetId, options))
  }

  async press(presetId: string): Promise<void> {
    if (this.#queue.pending > 0 || Date.now() < this.#cooldownUntil) {
      // The preset's own card already shows that it is being activated
      if (presetId !== (this.#awaitedId || this.#store.activePresetId)) showWarning(i18n.t('cp.coAtWork'), 'stage')
      return
    }
    await this.#trigger(presetId, async () => {
      if (!(await this.#loadHotkeys())) return
      const lock = this.#store.activePresetId === presetId ? null : this.#lockPanel()
      const outcome = await this.#activate(presetId, {})
      if (lock) this.#cp.clearInteractionLock(lock)
      if (!outcome.success) return showToast(reasonOf(outcome) || i18n.t('cp.coFailed'), 'error', 30_000)
      this.#coolDown()
      showSuccess(i18n.t(presetId === offPresetId ? 'cp.coTurnedOff' : 'cp.coApplied'), 'stage')
    })
  }

  async #activate(presetId: string, options: OverlayOptions): Promise<ColorOverlayTriggerResult> {
    // A live preset may have added this overlay preset since the list was read
    if (!this.#store.findPreset(presetId)) await this.#loadPresets()
    const preset = this.#store.findPreset(presetId)
    if (!preset) return failed('CO_PRESET_NOT_FOUND', i18n.t('cp.coPresetNotFound', { id: presetId }))
    const outcome = await activateOverlay(preset, options)
    if (!outcome.success) return outcome
    this.#store.setActivePresetId(presetId)
    this.#store.setNeedsReload(false)
    this.#onChange()
    await this.#noteLighting(preset.on, 'color-overlay-workflow-confirmed', true)
    return outcome
  }

  /** Reloads the model if it lacks the hotkeys of new presets. False if that failed. */
  async #loadHotkeys(): Promise<boolean> {
    const known = this.#cp.getModelConfigReloadState()
    const mayWait = this.#store.needsReload || known.summary.needsApply
    const status = mayWait ? await this.#cp.refreshModelConfigReloadState({ notifyTabs: true }) : known
    if (!status.domains.colorOverlay.needsReload) return true
    if (restartsVts(status) && !(await askBeforeRestart('newBackground'))) return false
    const isLoaded = await this.#reload({ reason: 'color-overlay-trigger-reload', statusBefore: status })
    if (isLoaded) await this.#loadPresets()
    return isLoaded
  }

  async #reload(options: {
    readonly reason: string
    readonly statusBefore?: ModelConfigReloadStatus
  }): Promise<boolean> {
    const result = await this.#cp.applyUnifiedModelConfigReload({
      reloadWait: 5,
      rerenderShell: true,
      rerenderActiveTab: false,
      notifyTabs: true,
      ...options,
    })
    if (result.success) this.#store.setNeedsReload(false)
    else if (!result.cancelled) showWarning(reasonOf(result) || i18n.t('cp.coReloadFailed'))
    return result.success
  }

  #trigger<Outcome>(presetId: string, work: () => Promise<Outcome>): Promise<Outcome> {
    this.#awaitedId = presetId
    // Ignore a state that was read before this change
    this.#statusReads.cancel()
    return this.#runExclusive(() =>
      work().finally(() => {
        this.#awaitedId = ''
      }),
    )
  }

  /** Runs an operation after the current one. */
  #runExclusive<Outcome>(work: () => Promise<Outcome>): Promise<Outcome> {
    return this.#queue.run(async () => {
      this.#store.setBusy(true)
      this.#onChange()
      try {
        return await work()
      } finally {
        this.#store.setBusy(false)
        this.#onChange()
      }
    })
  }

  #lockPanel(): string {
    const message = i18n.t('cp.coLoading')
    return this.#cp.lockInteractions({ reason: 'color-overlay-trigger', durationMs: 40_000, message, silent: true })
  }

  #coolDown(): void {
    this.#cooldownUntil = Date.now() + cooldownMs
    setTimeout(() => {
      this.#cooldownUntil = 0
      this.#onChange()
    }, cooldownMs)
  }

  async #addColor(): Promise<void> {
    const preset = await askForColor()
    if (preset) await this.#save(() => apiService.cpCoSaveCustom(preset))
  }

  async #addCapture(): Promise<void> {
    const preset = await askForCapture()
    if (preset) await this.#save(() => apiService.cpCoSaveWindow(preset))
  }

  #save(save: () => Promise<Answer>): Promise<void> {
    return this.#change(save, i18n.t('cp.coSaveFailed'), () => showSuccess(i18n.t('cp.coSaved')))
  }

  async #delete({ id, name }: ColorOverlayPreset): Promise<void> {
    const message = i18n.t('cp.coDeleteConfirm', { name })
    if (!(await cpUtils.showConfirmDialog(i18n, i18n.t('cp.coDelete'), message, i18n.t('cp.delete'), 'destroys')))
      return
    const remove = () => (id.startsWith('win_') ? apiService.cpCoDeleteWindow(id) : apiService.cpCoDeleteCustom(id))
    await this.#change(remove, i18n.t('cp.coDeleteFailed'), () => {
      if (this.#store.activePresetId === id) this.#store.setActivePresetId(null)
    })
  }

  /** Saves or deletes a preset. The panel then offers to reload the model; a click on a new preset reloads it, too. */
  async #change(ask: () => Promise<Answer>, failure: string, onSuccess: () => void): Promise<void> {
    const answer = await this.#runExclusive(async () => {
      const answer = await ask()
      if (!answer.success) return answer
      await this.#loadPresets()
      this.#store.setNeedsReload(true)
      onSuccess()
      return answer
    })
    if (answer.success) await this.#cp.refreshModelConfigReloadState({ notifyTabs: true })
    else showWarning(reasonOf(answer) || failure)
  }

  hasPendingWorkflowReload(): boolean {
    return this.#store.needsReload
  }

  listWorkflowResources(): readonly TabResource[] {
    const { presets, needsReload } = this.#store
    return presets.map(preset => overlayResource(preset, needsReload))
  }

  getWorkflowExecutionStrategy(resource: TabResource): WorkflowExecutionStrategy {
    return overlayStrategy(resource, this.#store.needsReload)
  }

  view(): TemplateResult {
    const { presets, activePresetId } = this.#store
    return overlayView({
      presets,
      failure: this.#failure,
      activePresetId,
      isOpen: this.#isOpen,
      awaitedId: this.#awaitedId,
      isBusy: this.#store.busy,
      cooldownSeconds: Math.ceil(Math.max(0, this.#cooldownUntil - Date.now()) / 1000),
      reload: this.#cp.getModelConfigReloadState(),
      actions: this.#actions,
    })
  }

  readonly #actions: OverlayActions = {
    toggle: () => {
      this.#isOpen = !this.#isOpen
      this.#onChange()
      if (this.#isOpen) void this.refresh()
    },
    refresh: () => void this.refresh(),
    addColor: () => void this.#addColor(),
    addCapture: () => void this.#addCapture(),
    remove: preset => void this.#delete(preset),
    reload: () => void this.#runExclusive(() => this.#reloadNow()),
  }

  async #reloadNow(): Promise<void> {
    if (!(await mayApplyPending(this.#cp))) return
    if (await this.#reload({ reason: 'color-overlay-reload' })) showSuccess(i18n.t('cp.coReloadDone'))
  }
}

function failed(code: string, error: string): FailedOverlay {
  return { success: false, confirmed: false, code, error }
}
