/*
 * Shows the effect presets as cards, with the colour overlay panel above them and an editor below,
 * and carries out what the user clicks and what workflows ask for. Most methods only pass work on.
 * The preset list and the editor share one effect controller, so cards, toolbar and editor work
 * from the same active effects, and each part gets a callback that redraws the tab. Clicks arrive
 * in handleClick or by action name through the actions table. The flag hasRead says whether the
 * preset list still counts as current; several handlers reset it so that a later step reads again.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { Poll } from '../../../../../shared/async/poll.ts'
import type { UnknownRecord } from '../../../../../shared/records.ts'
import type { Answer } from '../../../../../shared/results.ts'
import type { ActiveEffects } from '../../../../bridge/control-panel.ts'
import { emptyState } from '../../../components/empty-state.ts'
import { addCard, type CardSection } from '../cards/card.ts'
import { INTERACTIVE_SELECTOR, runHandler } from '../cards/card-clicks.ts'
import type { CardView } from '../cards/card-rows.ts'
import { type CardActions, CPCardTab } from '../cards/card-tab.ts'
import { folderCard } from '../cards/folder-card.ts'
import { folderTexts } from '../cards/folder-texts.ts'
import type { ReadingOptions } from '../cards/list-reader.ts'
import { failedList, loadingList } from '../cards/list-states.ts'
import * as cpUtils from '../cp-utils.ts'
import { CPFolderStore, type Folder } from '../folder-store.ts'
import type { Panel } from '../panel.ts'
import type { ModelConfigReloadStatus } from '../reload-status.ts'
import type { TabResource, WorkflowExecutionStrategy } from '../resource.ts'
import type { ImportedNames } from '../share/imported-names.ts'
import { type ResourceConfig, recordAsConfig } from '../share/resource-configs.ts'
import type { ClickMeta } from '../tab-base.ts'
import { cardKinds } from '../tab-definitions.ts'
import { cpUserData } from '../user-data.ts'
import { askForPresetName } from './editor/ask-for-preset-name.ts'
import { editorView } from './editor/editor-view.ts'
import { EffectEditor } from './editor/effect-editor.ts'
import { fileClickHandler } from './editor/file-clicks.ts'
import { EffectController, warnOf } from './effect-controller.ts'
import { EffectPresetList, type PresetActivation } from './effect-preset-list.ts'
import type { OverlayOptions } from './overlay/activate-overlay.ts'
import { coLightStore } from './overlay/co-light-store.ts'
import { type ColorOverlayTriggerResult, CPColorOverlayPanel } from './overlay/color-overlay-panel.ts'
import { applyOverlayConfigs } from './overlay/resource-configs.ts'
import { presetResource, presetStrategy } from './postfx-resources.ts'
import { postfxToolbar } from './postfx-toolbar.ts'
import { presetCard, presetName } from './preset-cards.ts'
import './postfx.css'

/**
 * Merges an entry into PanelTabs, so that looking up the key postfx in that interface gives
 * CPPostFXTab. This is for the type checker only and adds nothing at run time.
 */
declare module '../panel.ts' {
  interface PanelTabs {
    postfx: CPPostFXTab
  }
}

/**
 * The spread comes first, so that deleteMessage replaces the imported text if there is one and all
 * other folder texts stay.
 */
const texts = { ...folderTexts, deleteMessage: 'cp.postfx.deleteFolderConfirm' }

/** The tab with VTube Studio's visual effects: presets, an editor for them, and the colour overlay on the model. */
export class CPPostFXTab extends CPCardTab<string> {
  /**
   * Assigned in the constructor, after the field initialisers below have run. They may therefore
   * use it only inside callbacks, as the poll does.
   */
  readonly _coPanel: CPColorOverlayPanel
  /**
   * Must stay above #editor and #presets, whose initialisers read this field: fields are
   * initialised from top to bottom. The callback also informs the workflow tab and skips that step
   * where the panel has none.
   */
  readonly #effects = new EffectController(() => {
    this.redraw()
    this.cp.getTab('workflow')?.onStageChanged()
  })
  readonly #editor = new EffectEditor(this.#effects, () => this.redraw())
  readonly #presets = new EffectPresetList(this.#effects, this.#editor, () => this.redraw())
  /**
   * Started in onActivate and stopped in onDeactivate. Both follow calls of a round start
   * together, and the round ends when both are done or one rejects.
   */
  readonly #poll = new Poll(10_000, () => Promise.all([this._coPanel.follow(), this.#presets.follow()]))

  constructor(cp: Panel) {
    super(cp, {
      kind: cardKinds.postfx,
      folderStore: new CPFolderStore('postfx', { defaultTriggerEnabled: false }),
      folderTexts: texts,
    })
    this._coPanel = new CPColorOverlayPanel(cp, () => this.redraw())
  }

  /**
   * While no presets are known, each render asks for them, even after a read that found none. The
   * read goes without force, unlike the one in onActivate.
   */
  override render(container: HTMLElement): void {
    super.render(container)
    if (this._presets.length === 0) void this._fetchState()
  }

  override onActivate(): void {
    this.#poll.start()
    this.#presets.reader.watch()
    void this._coPanel.refresh()
    // A read may be under way already, such as the one render starts while no presets are known. A
    // second, forced one would only ask for the same list again.
    if (this.#presets.reader.isReading) return
    if (!this.#presets.hasRead) void this._fetchState({ force: true })
  }

  override onDeactivate(): void {
    this.#poll.stop()
    this.#presets.reader.unwatch()
  }

  override destroy(): void {
    this.onDeactivate()
  }

  /** Keeps the known presets, since a workflow that changes the model may still need them. */
  override onModelChanged(): void {
    // The next onActivate reads the list again because of this. Until then,
    // resolveWorkflowResource accepts names it can't find as pending presets.
    this.#presets.hasRead = false
  }

  override onModelConfigReloadStatusChanged(status: ModelConfigReloadStatus | null): void {
    this._coPanel.onModelConfigReloadStatusChanged(status)
  }

  /** Reads the state again, since VTube Studio may have been restarted. */
  override onDataRefreshed(): void {
    this._coPanel.onModelConfigReloadStatusChanged(this.cp.getModelConfigReloadState())
    this.#presets.hasRead = false
    // A hidden tab stops here. Since hasRead is now false, onActivate reads the list when the user
    // opens the tab.
    if (!this.isShown()) return
    void this._fetchState({ force: true, silent: true })
    void this._coPanel.follow()
  }

  override onVtsLost(): void {
    this._coPanel.onVtsLost()
    this.#effects.disconnect()
  }

  /** The active effects as of VTube Studio's last answer. */
  get _shownEffects(): ActiveEffects {
    return this.#effects.shown
  }

  get _presets(): readonly string[] {
    return this.#presets.names
  }

  /** Reads presets and active effects. Never rejects. */
  _fetchState(options?: ReadingOptions): Promise<void> {
    return this.#presets.reader.read(options)
  }

  /**
   * Covers both kinds of resource in this tab, effect presets and overlay presets, and starts both
   * reads at once. As _fetchState never rejects, a rejection can only come from coLightStore.
   */
  readList(): Promise<unknown> {
    return Promise.all([this._fetchState({ force: true, silent: true }), coLightStore.readPresets()])
  }

  /**
   * Gives a config for co_light resources only; an effect preset yields null. importConfigs is the
   * way back and hands its records to the overlay, too.
   */
  override exportConfig(resource: TabResource): ResourceConfig | null {
    return resource.type === 'co_light' ? recordAsConfig('colorOverlay', resource) : null
  }

  override importConfigs(configs: readonly UnknownRecord[]): Promise<ImportedNames> {
    return applyOverlayConfigs(configs)
  }

  /** Activates a preset. Undefined if another request has replaced this one. */
  activatePreset(preset: string, options: PresetActivation = {}): Promise<Answer<ActiveEffects> | undefined> {
    return this.#presets.activate(preset, options)
  }

  deactivateAll(): Promise<void> {
    return this.#presets.clearAll()
  }

  /** Turns all effects off, including a preset that is still being activated. Shows no message. */
  endEffects(fadeTime: number): Promise<Answer<ActiveEffects> | undefined> {
    // Goes straight to the controller instead of through #presets, so the caller gets the answer
    // and has to report a failure itself.
    return this.#effects.clear(fadeTime)
  }

  /** Activates a preset. If it is active already, turns all effects off. */
  togglePreset(preset: string): Promise<void> {
    return this.#presets.toggle(preset)
  }

  /**
   * Deletes without a question. The card's delete button goes through #askToDelete, which calls
   * this only after the user agrees.
   */
  deletePreset(preset: string): Promise<void> {
    return this.#presets.remove(preset)
  }

  /**
   * The question shows the alias, but the deletion uses the real name. A preset "glow_v2" with the
   * alias "Soft glow" is asked about as "Soft glow" and deleted as "glow_v2".
   */
  async #askToDelete(preset: string): Promise<void> {
    const question = this.t('cp.ppDeleteConfirm', '', { name: presetName(preset) })
    const title = this.t('cp.ppDeletePreset')
    if (await cpUtils.showConfirmDialog(this, title, question, this.t('cp.delete'), 'destroys'))
      await this.deletePreset(preset)
  }

  copyPreset(preset: string): Promise<void> {
    return this.#presets.copy(preset)
  }

  async editPreset(preset: string): Promise<void> {
    if (!(await this.#mayLeaveEditor())) return
    await this.#presets.edit(preset)
    // The outcome of edit isn't looked at, so the scroll is tried in any case. Without an editor
    // on the page it does nothing.
    this.#revealEditor()
  }

  protected clickCard(preset: string): unknown {
    return this.togglePreset(preset)
  }

  /** Opens the editor for a new preset, which starts with the current effects. */
  async openEditor(): Promise<void> {
    if (!(await this.#mayLeaveEditor())) return
    // Has to succeed before the editor opens. On a failure the user gets a warning and the method
    // ends without opening it.
    const kept = await this.#editor.rememberEffects()
    if (!kept.success) return warnOf(kept)
    await this.#editor.open('')
    this.#revealEditor()
  }

  async closeEditor(): Promise<void> {
    if (!(await this.#mayLeaveEditor())) return
    const answer = await this.#editor.leave()
    // Compared with false, since leave may also give undefined, which is no failure and brings no
    // warning.
    if (answer?.success === false) warnOf(answer)
  }

  /**
   * Gives true at once if nothing is unsaved; otherwise the user decides. Callers must ask before
   * they touch the editor and stop on false, or the unsaved changes would be lost.
   */
  async #mayLeaveEditor(): Promise<boolean> {
    const texts = [this.t('cp.ppDiscardTitle'), this.t('cp.ppDiscardConfirm'), this.t('cp.ppDiscard')] as const
    return !this.#editor.hasUnsaved || cpUtils.showConfirmDialog(this, ...texts, 'destroys')
  }

  /** Scrolls to the editor, which is below all presets. */
  #revealEditor(): void {
    const editor = this.getContainer()?.querySelector('.cp-pp-editor')
    // With "nearest" the page moves only as far as needed, and not at all if the editor is already
    // in view.
    editor?.scrollIntoView({ block: 'nearest', behavior: 'smooth' })
  }

  /**
   * Unlike saveAsPreset, this doesn't read the list again, since overwriting adds no name.
   */
  async saveOverwrite(): Promise<void> {
    await this.#presets.save(this.#editor.preset)
  }

  async saveAsPreset(): Promise<void> {
    const name = await askForPresetName(this, () => this.#presets.namesInUse())
    // Without a name nothing is saved. The list is read again only after a successful save, so
    // that the new preset gets its card.
    if (name && (await this.#presets.save(name))) await this.#presets.readNew()
  }

  triggerColorOverlayForWorkflow(presetId: string, options?: OverlayOptions): Promise<ColorOverlayTriggerResult> {
    return this._coPanel.triggerColorOverlayForWorkflow(presetId, options)
  }

  protected override readonly aliasHint = 'cp.ppAliasPrompt'

  /**
   * Links the action names in the markup to methods. Entries under tab take no argument, those
   * under card get the preset. The names must match those in postfxToolbar and presetCard exactly.
   */
  protected readonly actions: CardActions = {
    tab: {
      'refresh-postfx': () => this._fetchState({ force: true }),
      'deactivate-all-postfx': () => this.deactivateAll(),
      'open-postfx-editor': () => this.openEditor(),
      'close-postfx-editor': () => this.closeEditor(),
      'save-postfx-overwrite': () => this.saveOverwrite(),
      'save-postfx-preset': () => this.saveAsPreset(),
    },
    card: {
      delete: preset => this.#askToDelete(preset),
      'edit-postfx-preset': preset => this.editPreset(preset),
      'copy-postfx-preset': preset => this.copyPreset(preset),
      'edit-postfx-alias': preset => this.askForAlias(preset, this.t('cp.ppEditAlias'), preset),
    },
  }

  /**
   * Overlay cards come first, then the editor's file clicks, and the base class gets only what
   * neither wants. True means that the click was taken, not that its work is done, since nothing
   * waits for runHandler.
   */
  override handleClick(event: MouseEvent, meta?: ClickMeta): boolean {
    const target = event.target as HTMLElement
    const work = this.#lightAt(target) ?? fileClickHandler(target, this.#editor, this.cp)
    if (work) void runHandler(work)
    return work !== null || super.handleClick(event, meta)
  }

  /**
   * Null for a click outside an overlay card and for one on a control inside it, so that the next
   * handlers can take it.
   */
  #lightAt(target: HTMLElement): (() => unknown) | null {
    const { presetId } = target.closest<HTMLElement>('.cp-co-preset-card')?.dataset ?? {}
    return presetId && !target.closest(INTERACTIVE_SELECTOR) ? () => this._coPanel.press(presetId) : null
  }

  protected override afterBundleImport(): Promise<void> {
    return this._fetchState({ force: true })
  }

  protected allCards(): readonly string[] {
    return this._presets
  }

  protected resourceOf(preset: string): TabResource {
    return presetResource(preset)
  }

  override listWorkflowResources(): readonly TabResource[] {
    const folders = this.getFolders().length
    // Puts the overlay's entries right behind the folders, which relies on the base class listing
    // one entry per folder first. With 2 folders, the overlay starts at index 2 and the presets
    // follow it.
    return super.listWorkflowResources().toSpliced(folders, 0, ...this._coPanel.listWorkflowResources())
  }

  /** Returns a preset. Until the list was read, every name counts as a preset. */
  override resolveWorkflowResource(id: string, type?: string | null): TabResource | null {
    const found = super.resolveWorkflowResource(id, type)
    // Before the first read, "Glow" without a type becomes a pending preset; after it, the base
    // class's result stands. An empty id or another type, such as co_light, is never pending.
    if (found || !id || this.#presets.hasRead || (type && type !== 'postfx')) return found
    return { ...presetResource(id), resourceKind: 'item', source: 'pending-vts-state' }
  }

  override getWorkflowFolderResources(folderId: string): readonly TabResource[] {
    return this.getFolderMembers(folderId).map(presetResource)
  }

  override getWorkflowExecutionStrategy(resource: TabResource): WorkflowExecutionStrategy | null {
    return resource.type === 'co_light'
      ? this._coPanel.getWorkflowExecutionStrategy(resource)
      : presetStrategy(resource)
  }

  protected view(): TemplateResult {
    const { reader } = this.#presets
    // Unknown effects reach the toolbar as null, so it leaves out the status instead of claiming
    // that they are off.
    const { isKnown, shown } = this.#effects
    return html`
      <div class="cp-postfx">
        ${this._coPanel.view()}
        <div class="cp-toolbar">${postfxToolbar(this, isKnown ? shown : null)}</div>
        <div class="cp-pp-grid" aria-busy=${reader.isLoading}>
          ${reader.isLoading ? loadingList(this.t('cp.ppLoading')) : nothing}
          ${reader.failure ? failedList(reader.failure, 'refresh-postfx') : this.#list()}
        </div>
        ${editorView(this.#editor)}
      </div>
    `
  }

  /**
   * No names before a read draws nothing, as it would be too early to say that there are none.
   * After a read, an empty list shows the message and still offers the card that opens the editor.
   */
  #list(): TemplateResult | typeof nothing {
    const { names, hasRead } = this.#presets
    if (names.length === 0 && !hasRead) return nothing
    return html`
      ${names.length === 0 ? emptyState({ icon: 'sparkles', message: this.t('cp.ppNoPresets') }) : nothing}
      ${this.cardGrid({
        cards: cpUserData.sortItems('postfx', names, this.idOf),
        addCard: addCard({
          action: 'open-postfx-editor',
          name: this.t('cp.ppOpenEditor'),
          hint: this.t('cp.ppOpenEditorHint'),
        }),
      })}
    `
  }

  /**
   * The name itself is the id, so data stored under it, such as the alias, doesn't follow a preset
   * that gets a new name.
   */
  protected idOf(preset: string): string {
    return preset
  }

  /**
   * Awaited wins over shown. While B is being activated and A is still active, A's card is "shown"
   * and B's is "awaited".
   */
  protected cardAt(preset: string, section: CardSection): CardView {
    const { awaitedPreset, shown } = this.#effects
    const isShown = preset === shown.activePreset
    return presetCard(preset, section, preset === awaitedPreset ? 'awaited' : isShown ? 'shown' : null)
  }

  protected folderCard(folder: Folder): TemplateResult {
    const count = this.getFolderMembers(folder.id).length
    const lines = [this.t('cp.postfx.folderCount', '', { count }), this.t('cp.folder.archiveOnly')]
    return folderCard(cardKinds.postfx, { folder, texts, lines, canRun: false })
  }
}
