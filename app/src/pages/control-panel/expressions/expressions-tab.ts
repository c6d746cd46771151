/*
 * Shows the loaded model's hotkeys as cards and folders, and passes what the user does with them
 * to two helpers. `ExpressionState` presses hotkeys and knows which expressions are on;
 * `KeyChanges` holds changed keys until the model is reloaded. The cards are drawn from
 * `cp.hotkeys`, a list that belongs to the panel and may be read again at any time. Code that
 * waits between steps therefore keeps hotkey IDs and looks up the record again before using it.
 * Folders are stored for each model under `folderKey()`, which also serves to notice that another
 * model was loaded.
 */
import { html, type TemplateResult } from 'lit-html'
import { delay } from '../../../../../shared/async/time-limit.ts'
import { isLauncherHotkeyID } from '../../../../../shared/launcher-hotkeys.ts'
import { textOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { Answer, Result } from '../../../../../shared/results.ts'
import type { DeactivatedExpressions } from '../../../../bridge/control-panel.ts'
import { emptyState } from '../../../components/empty-state.ts'
import { showWarning } from '../../../utils/toast.ts'
import type { CardSection } from '../cards/card.ts'
import { cardResource, folderResource } from '../cards/card-resources.ts'
import type { CardView } from '../cards/card-rows.ts'
import { type CardActions, CPCardTab } from '../cards/card-tab.ts'
import { flashCards } from '../cards/flash.ts'
import { folderCard } from '../cards/folder-card.ts'
import { folderTexts } from '../cards/folder-texts.ts'
import { CPFolderStore, type Folder } from '../folder-store.ts'
import type { HotkeyRecord, Panel } from '../panel.ts'
import type { ModelConfigReloadStatus } from '../reload-status.ts'
import type { TabResource, WorkflowExecutionStrategy } from '../resource.ts'
import { vtsEngine } from '../settings/vts-engine.ts'
import { type ResourceConfig, recordAsConfig } from '../share/resource-configs.ts'
import { askForResources, type ChosenResources } from '../share/tab-export.ts'
import { cardKinds } from '../tab-definitions.ts'
import { cpUserData } from '../user-data.ts'
import { expressionCard, nameOfHotkey } from './expression-cards.ts'
import { ExpressionState } from './expression-state.ts'
import { expressionStrategy } from './expression-strategy.ts'
import { expressionsToolbar } from './expressions-toolbar.ts'
import { KeyChanges } from './key-changes.ts'
import { launcherHotkeySection } from './launcher-hotkey-section.ts'
import type { KeyUpdates } from './staged-keys.ts'

/**
 * Adds the tab to the panel's type by declaration merging. It has no effect at run time.
 */
declare module '../panel.ts' {
  interface PanelTabs {
    expressions: CPExpressionsTab
  }
}

/**
 * The spread comes first, so the entries below it replace shared folder texts of the same name.
 */
const texts = {
  ...folderTexts,
  enableTrigger: 'cp.expressions.enableFolderTrigger',
  disableTrigger: 'cp.expressions.disableFolderTrigger',
  open: 'cp.expressions.openFolder',
  createTitle: 'cp.expressions.newFolderTitle',
  createDefault: 'cp.expressions.newFolderDefault',
  duplicate: 'cp.expressions.folderDuplicate',
  duplicateRename: 'cp.expressions.folderDuplicate',
  rename: 'cp.expressions.renameFolderTitle',
  delete: 'cp.expressions.deleteFolderTitle',
  deleteMessage: 'cp.expressions.deleteFolderMessage',
}

/** The tab with the loaded model's hotkeys. Each model has its own folders. */
export class CPExpressionsTab extends CPCardTab<HotkeyRecord> {
  readonly #state: ExpressionState
  readonly #keys: KeyChanges

  constructor(cp: Panel) {
    const folderStore = new CPFolderStore('expressions', { modelScoped: true })
    super(cp, { kind: cardKinds.expressions, folderStore, folderTexts: texts })
    // The workflow tab depends on the same state, so it is told along with the redraw. It may not
    // exist, hence the `?.`.
    this.#state = new ExpressionState(cp, () => {
      this.redraw()
      cp.getTab('workflow')?.onStageChanged()
    })
    this.#keys = new KeyChanges(this)
  }

  override onActivate(): void {
    this._startPolling()
  }

  /** Stops polling, except when the workflow tab opens, which needs the state, too. */
  override onDeactivate(): void {
    // This relies on `currentTab` already naming the tab that opens, not the one that closes.
    if (this.cp.currentTab !== 'workflow') this._stopPolling()
  }

  override destroy(): void {
    // Unlike `onDeactivate`, this makes no exception for the workflow tab.
    this._stopPolling()
  }

  override onModelChanged(): void {
    // The old keys are not put back on the cards here, since the pending changes belonged to the
    // former model. The user gets a warning only if some were pending.
    this.#keys.dropForNewModel()
  }

  override onDataRefreshed(): void {
    this.redraw()
  }

  override onVtsLost(): void {
    this.redraw()
  }

  _startPolling(): void {
    this.#state.startPolling()
  }

  _stopPolling(): void {
    this.#state.stopPolling()
  }

  /** Does nothing: the panel reads the hotkeys together with the model. */
  async readList(): Promise<void> {}

  override exportConfig(resource: TabResource): ResourceConfig | null {
    return resource.type === 'expression' ? recordAsConfig('expressions', resource) : null
  }

  /** Presses a hotkey, which turns its expression on or off. */
  async triggerHotkey(hotkeyId: string, card: HTMLElement | null = null): Promise<void> {
    if (!hotkeyId) return
    // The press starts before the card flashes and is awaited after it, so the flash doesn't wait
    // for the answer.
    const triggered = this.#state.trigger(hotkeyId)
    if (card) flashCards(this.getContainer(), 'hotkeyId', hotkeyId, 400)
    await triggered
  }

  /** Presses a hotkey for a workflow. Shows no message after a failure. */
  triggerHotkeyForWorkflow(hotkeyId: string): Promise<Result> {
    return this.#state.toggle(hotkeyId)
  }

  /** Reads which expressions are on. False if that fails. */
  catchUp(): Promise<boolean> {
    return this.#state.catchUp()
  }

  deactivateAllExpressions(): Promise<void> {
    return this.#state.turnAllOff()
  }

  /** Turns all expressions off, and stops folders that are turning some on. Shows no message. */
  endExpressions(): Promise<Answer<DeactivatedExpressions>> {
    return this.#state.deactivateAll()
  }

  protected clickCard(id: string, card: HTMLElement): Promise<void> {
    return this.triggerHotkey(id, card)
  }

  protected override clickFolder(folderId: string): Promise<void> {
    return this.runFolder(folderId)
  }

  /** Turns on all expressions of a folder, or all off if all are on. If clicks don't run the folder, opens it. */
  async runFolder(folderId: string): Promise<void> {
    const folder = this._folderStore.getFolder(this.folderKey(), folderId)
    if (!folder) return
    // Only an explicit `false` turns a click into opening the folder; a folder without the setting
    // runs.
    if (folder.triggerEnabled === false) return this.openFolder(folderId)
    // The state must be fresh: the same press turns an expression on or off, so acting on an old
    // state could do the opposite of what was asked.
    if (!(await this.#state.catchUp())) return showWarning(this.t('cp.expressions.unknownState'))
    // A mixed folder gives null and is thus turned on. With three members of which two are on,
    // `turnsOn` is true, the two are skipped as `active === turnsOn`, and only the third is
    // pressed. A second click then finds all on and presses all three to turn them off.
    const turnsOn = this.#areOn(folderId) !== true
    await this.pressFolder(folderId, turnsOn, ({ hotkeyID, active }) =>
      active === turnsOn ? undefined : this.triggerHotkey(hotkeyID),
    )
  }

  /** Returns the hotkeys of a folder. Empty if clicks don't run the folder. */
  runnableHotkeysOf(folderId: string): readonly HotkeyRecord[] {
    const folder = this._folderStore.getFolder(this.folderKey(), folderId)
    if (!folder || folder.triggerEnabled === false) return []
    // Members that the loaded model's list doesn't contain are left out, as `flatMap` drops the
    // empty array.
    return this.getFolderMembers(folderId).flatMap(id => this.#find(id) ?? [])
  }

  /**
   * Calls `press` for each hotkey of a folder, until another model is loaded or all expressions are turned off.
   * `turnsOn`: VTube Studio misses expressions that are turned on without a pause.
   */
  async pressFolder(
    folderId: string,
    turnsOn: boolean,
    press: (hotkey: HotkeyRecord) => Promise<unknown> | undefined,
  ): Promise<void> {
    flashCards(this.getContainer(), 'folderId', folderId, 420)
    const model = this.folderKey()
    // Remembered before the first press, so that the loop can tell by a changed count that all
    // expressions were turned off in the meantime.
    const { clearCount } = this.#state
    for (const id of this.getFolderMembers(folderId)) {
      // Checked again before each member, because both can change during the waits below. Without
      // it, the rest of the folder would turn expressions on again after the user has ended them,
      // or go on with another model loaded. A press that is already under way is not interrupted.
      if (this.folderKey() !== model || this.#state.clearCount !== clearCount) return
      // The list may have been read again since the last press
      const hotkey = this.#find(id)
      if (hotkey) await press(hotkey)
      // The pause also follows members that were skipped, and the last one. The interval is read
      // anew each time.
      if (turnsOn) await delay(vtsEngine.getInterval())
    }
  }

  /** Whether all members of a folder are on. Null if only some are, or if there are none. */
  #areOn(folderId: string): boolean | null {
    // The set keeps each state once: on, on gives {true} and so true; off, off gives {false} and
    // so false; on, off has size 2 and gives null, as does the empty set. Members that are not
    // found or have no known state don't count. `??` is needed here, since `||` would drop `false`
    // as well.
    const states = new Set(this.getFolderMembers(folderId).flatMap(id => this.#find(id)?.active ?? []))
    return states.size === 1 ? states.has(true) : null
  }

  #find(id: string): HotkeyRecord | undefined {
    return this.cp.hotkeys.find(({ hotkeyID }) => hotkeyID === id)
  }

  /**
   * The chosen keys are only staged and shown on the card; the model gets them with `apply`.
   */
  showEditKeysDialog(hotkeyId: string): Promise<void> {
    return this.#keys.edit(hotkeyId)
  }

  /**
   * Once the user has confirmed and the keys are cleared, they are staged as empty, so the bar for
   * pending changes offers the reload that this still needs.
   */
  clearAllTriggers(): Promise<void> {
    return this.#keys.clearAll()
  }

  override getModelConfigReloadPayload(): UnknownRecord {
    return { expression_updates: this.getPendingWorkflowReloadUpdates() }
  }

  getPendingWorkflowReloadUpdates(): KeyUpdates {
    return this.#keys.updates
  }

  hasPendingWorkflowReload(): boolean {
    return !this.#keys.isEmpty
  }

  /** Drops pending keys after a reload. `applied`: the keys that the model has now; keys chosen later stay pending. */
  clearPendingWorkflowReloadState({
    rerender = true,
    applied,
  }: {
    readonly rerender?: boolean
    readonly applied?: unknown
  } = {}): void {
    // `drop` clears all pending keys if `applied` is not a record, so leaving it out means that
    // nothing stays pending.
    this.#keys.drop(applied)
    if (rerender) this.redraw()
  }

  override onModelConfigReloadStatusChanged(status: ModelConfigReloadStatus | null): void {
    if (status) this.#keys.dropForOtherModel(status)
    // The text of the bar depends on the status, so it is drawn again while keys are pending. If
    // the line above has dropped them, that call has already redrawn the tab.
    if (!this.#keys.isEmpty) this.redraw()
  }

  /**
   * The names under `tab` match the `data-cp-action` attributes of the toolbar and of the bar for
   * pending keys. The entries must stay functions: this field is set before the constructor
   * assigns `#keys`, so reading it directly would give undefined.
   */
  protected readonly actions: CardActions = {
    tab: {
      'deactivate-all': () => this.deactivateAllExpressions(),
      'clear-all-triggers': () => this.clearAllTriggers(),
      'apply-keys': () => this.#keys.apply(),
      'cancel-keys': () => this.#keys.cancel(),
    },
    card: {
      'edit-keys': id => this.showEditKeysDialog(id),
      'edit-alias': id => this.showEditAliasDialog(id),
    },
  }

  async showEditAliasDialog(hotkeyId: string): Promise<void> {
    const hotkey = this.#find(hotkeyId)
    if (hotkey) await this.askForAlias(hotkeyId, this.t('cp.editAliasTitle'), nameOfHotkey(hotkey))
  }

  protected allCards(): readonly HotkeyRecord[] {
    return this.cp.hotkeys
  }

  protected resourceOf(hotkey: HotkeyRecord): TabResource {
    const { hotkeyID } = hotkey
    return { ...cardResource(cardKinds.expressions, hotkeyID, nameOfHotkey(hotkey), hotkey), hotkeyId: hotkeyID }
  }

  protected override folderResource(folder: Folder): TabResource {
    return { ...folderResource(cardKinds.expressions, folder), canTrigger: folder.triggerEnabled === true }
  }

  override _showShareSelectionDialog(
    _tabId: string,
    resources: readonly TabResource[],
  ): Promise<ChosenResources | null> {
    return askForResources(this.cp, resources, ({ id }) => !isLauncherHotkeyID(id))
  }

  override getWorkflowExecutionStrategy(resource: TabResource): WorkflowExecutionStrategy | null {
    return expressionStrategy(resource)
  }

  protected view(): TemplateResult {
    const { hotkeys } = this.cp
    // This also leaves out the toolbar and the bar.
    if (hotkeys.length === 0) return emptyState({ icon: 'drama', message: this.t('cp.noExpressions') })
    return html`
      ${expressionsToolbar(this)}
      ${this.#keys.bar()}
      ${this.#grid(cpUserData.sortItems('expressions', hotkeys, this.idOf))}
    `
  }

  /**
   * Returns the cards: first the model's own hotkeys, last those that the launcher has added, unless they are
   * favourites.
   */
  #grid(hotkeys: readonly HotkeyRecord[]): TemplateResult {
    const isLast = ({ hotkeyID: id }: HotkeyRecord) =>
      isLauncherHotkeyID(id) && !cpUserData.isFavorite('expressions', id)
    // The ID is compared with the folders that exist, so one left over from a folder that is gone
    // counts as no open folder.
    const isOpen = this.getFolders().some(({ id }) => id === this._activeFolderId)
    // Inside an open folder, launcher hotkeys stay among the other cards and get no section of
    // their own.
    if (isOpen || !hotkeys.some(isLast)) return this.cardGrid({ cards: hotkeys })
    const own = hotkeys.filter(isLast).map(hotkey => this.cardAt(hotkey, { section: 'assets', folders: [] }))
    // `isEmpty` is set by hand because `cards` can be empty while the section below has some,
    // namely if the model has only launcher hotkeys.
    return this.cardGrid({
      cards: hotkeys.filter(hotkey => !isLast(hotkey)),
      isEmpty: false,
      below: launcherHotkeySection(own, this.rows),
    })
  }

  protected idOf(hotkey: HotkeyRecord): string {
    return hotkey.hotkeyID
  }

  protected cardAt(hotkey: HotkeyRecord, section: CardSection): CardView {
    // Pending keys take precedence over those in the record.
    return expressionCard(hotkey, section, this.#keys.keysOf(hotkey))
  }

  protected folderCard(folder: Folder): TemplateResult {
    const areOn = this.#areOn(folder.id)
    const count = this.getFolderMembers(folder.id).length
    // The same rule as in `runFolder`, so that the card's hint agrees with what a click does.
    const runs = folder.triggerEnabled !== false
    return folderCard(cardKinds.expressions, {
      folder,
      texts,
      lines: [
        this.t('cp.expressions.expressionCount', '', { count }),
        this.t(runs ? 'cp.expressions.clickToTrigger' : 'cp.expressions.folderOnly'),
      ],
      canRun: true,
      members: areOn === null ? null : { areOn, title: this.t(areOn ? allOn : allOff) },
    })
  }

  protected override folderKey(): string {
    const model = this.cp.modelInfo
    // `||` rather than `??`, so that an empty string is passed over, too: with modelID '' and
    // modelName 'Cat' the key is 'Cat'. Folders are found by this key, so another order of the
    // fallbacks could hide folders that were saved before.
    return model?.modelID || model?.modelName || textOf(model?.vtsModelName) || '__none__'
  }
}

/**
 * These can stand below the class because they are read only when a folder card is drawn, after
 * the module has run.
 */
const allOn = 'cp.expressions.folderAllActive'
const allOff = 'cp.expressions.folderAllInactive'
