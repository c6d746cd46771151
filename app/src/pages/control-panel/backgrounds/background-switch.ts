import { LatestWins } from '../../../../../shared/async/latest-wins.ts'
import { SingleFlight } from '../../../../../shared/async/single-flight.ts'
import { isRecord } from '../../../../../shared/records.ts'
import { errorText, isConnectionLost, type Refused } from '../../../../../shared/results.ts'
import type { BackgroundEntry } from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { untilHeard } from '../../../services/late-answer.ts'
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
  /** As the newest status has it. */
  readonly find: (id: string) => BackgroundEntry | null
  readonly readAgain: () => Promise<void>
  /** Something else is being set up, or nothing. */
  readonly onChange: () => void
}

export interface SwitchOptions {
  /** Only a failure is told. */
  readonly silent?: boolean
}

/**
 * Switches by the hotkey that the model has for each background. One that has none yet is set up first, which takes a
 * reload of the model, or a restart when VTube Studio does not know the file. Of several clicks the last one counts.
 */
export class BackgroundSwitch {
  readonly #parts: SwitchParts
  readonly #setup = new SingleFlight<boolean>()
  readonly #switches = new LatestWins<string, void>({ run: id => this.#switch(id), superseded: () => {} })
  #wanted: { readonly id: string; readonly isSilent: boolean; readonly done: Promise<void> } | null = null

  constructor(parts: SwitchParts) {
    this.#parts = parts
  }

  get isSettingUp(): boolean {
    return this.#setup.running
  }

  /** The background that comes when the setup is through. */
  get awaitedId(): string | null {
    return this.isSettingUp ? (this.#wanted?.id ?? null) : null
  }

  /** Settles when it is done or has failed, which the user is told. */
  switchTo(id: string, { silent = false }: SwitchOptions = {}): Promise<void> {
    if (this.#wanted?.id === id) return this.#wanted.done
    const wanted = { id, isSilent: silent, done: this.#switches.submit(id) }
    this.#wanted = wanted
    this.#parts.onChange()
    return wanted.done.then(() => {
      if (this.#wanted === wanted) this.#wanted = null
      this.#parts.onChange()
    })
  }

  async #switch(id: string): Promise<void> {
    try {
      await this.#setup.current
      const known = this.#parts.find(id)
      if (this.#isOvertaken(id) || !known) return
      const status = await this.#parts.cp.refreshModelConfigReloadState({ notifyTabs: true })
      if (await this.#isGone(known, status)) return tellOfLoss(known)
      const background = this.#parts.find(id)
      if (background && isReady(background)) await this.#bring(background, id, true)
      else if (!restartsVts(status) || (await askBeforeRestart('newBackground'))) await this.setUpAndBring(id, false)
    } catch (error) {
      console.error('[CP-BG]', error)
      showWarning(errorText(error))
    }
  }

  /**
   * Somebody has deleted the file, and what VTube Studio still has of it leads nowhere. A status may leave out what needs
   * nothing, so the list decides.
   */
  async #isGone(background: BackgroundEntry, { success, domains }: ModelConfigReloadStatus): Promise<boolean> {
    const { nameNoExt, fileName } = background
    if (!success || domains.backgrounds.items.some(({ file }) => file === fileName)) return false
    await this.#parts.readAgain()
    return this.#parts.find(nameNoExt)?.fileName !== fileName
  }

  #isOvertaken(id: string): boolean {
    return this.#wanted !== null && this.#wanted.id !== id
  }

  async setUpAndBring(id: string, isForced: boolean): Promise<void> {
    if (!(await this.setUp(isForced ? [id] : [])) || this.#isOvertaken(id)) return
    const background = this.#parts.find(id)
    if (background && isReady(background)) await this.#bring(background, id, !isForced)
    else showWarning(i18n.t('cp.bgNeedSetup'))
  }

  /** VTube Studio may not have noticed a new file, which a restart mends. One restart is enough to try. */
  async #bring(background: BackgroundEntry, id: string, mayRestart: boolean): Promise<void> {
    // Its key sets it, however often it is pressed
    const answer = await untilHeard(() => apiService.cpTriggerHotkey(background.hotkeyID))
    if (answer.success) {
      if (!this.#wanted?.isSilent) showSuccess(i18n.t('cp.bgSwitched'), 'stage')
      return
    }
    if (isConnectionLost(answer)) return warnOfVts(reasonOf(answer) || i18n.t('cp.backgrounds.notConnected'))
    const status = await this.#parts.cp.refreshModelConfigReloadState({ notifyTabs: true })
    if (await this.#isGone(background, status)) return tellOfLoss(background)
    if (!mayRestart || !isUnknown(answer) || !(await askBeforeRestart('newBackground'))) {
      return showWarning(reasonOf(answer) || i18n.t('cp.bgFailed'))
    }
    console.warn('[CP-BG] trigger failed, VTS restarts:', answer.error)
    const takeBack = openToast(i18n.t('cp.backgrounds.restartsForNew'), 'warning')
    await this.setUpAndBring(id, true).finally(takeBack)
  }

  /**
   * Writes the hotkeys of all backgrounds and has them loaded. True when VTube Studio answers again. `restartFor`:
   * backgrounds that need a restart, whatever the status says.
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

/** Whether VTube Studio may not have noticed the file. An open window of its own is nothing that a restart should mend. */
function isUnknown({ reason, data }: Refused): boolean {
  const errorID = isRecord(data) ? data.errorID : undefined
  return (errorID === undefined && !reason) || errorID === unknownHotkey || errorID === missingFile
}
const unknownHotkey = 202
const missingFile = 204

function tellOfLoss({ nameNoExt }: BackgroundEntry): void {
  showWarning(i18n.t('cp.bgGone', { name: nameNoExt }))
}

/** Waits until VTube Studio knows its model again. */
async function isAnswering(applyMode: ApplyMode): Promise<boolean> {
  const isRestart = applyMode === 'restart'
  if (await waitForVtsModelReady(isRestart ? 60_000 : 20_000)) return true
  warnOfVts(i18n.t(isRestart ? 'cp.backgrounds.silentAfterRestart' : 'cp.backgrounds.silentAfterReload'))
  return false
}
