/*
 * Shows VTube Studio's models as cards and loads the one that is clicked. Lists come in through a
 * `ListReader`, and `#applyList` stores them; the drawing methods then read the stored fields.
 * `_currentModelID` is written from three sides (lists, panel events and switches), so a slow list
 * must not overwrite a newer switch. `_switching` lets one load run at a time. After an import,
 * `NewModels` compares the lists from before and after it to decide whether the restart notice is
 * shown.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { type Answer, errorText, failure } from '../../../../../shared/results.ts'
import type {
  ImportedBundle,
  LoadedModel,
  ModelList,
  ModelOnStage,
  VtsModelEntry,
} from '../../../../bridge/control-panel.ts'
import { pageObjects } from '../../../js/page-objects.ts'
import { apiService } from '../../../services/api-service.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showSuccess, showToast, showWarning, showWork } from '../../../utils/toast.ts'
import { addCard, type CardSection } from '../cards/card.ts'
import { cardResource } from '../cards/card-resources.ts'
import type { CardView } from '../cards/card-rows.ts'
import { type CardActions, CPCardTab } from '../cards/card-tab.ts'
import { folderCard } from '../cards/folder-card.ts'
import { folderTexts } from '../cards/folder-texts.ts'
import { importAssets } from '../cards/import-assets.ts'
import { ListReader, type ReadingOptions } from '../cards/list-reader.ts'
import { failedList, loadingList } from '../cards/list-states.ts'
import * as cpUtils from '../cp-utils.ts'
import { CPFolderStore, type Folder } from '../folder-store.ts'
import type { Panel } from '../panel.ts'
import type { TabResource, WorkflowExecutionStrategy } from '../resource.ts'
import { maybeLaunchImportedEncryptedModels } from '../share/encrypted-models.ts'
import { askForModels, type ChosenResources } from '../share/tab-export.ts'
import { cardKinds } from '../tab-definitions.ts'
import { CPResourceCatalog } from '../user-data.ts'
import { hideModel, isHidden, unhideModels } from './hidden-models.ts'
import { modelCard } from './model-cards.ts'
import { modelStrategy } from './model-strategy.ts'
import { modelsToolbar } from './models-toolbar.ts'
import { NewModels } from './new-models.ts'

/**
 * Adds this tab to the panel's type, so that other code reaches it as `models` with its real
 * class.
 */
declare module '../panel.ts' {
  interface PanelTabs {
    models: CPModelsTab
  }
}

/**
 * The own message must come after the spread, or the general folder text would replace it.
 */
const texts = { ...folderTexts, deleteMessage: 'cp.models.deleteFolderConfirm' }

/** `skipped`: no model was loaded, because it is loaded already or because another one is loading. */
export type SwitchResult =
  | Answer<LoadedModel>
  | { readonly success: true; readonly skipped: true; readonly modelID: string }
  | { readonly success: false; readonly skipped: true; readonly reason: 'switching' }
  | { readonly success: false; readonly error: string }

/** The models that VTube Studio offers. Hiding, renaming and sorting them changes nothing in VTube Studio. */
export class CPModelsTab extends CPCardTab<VtsModelEntry> {
  /**
   * The array is replaced with each list and not changed in place, so a reference taken earlier
   * still holds the older list.
   */
  _models: readonly VtsModelEntry[] = []
  _currentModelID = ''
  /**
   * Set before the first `await` of a switch and cleared in its `finally`, so two quick calls
   * cannot both start a load.
   */
  _switching = false
  /**
   * Tells an empty list from no list yet. Once true, it stays true, also when a later reading
   * fails.
   */
  _hasFetched = false
  /**
   * Only a list that arrives clears this. After a failed reading it stays set, and the next
   * activation asks again.
   */
  _needsRefresh = true
  /**
   * Empty when no load is running, and also in the last part of a switch, when `_currentModelID`
   * already names the new model.
   */
  #loadingModelId = ''
  readonly #newModels = new NewModels(() => this.redraw())
  readonly #reader = new ListReader<ModelList>({
    request: () => this.#askForList(),
    onAnswer: list => this.#applyList(list),
    redraw: () => this.redraw(),
  })

  constructor(cp: Panel) {
    const folderStore = new CPFolderStore('models', { defaultTriggerEnabled: false })
    super(cp, { kind: cardKinds.models, folderStore, folderTexts: texts })
  }

  override render(container: HTMLElement): void {
    super.render(container)
    if (!this._hasFetched) void this._fetchModels()
  }

  override onActivate(): void {
    // This comes before the early return, so the reader knows that the user is looking even if a
    // reading is already under way.
    this.#reader.watch()
    if (this._fetchPromise) return
    if (this._needsRefresh || !this._hasFetched) void this._fetchModels({ force: true })
    else this.redraw()
  }

  override onDeactivate(): void {
    this.#reader.unwatch()
  }

  override onModelChanged(): void {
    // An empty ID is passed over like a missing one. If the panel knows no model, the last known
    // ID stays.
    this._currentModelID = this.cp._currentModelId || this.cp.modelInfo?.modelID || this._currentModelID
    this._needsRefresh = true
  }

  override onDataRefreshed(): void {
    const modelID = this.cp.modelInfo?.modelID
    if (modelID) this.showOnStage(modelID)
    // A tab that is not shown keeps its mark, and `onActivate` reads the list later.
    if (this._needsRefresh && this.isShown()) void this._fetchModels({ force: true, silent: true })
  }

  /** VTube Studio looks for models when it starts, so the next list may be different. */
  override onVtsLost(): void {
    this._needsRefresh = true
    this.showOnStage('')
  }

  /** Marks the card of the loaded model; empty for none. A click on the marked card does nothing. */
  showOnStage(modelID: string): void {
    this._currentModelID = modelID
    this.redraw()
  }

  /** Never rejects. */
  _fetchModels(options?: ReadingOptions): Promise<void> {
    return this.#reader.read(options)
  }

  readList(): Promise<void> {
    return this._fetchModels({ force: true, silent: true })
  }

  get _fetchPromise(): Promise<void> | null {
    return this.#reader.current
  }

  /** Keeps the current model if it has changed while VTube Studio was answering. */
  async #askForList(): Promise<Answer<ModelList>> {
    const before = this._currentModelID
    const answer = await apiService.cpGetAvailableModels()
    // Example: the list is asked for with `ink` on stage, and `nim` is loaded before the answer
    // comes. The answer still says `ink`, so its models are taken but `nim` stays current.
    const isNewer = before !== this._currentModelID
    return answer.success && isNewer ? { ...answer, currentModelID: this._currentModelID } : answer
  }

  #applyList({ models, currentModelID }: ModelList): void {
    this._models = models
    // Each new list may contain the awaited models. With two expected, the notice goes once two
    // IDs appear that were not there before the import.
    this.#newModels.follow(models)
    this._currentModelID = currentModelID
    this._hasFetched = true
    this._needsRefresh = false
  }

  /** Loads a model. VTube Studio loads one model at a time and needs a pause between two. */
  async switchModel(modelId: string, { silent = false }: { readonly silent?: boolean } = {}): Promise<SwitchResult> {
    // The lock is checked first: during a switch `_currentModelID` may be the old model or already
    // the new one, so comparing with it would say little.
    if (this._switching) return { success: false, skipped: true, reason: 'switching' }
    if (modelId === this._currentModelID) return { success: true, skipped: true, modelID: modelId }
    this._switching = true
    this.#loadingModelId = modelId
    try {
      // Send the request before drawing, so that VTube Studio gets it sooner
      const asked = apiService.cpLoadModel(modelId)
      this.#drawSwitch()
      if (!silent) showWork(this.t('cp.loadingModel'), 'stage')
      const answer = await asked
      // Awaited inside the `try`, so the lock holds until the panel has finished waiting for the
      // new model and not just until VTube Studio has answered.
      if (answer.success) await this.#followSwitch(modelId, answer, silent)
      else
        showWarning(`${this.t('cp.modelSwitchFailed')}: ${reasonOf(answer) || this.t('models.unknownError')}`, 'stage')
      return answer
    } catch (error) {
      showWarning(`${this.t('cp.modelSwitchFailed')}: ${errorText(error)}`, 'stage')
      return failure(error)
    } finally {
      // Runs after success, refusal and exception alike. After a failed load `_currentModelID` was
      // never changed, so the redraw marks the old model again.
      this._switching = false
      this.#loadingModelId = ''
      this.#drawSwitch()
    }
  }

  /** Redraws the tab and the top bar, which shows the current model. */
  #drawSwitch(): void {
    this.redraw()
    this.cp._renderTabs()
  }

  async #followSwitch(modelId: string, { model }: ModelOnStage, isSilent: boolean): Promise<void> {
    this._currentModelID = modelId
    // `cardAt` looks at the loading ID first, so the new card would keep its spinner through the
    // wait below if this were not cleared.
    this.#loadingModelId = ''
    this.redraw()
    const options = { timeoutMs: 12_000, notifyTabs: true, refreshConfigStatus: false, reason: 'model-tab-switch' }
    await this.cp.waitForModelContext(modelId, options)
    if (isSilent) return
    showSuccess([this.t('cp.modelSwitched'), model?.modelName].filter(Boolean).join(': '), 'stage')
  }

  /** Loads the clicked model. If another one is still loading, shows a message with its name instead. */
  protected clickCard(id: string): unknown {
    // During a switch this is the model on its way, even after the loading ID has been cleared.
    // With `nim` loading, a click on `ink` gives `nim` here and leads to the message.
    const loadingId = this._switching ? this.#loadingModelId || this._currentModelID : id
    // A second click on the loading card also ends up here; `switchModel` then skips it without a
    // message.
    if (loadingId === id) return this.switchModel(id)
    const model = this._models.find(({ modelID }) => modelID === loadingId)?.modelName ?? loadingId
    return showToast(this.t('launch.stillRunning', '', { model }))
  }

  protected readonly actions: CardActions = {
    tab: {
      'refresh-models': () => this._fetchModels(),
      'unhide-models': () => this.unhideAllModels(),
      'import-models': () => this.importModels(),
      'restart-for-models': () => this.#restartForModels(),
    },
    card: {
      'hide-model': id => this.hideModelFromLauncher(id),
      'edit-model-alias': (id, { dataset }) => this.editAlias(id, dataset.modelName),
    },
  }

  async importModels(): Promise<void> {
    // Taken before the import, because the reading that follows it replaces `_models`. Null means
    // that there was no list to compare with.
    const before = this._hasFetched ? this._models : null
    const count = await importAssets(this, 'models', this.t('cp.pickModelZip'), () => this._fetchModels())
    // VTube Studio finds models only when it starts, so a first list from after the import lacks the new ones, too
    this.#newModels.expect(count, before ?? this._models, this._models)
    if (count > 0) void pageObjects.modelsPage.refreshModels()
  }

  /**
   * Shows that VTube Studio must restart to list this many imported models. Call this before anything else can restart
   * it.
   */
  async expectModels(count: number): Promise<void> {
    if (count === 0) return
    void pageObjects.modelsPage.refreshModels()
    // The list has to be read before a restart, since it is the baseline that the models found
    // later are compared with.
    await this.readList()
    // Baseline and current list are the same, so no ID counts as new and the notice appears.
    // Without any list there is no baseline and nothing is expected.
    if (this._hasFetched) this.#newModels.expect(count, this._models, this._models)
  }

  get areModelsMissing(): boolean {
    return this.#newModels.areMissing
  }

  async #restartForModels(): Promise<void> {
    await this.#newModels.restart()
    // The list is read whether or not the user agreed to the restart.
    await this._fetchModels({ force: true })
  }

  protected override async afterBundleImport(bundle: ImportedBundle): Promise<void> {
    // Awaited first, so the list is asked for only after the launch attempt has ended.
    await maybeLaunchImportedEncryptedModels(bundle, this.t('cp.models.encryptedImportLaunching'))
    this._models = []
    await this._fetchModels()
  }

  editAlias(modelId: string, modelName = ''): Promise<void> {
    return this.askForAlias(modelId, this.t('cp.models.editAliasTitle'), modelName || modelId)
  }

  async hideModelFromLauncher(modelId: string): Promise<void> {
    const question = [
      this.t('cp.models.hideTitle'),
      this.t('cp.models.hideConfirm'),
      this.t('cp.models.hideAction'),
    ] as const
    // An empty ID ends this before the user is asked.
    if (!modelId || !(await cpUtils.showConfirmDialog(this, ...question))) return
    try {
      hideModel(modelId, this._folderStore)
      this.redraw()
      showSuccess(this.t('cp.models.hiddenDone'))
    } catch (error) {
      console.error('[CP:Models]', error)
      showWarning(this.t('cp.models.hideFailed'))
    }
  }

  unhideAllModels(): void {
    // Only models in the current list are counted and shown again. A hidden model that VTube
    // Studio does not list at the moment stays hidden.
    const count = unhideModels(this._models)
    if (count === 0) return
    this.redraw()
    showSuccess(this.t('cp.models.unhiddenCount', '', { count }))
  }

  protected allCards(): readonly VtsModelEntry[] {
    // Hidden models are included, because workflows can still use them; `#list` leaves them out of
    // the cards.
    return this._models
  }

  protected resourceOf(model: VtsModelEntry): TabResource {
    return cardResource(cardKinds.models, model.modelID, model.modelName || model.modelID, { ...model })
  }

  override _showShareSelectionDialog(
    _tabId: string,
    resources: readonly TabResource[],
  ): Promise<ChosenResources | null> {
    return askForModels(this, resources)
  }

  override getWorkflowExecutionStrategy(resource: TabResource): WorkflowExecutionStrategy | null {
    // The current ID decides the delay: a step for the model on stage waits 0 ms, one for another
    // model 2500 ms.
    return modelStrategy(resource, this._currentModelID)
  }

  protected view(): TemplateResult {
    return html`
      <div class="cp-models">
        <div class="cp-toolbar">${modelsToolbar(this, this._models.filter(isHidden).length)}</div>
        ${this.#newModels.bar()}
        <div class="cp-models-grid" aria-busy=${this.#reader.isLoading}>
          ${this.#reader.isLoading ? loadingList(this.t('cp.loadingModels')) : nothing}
          ${this.#list()}
        </div>
      </div>
    `
  }

  #list(): TemplateResult | typeof nothing {
    // The failure comes first, so it takes the place of the cards even if an older list is still
    // stored.
    if (this.#reader.failure) return failedList(this.#reader.failure, 'refresh-models')
    if (!this._hasFetched) return nothing
    // If this leaves no model, the grid is still drawn with its card for adding one.
    const shown = this._models.filter(model => !isHidden(model))
    return this.cardGrid({
      cards: CPResourceCatalog.sortItems('models', shown, this.idOf),
      addCard: addCard({ action: 'import-models', name: this.t('cp.addModel'), hint: this.t('cp.addModelHint') }),
    })
  }

  protected idOf(model: VtsModelEntry): string {
    return model.modelID
  }

  protected cardAt(model: VtsModelEntry, place: CardSection): CardView {
    const isLoading = model.modelID === this.#loadingModelId
    const isCurrent = model.modelID === this._currentModelID
    // While `nim` replaces `ink`, `nim` is drawn as loading and `ink` still as current.
    return modelCard(model, place, isLoading ? 'loading' : isCurrent ? 'current' : null)
  }

  protected folderCard(folder: Folder): TemplateResult {
    const count = this.getFolderMembers(folder.id).length
    const lines = [this.t('cp.models.folderCount', '', { count }), this.t('cp.folder.archiveOnly')]
    // Folders only group models here, so their card offers no run button.
    return folderCard(cardKinds.models, { folder, texts, lines, canRun: false })
  }
}
