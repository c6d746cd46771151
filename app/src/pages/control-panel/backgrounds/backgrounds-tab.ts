/*
 * Shows the backgrounds as cards, switches between them and offers them, together with the wind,
 * to workflows. `_backgrounds` is the state that the rest shares: a list reader fills it, each
 * successful reload status is merged into it, and the cards, the workflow resources and the switch
 * read from it. A click goes to the switch, which looks backgrounds up here and has the list read
 * again when files or hotkeys may have changed. The reader, the switch, the wind and the tracking
 * of what is on stage all report changes by a callback that redraws the tab.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import type { UnknownRecord } from '../../../../../shared/records.ts'
import type { Result } from '../../../../../shared/results.ts'
import type { BackgroundEntry, BackgroundList } from '../../../../bridge/control-panel.ts'
import { emptyState } from '../../../components/empty-state.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showSuccess, showWarning } from '../../../utils/toast.ts'
import { addCard, type CardSection } from '../cards/card.ts'
import { cardResource } from '../cards/card-resources.ts'
import type { CardView } from '../cards/card-rows.ts'
import { type CardActions, CPCardTab } from '../cards/card-tab.ts'
import { flashCards } from '../cards/flash.ts'
import { folderCard } from '../cards/folder-card.ts'
import { folderTexts } from '../cards/folder-texts.ts'
import { importAssets } from '../cards/import-assets.ts'
import { ListReader, type ReadingOptions } from '../cards/list-reader.ts'
import { failedList, loadingList } from '../cards/list-states.ts'
import * as cpUtils from '../cp-utils.ts'
import { CPFolderStore, type Folder } from '../folder-store.ts'
import { mayApplyPending } from '../live/ask-before-restart.ts'
import { restartsVts } from '../live/reload-status-rules.ts'
import type { Panel } from '../panel.ts'
import type { ModelConfigReloadStatus } from '../reload-status.ts'
import type { TabResource, WorkflowExecutionStrategy } from '../resource.ts'
import { type ImportedNames, noNames } from '../share/imported-names.ts'
import type { ResourceConfig } from '../share/resource-configs.ts'
import type { ClickMeta } from '../tab-base.ts'
import { cardKinds } from '../tab-definitions.ts'
import { CPResourceCatalog, cpUserData } from '../user-data.ts'
import { backgroundCard, playUnderPointer } from './background-cards.ts'
import { type BackgroundFilter, filterBar, isBackgroundFilter, matchesFilter } from './background-filter.ts'
import { BackgroundOnStage } from './background-on-stage.ts'
import { backgroundStrategy } from './background-strategy.ts'
import { BackgroundSwitch, type Switched, type SwitchOptions } from './background-switch.ts'
import { backgroundsToolbar } from './backgrounds-toolbar.ts'
import { banner, findPendingChanges } from './banner.ts'
import { costOf, findBackground, withStatus } from './find-background.ts'
import { applyResourceConfigs, resourceConfig } from './resource-configs.ts'
import { PhysicsWind } from './wind/physics-wind.ts'
import { askForWind } from './wind/wind-dialog.ts'
import { CP_PHYSICS_WIND_ID, windNamed } from './wind/wind-settings.ts'
import './backgrounds.css'

/**
 * Merges this tab into the panel's type, so that the panel's `backgrounds` tab is known with its
 * own methods.
 */
declare module '../panel.ts' {
  interface PanelTabs {
    backgrounds: CPBackgroundsTab
  }
}

/**
 * Used by the base class as well as by `folderCard`, so that both show the same question before a
 * folder is deleted.
 */
const texts = { ...folderTexts, deleteMessage: 'cp.backgrounds.deleteFolderConfirm' }

/** The tab with background images and videos, and the wind in the model's hair. */
export class CPBackgroundsTab extends CPCardTab<BackgroundEntry> {
  /**
   * Replaced as a whole on each change and not edited in place, so code that waits must look a
   * background up again instead of keeping an old entry.
   */
  _backgrounds: readonly BackgroundEntry[] = []
  /**
   * False until a list has arrived, and again after a change of the model, even though
   * `_backgrounds` may still hold entries.
   */
  _hasFetched = false
  /**
   * Makes the next activation read the list again. It lets a hidden tab note a change without
   * reading at once.
   */
  _needsRefresh = true
  _bgFilter: BackgroundFilter = 'all'
  /**
   * Created in the constructor because it needs the panel.
   */
  readonly #switch: BackgroundSwitch
  readonly #onStage = new BackgroundOnStage(() => this.redraw())
  readonly #wind = new PhysicsWind(() => this.redraw())
  /**
   * Successful answers go through `#applyList`. A failure stays in the reader, where `#list` finds
   * it.
   */
  readonly #reader = new ListReader<BackgroundList>({
    request: () => apiService.cpListBackgrounds(),
    onAnswer: list => this.#applyList(list),
    redraw: () => this.redraw(),
  })

  constructor(cp: Panel) {
    const folderStore = new CPFolderStore('backgrounds', { defaultTriggerEnabled: false })
    super(cp, { kind: cardKinds.backgrounds, folderStore, folderTexts: texts })
    this.#switch = new BackgroundSwitch({
      cp,
      // Searches the list as it is at the time of the call, so after a setup the switch sees the
      // new hotkeys.
      find: id => findBackground(this._backgrounds, id),
      readAgain: () => this._fetchBackgrounds({ force: true }),
      onChange: () => this.redraw(),
    })
  }

  override render(container: HTMLElement): void {
    super.render(container)
    // Not awaited: the tab is drawn first with what it knows, and the reader redraws it later.
    if (!this._hasFetched) void this._fetchBackgrounds()
  }

  /**
   * Starts watching before any early return, so that `onDeactivate` has a counterpart in every
   * case. A read under way redraws by itself. Otherwise an outdated list is read again, and a
   * current one is just drawn.
   */
  override onActivate(): void {
    this.#reader.watch()
    if (this.#reader.isReading) return
    if (this._needsRefresh || !this._hasFetched) void this._fetchBackgrounds({ force: true })
    else this.redraw()
  }

  override onDeactivate(): void {
    this.#reader.unwatch()
  }

  /**
   * Keeps the known backgrounds, since a workflow that changes the model may still need them. The new model has other
   * hotkeys for them.
   */
  override onModelChanged(): void {
    this._backgrounds = this._backgrounds.map(each => ({ ...each, hotkeyID: '', hasBound: false }))
    // Closes an open folder, so that the tab starts from its top level with the new model.
    this._activeFolderId = null
    // The list counts as unread from here on, so the next render or activation fetches it. Until
    // then `#list` still draws the kept backgrounds, as the array isn't empty.
    this._hasFetched = false
    this._needsRefresh = true
  }

  override onVtsLost(): void {
    this.#onStage.disconnect()
  }

  /**
   * A visible tab reads at once and silently. A hidden one keeps the mark until `onActivate`.
   */
  override onDataRefreshed(): void {
    this._needsRefresh = true
    void this.#onStage.reconnect()
    if (this.isShown()) void this._fetchBackgrounds({ force: true, silent: true })
  }

  override onModelConfigReloadStatusChanged(status: ModelConfigReloadStatus | null): void {
    // A failed or absent status says nothing about the backgrounds, so they stay as they are. The
    // redraw is needed even then, because the banner and the cards also depend on the panel's
    // status.
    if (status?.success) this._backgrounds = withStatus(this._backgrounds, status)
    this.redraw()
  }

  /** Number of backgrounds that need a setup first. */
  get _unboundCount(): number {
    return this._backgrounds.filter(background => costOf(background) !== 'nothing').length
  }

  _fetchBackgrounds(options?: ReadingOptions): Promise<void> {
    return this.#reader.read(options)
  }

  readList(): Promise<void> {
    return this._fetchBackgrounds({ force: true, silent: true })
  }

  #applyList({ backgrounds, reloadStatus }: BackgroundList): void {
    this._backgrounds = backgrounds
    this._hasFetched = true
    this._needsRefresh = false
    // Comes last, because a listener that merges the status into `_backgrounds` must find the new
    // list there. A failed status isn't passed on, but the list is kept.
    if (reloadStatus.success) this.cp._emitModelConfigReloadStatus(reloadStatus)
  }

  /** Switches to a background. After a failure, the user has already seen the reason. */
  switchBackground(id: string, options?: SwitchOptions): Promise<Switched> {
    return this.#switch.switchTo(id, options)
  }

  /**
   * With a target, sets up without a question here and then shows that background. `forceRestart`
   * counts only in this case: 'snow' with it asks for a restart for 'snow', whatever the status
   * says. Without a target, the user may first decline to apply the pending changes, and no
   * background is switched to.
   */
  async setupAndReload(targetId = '', { forceRestart = false } = {}): Promise<void> {
    if (targetId !== '') await this.#switch.setUpAndShow(targetId, forceRestart)
    else if (await mayApplyPending(this.cp)) await this.#switch.setUp()
  }

  protected clickCard(id: string): unknown {
    // The flash comes before the switch, since the switch may wait for a reload or a question.
    flashCards(this.getContainer(), 'bgName', id, 420)
    return this.switchBackground(id)
  }

  togglePhysicsWind(id: string): Promise<void> {
    return this.#wind.toggle(id)
  }

  stopPhysicsWind(options?: { readonly silent?: boolean }): void {
    this.#wind.stop(options)
  }

  applyPhysicsWind(id: string, options: UnknownRecord = {}): Promise<Result> {
    return this.#wind.apply(id, options)
  }

  /**
   * Closing the dialog without an answer leaves the settings alone. `done` is the key of the
   * message to show, so the dialog decides what is reported.
   */
  async showPhysicsWindDialog(): Promise<void> {
    const answer = await askForWind(this.#wind.settings)
    if (!answer) return
    this.#wind.save(answer.settings)
    showSuccess(this.t(answer.done))
  }

  /**
   * The keys must match the action names in the templates. For example, `#list` passes
   * 'refresh-backgrounds' to the failure notice and 'import-backgrounds' to the card for adding.
   */
  protected readonly actions: CardActions = {
    tab: {
      'refresh-backgrounds': () => this._fetchBackgrounds(),
      'setup-backgrounds': () => this.setupAndReload(),
      'import-backgrounds': () => this.importBackgrounds(),
      'toggle-physics-wind': () => this.togglePhysicsWind(CP_PHYSICS_WIND_ID),
      'edit-physics-wind': () => this.showPhysicsWindDialog(),
    },
    card: {
      'delete-background-asset': id => this.deleteBackgroundAsset(id),
      'edit-background-alias': (id, { dataset }) => this.editAlias(id, dataset.bgFile),
    },
  }

  /**
   * Takes clicks on the filter bar before the base class sees them. A click elsewhere, or an
   * unknown filter value, goes on to the base class. Returning true marks the click as handled.
   */
  override handleClick(event: MouseEvent, meta?: ClickMeta): boolean {
    // Searches upwards, since the click may hit an element inside the filter button.
    const filter = (event.target as Element).closest<HTMLElement>('[data-bg-filter]')?.dataset.bgFilter
    if (!isBackgroundFilter(filter)) return super.handleClick(event, meta)
    this._bgFilter = filter
    this.redraw()
    return true
  }

  importBackgrounds(): Promise<unknown> {
    return importAssets(this, 'backgrounds', this.t('cp.pickBackgroundAssets'), () =>
      this._fetchBackgrounds({ force: true }),
    )
  }

  /**
   * Without a file name, the id stands in for it in the dialog.
   */
  editAlias(id: string, fileName = ''): Promise<void> {
    return this.askForAlias(id, this.t('cp.backgrounds.editAliasTitle'), fileName || id)
  }

  /**
   * An empty id ends this before any question. If the deletion is refused, the user's data and the
   * list stay untouched.
   */
  async deleteBackgroundAsset(id: string): Promise<void> {
    const question = this.t('cp.backgrounds.deleteConfirm', '', { name: id })
    const title = this.t('cp.backgrounds.deleteTitle')
    if (!id || !(await cpUtils.showConfirmDialog(this, title, question, this.t('cp.delete'), 'destroys'))) return
    const answer = await apiService.cpDeleteBackgroundAsset(id)
    if (!answer.success) return showWarning(i18n.t('cp.deleteFailed', { reason: reasonOf(answer) || 'unknown error' }))
    // Removed only after the file is gone, so that a refused deletion doesn't cost the user what
    // was saved for the background.
    cpUserData.removeItem('backgrounds', id)
    await this._fetchBackgrounds({ force: true })
    showSuccess(i18n.t('cp.backgrounds.deleted'))
  }

  protected allCards(): readonly BackgroundEntry[] {
    return this._backgrounds
  }

  /**
   * `canTrigger` decides how a workflow runs the background. With a hotkey it is true, and the
   * step starts without delay. Without one it is false, and the step waits 5000 ms for a reload.
   */
  protected resourceOf(background: BackgroundEntry): TabResource {
    const { nameNoExt: id, hasBound, needsReload, needsRestart } = background
    const resource = cardResource(cardKinds.backgrounds, id, id, { ...background })
    return { ...resource, canTrigger: hasBound, requiresReload: needsReload || needsRestart }
  }

  override listWorkflowResources(): readonly TabResource[] {
    const wind = this.#windResource(CP_PHYSICS_WIND_ID)
    return [...(wind ? [wind] : []), ...super.listWorkflowResources()]
  }

  /**
   * Without a type, the wind wins over a background, and a background over what the base class
   * finds. With a type, just that kind is searched: 'backgroundFolder' skips the first two and
   * goes straight to the base class.
   */
  override resolveWorkflowResource(id: string, type?: string | null): TabResource | null {
    if (!id) return null
    const wind = !type || type === 'physicsWind' ? this.#windResource(id) : null
    const background = !type || type === 'background' ? findBackground(this._backgrounds, id) : null
    return wind ?? (background ? this.resourceOf(background) : super.resolveWorkflowResource(id, type))
  }

  #windResource(id: string): TabResource | null {
    const wind = windNamed(id, this.#wind.settings)
    // An unknown id gives null, and spreading null adds no fields, so this line is harmless before
    // the check below.
    const raw = { ...wind, type: 'physicsWind' }
    return (
      wind && {
        ...cardResource(cardKinds.backgrounds, wind.id, wind.name, raw),
        ...raw,
        resourceKind: 'item',
        source: 'builtin',
      }
    )
  }

  override getWorkflowExecutionStrategy(resource: TabResource): WorkflowExecutionStrategy | null {
    return backgroundStrategy(resource)
  }

  exportBackgroundResourceConfig(resource: TabResource | null): ResourceConfig | null {
    // Null stays null, so a caller may pass on a failed lookup.
    return resource && resourceConfig(this._folderStore, resource)
  }

  /**
   * Folders and wind settings are applied directly to their stores, and neither announces it here,
   * hence the redraw.
   */
  async applyImportedBackgroundResourceConfigs(configs: readonly unknown[] = []): Promise<void> {
    applyResourceConfigs({ folders: this._folderStore, wind: this.#wind }, configs)
    this.redraw()
  }

  override exportConfig(resource: TabResource): ResourceConfig | null {
    return this.exportBackgroundResourceConfig(resource)
  }

  override async importConfigs(configs: readonly UnknownRecord[]): Promise<ImportedNames> {
    await this.applyImportedBackgroundResourceConfigs(configs)
    return noNames
  }

  protected override async afterBundleImport(): Promise<void> {
    await this._fetchBackgrounds({ force: true })
  }

  protected view(): TemplateResult {
    // Combines the panel's status with the tab's own count, as a background may lack its hotkey
    // while the status is not known.
    const pending = findPendingChanges(this.cp.getModelConfigReloadState(), this._unboundCount)
    return html`
      <div class="cp-toolbar">${backgroundsToolbar(this, this.#wind, this._backgrounds.length)}</div>
      ${filterBar(this._bgFilter)}
      ${banner(pending, this.#switch.isSettingUp)}
      <div id="cp-bg-grid" aria-busy=${this.#reader.isLoading} @mouseover=${playUnderPointer} @mouseout=${playUnderPointer}>
        ${this.#reader.isLoading ? loadingList(this.t('cp.bgLoading')) : nothing}
        ${this.#list()}
      </div>
    `
  }

  /**
   * The order of the cases matters. A failure hides the cards, even if older ones are known.
   * Before the first answer nothing is drawn, so that the tab doesn't look empty while it is
   * loading.
   */
  #list(): TemplateResult | typeof nothing {
    if (this.#reader.failure) return failedList(this.#reader.failure, 'refresh-backgrounds')
    if (!this._hasFetched && this._backgrounds.length === 0) return nothing
    const shown = this._backgrounds.filter(background => matchesFilter(background, this._bgFilter))
    // Applies when the filter hides everything. A list that is really empty goes on to the grid,
    // which holds the card for importing.
    if (shown.length === 0 && this._backgrounds.length > 0) {
      return emptyState({ message: this.t('cp.backgrounds.noneOfKind') })
    }
    return this.cardGrid({
      cards: CPResourceCatalog.sortItems('backgrounds', shown, this.idOf),
      gridIds: { assets: 'cp-bg-raw-grid', folder: 'cp-bg-folder-grid' },
      addCard: addCard({
        action: 'import-backgrounds',
        name: this.t('cp.addBackground'),
        hint: this.t('cp.addBackgroundHint'),
        className: 'cp-bg-card',
      }),
    })
  }

  protected idOf(background: BackgroundEntry): string {
    return background.nameNoExt
  }

  /**
   * A setup applies everything that is pending, so a background that needs just a reload is marked
   * 'restart' while the status calls for one. A ready background keeps 'nothing' in any case.
   */
  protected cardAt(background: BackgroundEntry, section: CardSection): CardView {
    const cost = costOf(background)
    // The setup also applies other pending changes, which may need a restart
    const restarts = cost !== 'nothing' && restartsVts(this.cp.getModelConfigReloadState())
    return backgroundCard(background, section, {
      cost: restarts ? 'restart' : cost,
      isOnStage: this.#onStage.is(background),
      isLoading: background.nameNoExt === this.#switch.loadingId,
    })
  }

  /**
   * Folders of backgrounds only sort them, so the card gets no way to run and says so in its
   * second line.
   */
  protected folderCard(folder: Folder): TemplateResult {
    const count = this.getFolderMembers(folder.id).length
    const lines = [this.t('cp.backgrounds.folderCount', '', { count }), this.t('cp.folder.archiveOnly')]
    return folderCard(cardKinds.backgrounds, { folder, texts, lines, canRun: false })
  }
}
