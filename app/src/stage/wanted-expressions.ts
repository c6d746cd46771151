import type { Result } from '../../../shared/results.ts'
import type { HotkeyRecord, Panel } from '../pages/control-panel/panel.ts'

/** Milliseconds between two requests for the current expressions. */
const refreshPauseMs = 500

/**
 * Remembers which expressions a show wants to be on. Their hotkeys only toggle: after a hotkey that failed, all later
 * ones would switch the expression the wrong way round.
 */
export class WantedExpressions {
  readonly #panel: Panel
  /** The keys are expression files. */
  readonly #wanted = new Map<string, boolean>()
  /** Hotkeys that VTube Studio has not answered yet, by expression file. */
  readonly #pendingHotkeys = new Map<string, Promise<Result | undefined>>()
  /** The model of the wanted expressions. Other models can have expressions with the same file names. */
  #modelID: string | undefined
  #refreshedAt = Number.NEGATIVE_INFINITY

  constructor(panel: Panel) {
    this.#panel = panel
  }

  /** Takes the current expressions as wanted. Call this when a show begins and after it has loaded another model. */
  readCurrent(): void {
    this.#wanted.clear()
    this.#modelID = this.#panel.modelInfo?.modelID
    for (const { file, active } of this.#panel.hotkeys) if (file) this.#wanted.set(file, active)
  }

  /** Forgets the wanted state of expressions that the show has changed by other means, such as a camera. */
  forget(files: readonly string[]): void {
    for (const file of files) this.#wanted.delete(file)
  }

  /** Asks VTube Studio for the current expressions, so that the next step needn't wait for the answer. */
  look(): void {
    const now = performance.now()
    if (now - this.#refreshedAt < refreshPauseMs) return
    this.#refreshedAt = now
    void this.#panel.getTab('expressions')?.catchUp()
  }

  /** Inverts the wanted state of an expression, and sends its hotkey unless VTube Studio already shows that state. */
  toggle(hotkeyID: string): Promise<Result | undefined> {
    const hotkey = this.#find(hotkeyID)
    if (!hotkey?.staysOn) return this.#sendHotkey(hotkeyID, hotkey)
    const { file } = hotkey
    this.#followModel()
    this.#wanted.set(file, !this.#isWanted(hotkey))
    const pressing =
      this.#pendingHotkeys.get(file) ?? this.#applyWanted(hotkey).finally(() => this.#pendingHotkeys.delete(file))
    this.#pendingHotkeys.set(file, pressing)
    return pressing
  }

  /** Wants all expressions of a folder on, or off if all of them are on. Returns true for on. */
  toggleAll(hotkeyIDs: readonly string[]): boolean {
    const hotkeys = hotkeyIDs.flatMap(id => this.#find(id) ?? [])
    this.#followModel()
    const turnsOn = !hotkeys.every(hotkey => this.#isWanted(hotkey))
    for (const { file, staysOn } of hotkeys) if (staysOn) this.#wanted.set(file, turnsOn)
    return turnsOn
  }

  #followModel(): void {
    const modelID = this.#panel.modelInfo?.modelID
    // While a model is loaded anew, there is none
    if (modelID && modelID !== this.#modelID) this.readCurrent()
  }

  /** Sends the hotkey until VTube Studio shows the wanted state. Undefined if it was shown already. */
  async #applyWanted({ hotkeyID, file }: HotkeyRecord): Promise<Result | undefined> {
    for (;;) {
      const wanted = this.#wanted.get(file)
      const isThere = this.#find(hotkeyID)?.active === wanted
      const answer = isThere ? undefined : await this.#panel.getTab('expressions')?.triggerHotkeyForWorkflow(hotkeyID)
      const wantedNow = this.#wanted.get(file)
      // Forgotten meanwhile: another press would undo this one
      if (answer?.success === false || wantedNow === undefined || wantedNow === wanted) return answer
    }
  }

  async #sendHotkey(hotkeyID: string, hotkey: HotkeyRecord | undefined): Promise<Result | undefined> {
    const answer = await this.#panel.getTab('expressions')?.triggerHotkeyForWorkflow(hotkeyID)
    if (hotkey?.type === 'RemoveAllExpressions' && answer?.success) this.#wanted.clear()
    return answer
  }

  /** Expressions that VTube Studio turns off by itself have no wanted state, only the current one. */
  #isWanted({ file, active, staysOn }: HotkeyRecord): boolean {
    return (staysOn ? this.#wanted.get(file) : undefined) ?? active
  }

  #find(hotkeyID: string): HotkeyRecord | undefined {
    return this.#panel.hotkeys.find(hotkey => hotkey.hotkeyID === hotkeyID)
  }
}
