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
import type { Panel } from '../../panel.ts'
import type { ModelConfigReloadStatus } from '../../reload-status.ts'
import type { TabResource, WorkflowExecutionStrategy } from '../../resource.ts'
import { bringOverlay, type MissedOverlay, type OverlayOptions, type ShownOverlay, stateIn } from './bring-overlay.ts'
import { askForCapture } from './capture-dialog.ts'
import { coLightStore } from './co-light-store.ts'
import { askForColor } from './color-dialog.ts'
import { overlayResource, overlayStrategy } from './overlay-resources.ts'
import { shows } from './overlay-state.ts'
import { type OverlayHands, overlayView } from './overlay-view.ts'

const off = 'builtin_off'
/** After a success: VTube Studio is slow to take the next light. */
const cooldownMs = 1200

export type ColorOverlayTriggerResult = ShownOverlay | MissedOverlay

/** The light of a colour, a screen or a window on the model. It stands above the presets of the effects. */
export class CPColorOverlayPanel {
  readonly #cp: Panel
  readonly #onChange: () => void
  readonly #store = coLightStore
  readonly #work = new ExclusiveGate()
  readonly #looks = new Generation()
  #isOpen = false
  /** The preset that VTube Studio is being asked for. */
  #awaitedId = ''
  #cooldownUntil = 0

  constructor(cp: Panel, onChange: () => void) {
    this.#cp = cp
    this.#onChange = onChange
  }

  // What VTube Studio shows and what the backend keeps

  async refresh(): Promise<void> {
    await this.#loadPresets()
    await this.follow()
    await this.#cp.refreshModelConfigReloadState({ notifyTabs: true })
    this.#onChange()
  }

  /** The user can switch the overlay in VTube Studio, too. Without an answer the last one stands. */
  async follow(): Promise<void> {
    if (this.#awaitedId) return
    const look = this.#looks.begin()
    const overlay = stateIn(await apiService.cpCoStatus())
    if (!overlay || !look.current) return
    const { presets, activePresetId } = this.#store
    // Several can look the same: the chosen one stands while it fits
    const chosen = presets.filter(({ id }) => id === activePresetId)
    const shown = overlay.active ? [...chosen, ...presets].find(preset => shows(overlay, preset)) : null
    const isOff = !overlay.active || shown?.id === off
    this.#store.setActivePresetId(isOff ? off : (shown?.id ?? null))
    this.#onChange()
    void tellSceneLighting(!isOff, `color-overlay-refresh-${isOff ? 'off' : 'on'}`)
  }

  /** Its light is gone with it. */
  onVtsLost(): void {
    this.#looks.cancel()
    this.#store.setActivePresetId(null)
    this.#onChange()
  }

  /** A failure leaves the last list. */
  async #loadPresets(): Promise<void> {
    const answer = await apiService.cpCoListPresets()
    if (answer.success) this.#store.setPresets(answer.all)
  }

  onModelConfigReloadStatusChanged(status: ModelConfigReloadStatus | null): void {
    this.#store.setNeedsReload(status?.summary.needsApply)
    this.#onChange()
  }

  // Switching

  /** For workflows, key bindings and the clean-up before them. Succeeds once VTube Studio shows the preset. */
  async triggerColorOverlayForWorkflow(
    presetId: string,
    options: OverlayOptions = {},
  ): Promise<ColorOverlayTriggerResult> {
    if (this.#work.pending > 0) return failed('CO_TRIGGER_BUSY', '光效正在处理中，请稍候')
    return this.#trigger(presetId, () => this.#bring(presetId, options))
  }

  async press(presetId: string): Promise<void> {
    if (this.#work.pending > 0 || Date.now() < this.#cooldownUntil) {
      // That card shows it by itself
      if (presetId !== (this.#awaitedId || this.#store.activePresetId)) showWarning(i18n.t('cp.coAtWork'), 'stage')
      return
    }
    await this.#trigger(presetId, async () => {
      if (!(await this.#loadHotkeys())) return
      const lock = this.#store.activePresetId === presetId ? null : this.#lockPanel()
      const outcome = await this.#bring(presetId, {})
      if (lock) this.#cp.clearInteractionLock(lock)
      if (!outcome.success) return showToast(reasonOf(outcome) || i18n.t('cp.coFailed'), 'error', 30_000)
      this.#coolDown()
      showSuccess(i18n.t(presetId === off ? 'cp.coTurnedOff' : 'cp.coApplied'), 'stage')
    })
  }

  async #bring(presetId: string, options: OverlayOptions): Promise<ColorOverlayTriggerResult> {
    // A live preset may have brought it along before anybody looked in here
    if (!this.#store.findPreset(presetId)) await this.#loadPresets()
    const preset = this.#store.findPreset(presetId)
    if (!preset) return failed('CO_PRESET_NOT_FOUND', `未找到光效预设: ${presetId}`)
    const outcome = await bringOverlay(preset, options)
    if (!outcome.success) return outcome
    this.#store.setActivePresetId(presetId)
    this.#store.setNeedsReload(false)
    this.#onChange()
    await tellSceneLighting(preset.on, 'color-overlay-workflow-confirmed', true)
    return outcome
  }

  /** Presets reach VTube Studio as hotkeys in the model's file. False when the model could not be loaded with them. */
  async #loadHotkeys(): Promise<boolean> {
    const known = this.#cp.getModelConfigReloadState()
    const mayWait = this.#store.needsReload || known.summary.needsApply
    const status = mayWait ? await this.#cp.refreshModelConfigReloadState({ notifyTabs: true }) : known
    if (!status.domains.colorOverlay.needsReload) return true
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
    // What one has seen by then is out of date
    this.#looks.cancel()
    return this.#alone(() =>
      work().finally(() => {
        this.#awaitedId = ''
      }),
    )
  }

  /** What the user wants kept or deleted waits for its turn. */
  #alone<Outcome>(work: () => Promise<Outcome>): Promise<Outcome> {
    return this.#work.run(async () => {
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

  // Presets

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

  /** The banner then offers to load the model with it. Whoever clicks on the new card at once need not wait for that. */
  async #change(ask: () => Promise<Answer>, failure: string, onSuccess: () => void): Promise<void> {
    const answer = await this.#alone(async () => {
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

  // What workflows know of the presets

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

  // Drawing

  view(): TemplateResult {
    const { presets, activePresetId } = this.#store
    return overlayView({
      presets,
      activePresetId,
      isOpen: this.#isOpen,
      awaitedId: this.#awaitedId,
      isBusy: this.#store.busy,
      cooldownSeconds: Math.ceil(Math.max(0, this.#cooldownUntil - Date.now()) / 1000),
      reload: this.#cp.getModelConfigReloadState(),
      hands: this.#hands,
    })
  }

  readonly #hands: OverlayHands = {
    toggle: () => {
      this.#isOpen = !this.#isOpen
      this.#onChange()
      if (this.#isOpen) void this.refresh()
    },
    refresh: () => void this.refresh(),
    addColor: () => void this.#addColor(),
    addCapture: () => void this.#addCapture(),
    remove: preset => void this.#delete(preset),
    reload: () => void this.#alone(() => this.#reloadNow()),
  }

  async #reloadNow(): Promise<void> {
    if (await this.#reload({ reason: 'color-overlay-reload' })) showSuccess(i18n.t('cp.coReloadDone'))
  }
}

function failed(code: string, error: string): MissedOverlay {
  return { success: false, confirmed: false, code, error }
}

/** Under a coloured light the model's own colours are mixed anew; the live bridge does it where the light has changed. */
function tellSceneLighting(sceneLightingActive: boolean, reason: string, force = false): Promise<Answer> {
  return apiService.cpModelStyleReapply({ reason, sceneLightingActive, force })
}
