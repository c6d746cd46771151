import { LatestWins } from '../../../../../shared/async/latest-wins.ts'
import { SingleFlight } from '../../../../../shared/async/single-flight.ts'
import { isRecord } from '../../../../../shared/records.ts'
import { failure, isConnectionLost, type Refused, type Result } from '../../../../../shared/results.ts'
import type { BackgroundEntry } from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { retryUntilAnswered } from '../../../services/late-answer.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { warnOfVts } from '../../../stage/vts-warning.ts'
import { openToast, showSuccess, showWarning } from '../../../utils/toast.ts'
import { askBeforeRestart } from '../live/ask-before-restart.ts'
import { restartsVts } from '../live/reload-status-rules.ts'
import { waitForVtsModelReady } from '../live/vts-ready.ts'
import type { Panel } from '../panel.ts'
import type { ApplyMode, ModelConfigReloadStatus } from '../reload-status.ts'
import { isReady } from './find-background.ts'

export interface SwitchParts {
  readonly cp: Pick<Panel, 'refreshModelConfigReloadState' | 'applyUnifiedModelConfigReload'>
  /** Returns a background with its state from the newest status. */
  readonly find: (id: string) => BackgroundEntry | null
  readonly readAgain: () => Promise<void>
  /** Called when `loadingId` or `isSettingUp` changes. */
  readonly onChange: () => void
}

export interface SwitchOptions {
  /** Shows a message only after a failure. */
  readonly silent?: boolean
}

/** Undefined when the user has chosen another background meanwhile. */
export type Switched = Result | undefined

/**
 * Switches backgrounds by the model's hotkeys. A background without one gets it first, which needs a reload of the
 * model, or a restart if VTube Studio doesn't know the file. After several clicks only the last background is shown.
 */
export class BackgroundSwitch {
  readonly #parts: SwitchParts
  readonly #setup = new SingleFlight<boolean>()
  readonly #switches = new LatestWins<string, Switched>({
    run: id => this.#switch(id),
    superseded: () => undefined,
  })
  #requested: { readonly id: string; readonly isSilent: boolean; readonly done: Promise<Switched> } | null = null

  constructor(parts: SwitchParts) {
    this.#parts = parts
  }

  get isSettingUp(): boolean {
    return this.#setup.running
  }

  /** Id of the clicked background until it is on stage. Null when it needs no setup. */
  get loadingId(): string | null {
    const background = this.#requested && this.#parts.find(this.#requested.id)
    return background && (this.isSettingUp || !isReady(background)) ? background.nameNoExt : null
  }

  /** Switches to a background. After a failure, the user has already seen the reason. */
  switchTo(id: string, { silent = false }: SwitchOptions = {}): Promise<Switched> {
    if (this.#requested?.id === id) return this.#requested.done
    const requested = { id, isSilent: silent, done: this.#switches.submit(id) }
    this.#requested = requested
    this.#parts.onChange()
    return requested.done.finally(() => {
      if (this.#requested === requested) this.#requested = null
      this.#parts.onChange()
    })
  }

  async #switch(id: string): Promise<Switched> {
    try {
      await this.#setup.current
      const known = this.#parts.find(id)
      if (this.#isSuperseded(id)) return undefined
      if (!known) return { success: false }
      const status = await this.#parts.cp.refreshModelConfigReloadState({ notifyTabs: true })
      if (await this.#isGone(known, status)) return showMissingFile(known)
      const background = this.#parts.find(id)
      if (background && isReady(background)) return await this.#pressHotkey(background, id, true)
      if (!status.success) return warn(status, i18n.t('cp.bgSetupFailed'))
      if (restartsVts(status) && !(await askBeforeRestart('newBackground'))) return { success: false }
      return await this.setUpAndShow(id, false)
    } catch (error) {
      console.error('[CP-BG]', error)
      return warn(failure(error))
    }
  }

  /**
   * Whether the background's file was deleted, so that its hotkey has no effect. Reads the list again, since the status
   * may leave out backgrounds that need no setup.
   */
  async #isGone(background: BackgroundEntry, { success, domains }: ModelConfigReloadStatus): Promise<boolean> {
    const { nameNoExt, fileName } = background
    if (!success || domains.backgrounds.items.some(({ file }) => file === fileName)) return false
    await this.#parts.readAgain()
    return this.#parts.find(nameNoExt)?.fileName !== fileName
  }

  #isSuperseded(id: string): boolean {
    return this.#requested !== null && this.#requested.id !== id
  }

  async setUpAndShow(id: string, isForced: boolean): Promise<Switched> {
    const isSetUp = await this.setUp(isForced ? [id] : [])
    if (this.#isSuperseded(id)) return undefined
    if (!isSetUp) return { success: false }
    const background = this.#parts.find(id)
    if (background && isReady(background)) return this.#pressHotkey(background, id, !isForced)
    return warn({ success: false }, i18n.t('cp.bgNeedSetup'))
  }

  /** Presses the background's hotkey. If VTube Studio doesn't know the file, offers one restart. */
  async #pressHotkey(background: BackgroundEntry, id: string, mayRestart: boolean): Promise<Switched> {
    // The hotkey can be pressed again without harm: it never turns the background off
    const answer = await retryUntilAnswered(() => apiService.cpTriggerHotkey(background.hotkeyID))
    if (answer.success) {
      if (!this.#requested?.isSilent) showSuccess(i18n.t('cp.bgSwitched'), 'stage')
      return answer
    }
    if (isConnectionLost(answer)) {
      warnOfVts(reasonOf(answer) || i18n.t('cp.backgrounds.notConnected'))
      return answer
    }
    const status = await this.#parts.cp.refreshModelConfigReloadState({ notifyTabs: true })
    if (await this.#isGone(background, status)) return showMissingFile(background)
    if (!mayRestart || !mayLackFile(answer) || !(await askBeforeRestart('newBackground'))) {
      return warn(answer, i18n.t('cp.bgFailed'))
    }
    console.warn('[CP-BG] trigger failed, VTS restarts:', answer.error)
    const closeToast = openToast(i18n.t('cp.backgrounds.restartsForNew'), 'warning')
    return this.setUpAndShow(id, true).finally(closeToast)
  }

  /**
   * Adds hotkeys for all backgrounds and reloads the model. True if VTube Studio answers again afterwards.
   * `restartFor`: backgrounds that need a restart, whatever the status says.
   */
  setUp(restartFor: readonly string[] = []): Promise<boolean> {
    const setup = this.#setup.run(() => this.#apply(restartFor))
    this.#parts.onChange()
    return setup.finally(() => this.#parts.onChange())
  }

  async #apply(restartFor: readonly string[]): Promise<boolean> {
    const { cp, readAgain } = this.#parts
    const result = await cp.applyUnifiedModelConfigReload({
      reloadWait: 4.5,
      rerenderShell: true,
      rerenderActiveTab: false,
      notifyTabs: true,
      reason: 'backgrounds-setup-reload',
      ...(restartFor.length > 0 ? { payloadPatch: { force_background_restart_ids: restartFor } } : {}),
    })
    if (!result.success) {
      if (!result.cancelled) showWarning(reasonOf(result) || i18n.t('cp.bgSetupFailed'))
      return false
    }
    const { applyMode, reloadDone, restartDone } = result
    showSuccess(i18n.t(applyMode === 'restart' ? 'cp.backgrounds.restarted' : 'cp.bgSetupDone'))
    if (reloadDone || restartDone) {
      if (!(await isAnswering(applyMode))) return false
      await cp.refreshModelConfigReloadState({ notifyTabs: true })
    }
    await readAgain()
    return true
  }
}

/**
 * Whether VTube Studio may not know the file. Other errors, such as an open window in VTube Studio, don't need a
 * restart.
 */
function mayLackFile({ reason, data }: Refused): boolean {
  const errorID = isRecord(data) ? data.errorID : undefined
  return (errorID === undefined && !reason) || errorID === unknownHotkey || errorID === missingFile
}
const unknownHotkey = 202
const missingFile = 204

function showMissingFile({ nameNoExt }: BackgroundEntry): Result {
  return warn({ success: false }, i18n.t('cp.bgGone', { name: nameNoExt }))
}

/** Shows why a switch has failed, and returns the failure. */
function warn(failed: Result, fallback = ''): Result {
  showWarning(reasonOf(failed) || fallback)
  return failed
}

/** Waits until VTube Studio has loaded the model again. Shows a warning if it doesn't. */
async function isAnswering(applyMode: ApplyMode): Promise<boolean> {
  const isRestart = applyMode === 'restart'
  if (await waitForVtsModelReady(isRestart ? 60_000 : 20_000)) return true
  warnOfVts(i18n.t(isRestart ? 'cp.backgrounds.silentAfterRestart' : 'cp.backgrounds.silentAfterReload'))
  return false
}
