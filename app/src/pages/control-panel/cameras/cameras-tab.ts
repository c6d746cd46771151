/*
 * Connects the camera cards and the toolbar to the camera store, the motion that moves the model,
 * and the commands that ask the user for input. Clicks arrive through `actions`, `clickCard` and
 * `clickFolder`; moves go to the motion, while saving and editing go to the commands with one
 * shared context. The view is built anew from the store and the motion's state, so whoever changes
 * the store must redraw afterwards. The motion reports its own changes, which leads to a delayed
 * redraw.
 */
import { html, type TemplateResult } from 'lit-html'
import type { UnknownRecord } from '../../../../../shared/records.ts'
import { showSuccess } from '../../../utils/toast.ts'
import { addCard, type CardSection } from '../cards/card.ts'
import { cardResource } from '../cards/card-resources.ts'
import type { CardView } from '../cards/card-rows.ts'
import { type CardActions, CPCardTab } from '../cards/card-tab.ts'
import { folderCard } from '../cards/folder-card.ts'
import { folderTexts } from '../cards/folder-texts.ts'
import * as cpUtils from '../cp-utils.ts'
import type { Folder } from '../folder-store.ts'
import type { Panel } from '../panel.ts'
import type { TabResource, WorkflowExecutionStrategy } from '../resource.ts'
import type { ImportedNames } from '../share/imported-names.ts'
import type { ResourceConfig } from '../share/resource-configs.ts'
import { cardKinds } from '../tab-definitions.ts'
import { cpUserData } from '../user-data.ts'
import { cameraCard } from './camera-cards.ts'
import * as commands from './camera-commands.ts'
import { cameraName } from './camera-name.ts'
import { CAMERA_DEFAULT_TIME, type CameraRecord } from './camera-record.ts'
import { cameraStoreInstance } from './camera-store.ts'
import { cameraStrategy } from './camera-strategy.ts'
import { camerasToolbar } from './cameras-toolbar.ts'
import type { GuideDraft } from './guides/guide-draft.ts'
import { CameraMotion, type MoveOptions, type StopResult } from './motion/camera-motion.ts'
import { liveCameraStage } from './motion/camera-stage.ts'
import { splitCameras } from './official-cameras.ts'
import { OfficialSectionState, officialSection } from './official-section.ts'
import { applyCameraConfigs, cameraConfig } from './resource-configs.ts'
import './cameras.css'

/**
 * Adds the tab to the panel's type by declaration merging, so that `cameras` is typed wherever
 * `PanelTabs` is used.
 */
declare module '../panel.ts' {
  interface PanelTabs {
    cameras: CPCamerasTab
  }
}

/**
 * The shared folder texts come first, so the keys below replace those of the same name.
 */
const texts = {
  ...folderTexts,
  duplicate: 'cp.folder.duplicateNameShort',
  duplicateRename: 'cp.folder.nameExists',
  deleteMessage: 'cp.cameras.deleteFolderConfirm',
  created: 'cp.folder.created',
  renamed: 'cp.folder.renamed',
  deleted: 'cp.folder.deleted',
}

/**
 * Saved positions of the model. A click on a camera moves the model there, and a click on a folder runs all its
 * cameras.
 */
export class CPCamerasTab extends CPCardTab<CameraRecord> {
  /**
   * The instance that other modules import too, so their changes show here after a redraw.
   */
  readonly _store = cameraStoreInstance
  readonly #fold = new OfficialSectionState()
  readonly #motion: CameraMotion
  readonly #commandContext: commands.CameraCommandContext
  /**
   * The timer of a redraw that is due, or undefined if none is.
   */
  #drawing: ReturnType<typeof setTimeout> | undefined

  /**
   * The folder store passed to `super` is the one inside the camera store, so the base class and
   * `_store` work on the same folders.
   */
  constructor(cp: Panel) {
    super(cp, { kind: cardKinds.cameras, folderStore: cameraStoreInstance._folderStore, folderTexts: texts })
    const stage = liveCameraStage(cp)
    const motion = new CameraMotion({ store: this._store, stage, onChange: () => this.#redrawSoon() })
    this.#motion = motion
    this.#commandContext = {
      store: this._store,
      stage,
      // The context holds functions rather than values, so a command that waited for a dialog
      // still gets the current state.
      look: () => motion.look(),
      redraw: () => this.redraw(),
      // Looks the folder up again, so the id of a folder that no longer exists gives null.
      openFolder: () => (this._activeFolderId && this._store.getFolder(this._activeFolderId)?.id) || null,
    }
  }

  /**
   * The id of the camera that the motion holds, whether the model is still moving or has arrived;
   * null if there is none.
   */
  get _activeCameraId(): string | null {
    return this.#motion.camera?.id ?? null
  }

  override onActivate(): void {
    this.redraw()
  }

  /**
   * Without this, `cardAt` would go on marking a camera as on air although another model is
   * loaded.
   */
  override onModelChanged(): void {
    this.#motion.forgetCamera()
  }

  override onVtsLost(): void {
    this.#motion.forgetCamera()
  }

  /**
   * `cameraStrategy` gives this method's name as the action for a camera, and `runFolder` for a
   * folder. Rename them together.
   */
  restoreCamera(cameraId: string, options?: MoveOptions): Promise<void> {
    return this.#motion.restoreCamera(cameraId, options)
  }

  runFolder(folderId: string, options?: MoveOptions): Promise<void> {
    return this.#motion.runFolder(folderId, options)
  }

  stopCamera(options?: { readonly silent?: boolean }): Promise<StopResult> {
    return this.#motion.stopCamera(options)
  }

  resetCameraView(): Promise<void> {
    return this.#motion.resetCameraView()
  }

  protected clickCard(id: string): unknown {
    return this.restoreCamera(id)
  }

  /**
   * Only an explicit false opens the folder instead of running it. A folder without
   * `triggerEnabled` runs.
   */
  protected override clickFolder(folderId: string): unknown {
    const runs = this._store.getFolder(folderId)?.triggerEnabled !== false
    return runs ? this.runFolder(folderId) : this.openFolder(folderId)
  }

  /**
   * The keys must match the `data-cp-action` names of the buttons: those under `tab` get no id,
   * those under `card` get the camera's. As a class field, this is set after `super` returns, so
   * the base constructor can't read it yet.
   */
  protected readonly actions: CardActions = {
    tab: {
      'stop-camera': () => this.stopCamera(),
      'create-camera': () => this.promptSaveCamera(),
      'get-position': () => this.showCurrentPosition(),
      'reset-camera-view': () => this.resetCameraView(),
      'global-body-type': () => this.showGlobalBodyTypeDialog(),
      'toggle-official-cameras': () => this.#toggleOfficial(),
    },
    card: {
      'delete-camera': id => this.deleteCamera(id),
      'toggle-camera-favorite': id => this.toggleCameraFavorite(id),
      'update-camera': id => this.updateCameraFromCurrent(id),
      'edit-camera': id => this.showEditCameraDialog(id),
      'camera-body-type': id => this.showBodyTypeDialog(id),
    },
  }

  promptSaveCamera(): Promise<void> {
    return commands.askAndSaveCamera(this.#commandContext)
  }

  /**
   * Saves without asking. By default the expressions are left out and the move takes 0.3 seconds.
   */
  saveCurrentCamera(
    name = '',
    withExpressions = false,
    seconds: number = CAMERA_DEFAULT_TIME,
    guide: Partial<GuideDraft> = {},
  ): Promise<CameraRecord | null> {
    return commands.saveCamera(this.#commandContext, { name, withExpressions, seconds, guide })
  }

  showEditCameraDialog(cameraId: string): Promise<void> {
    return commands.askAndChangeCamera(this.#commandContext, cameraId)
  }

  showCurrentPosition(): Promise<void> {
    return commands.showPlacement(this.#commandContext)
  }

  /** Saves the model's current position in an existing camera. With `silent`, the caller shows the result. */
  updateCameraFromCurrent(
    cameraId: string,
    { silent = false }: { readonly silent?: boolean } = {},
  ): Promise<CameraRecord | null> {
    return commands.replacePlacement(this.#commandContext, cameraId, silent)
  }

  showBodyTypeDialog(cameraId: string): Promise<void> {
    return commands.askForCameraBodyType(this.#commandContext, cameraId)
  }

  showGlobalBodyTypeDialog(): Promise<void> {
    return commands.askForGlobalBodyType(this.#commandContext)
  }

  /**
   * Nothing changes unless the user confirms. The store also takes the camera out of its folders,
   * so the redraw must follow the deletion.
   */
  async deleteCamera(cameraId: string): Promise<void> {
    const [title, question, button] = ['cp.cameras.deleteCamera', 'cp.cameras.deleteConfirm', 'cp.delete']
    if (!(await cpUtils.showConfirmDialog(this, this.t(title), this.t(question), this.t(button), 'destroys'))) return
    this._store.deleteCamera(cameraId)
    this.redraw()
    showSuccess(this.t('cp.cameras.deleted'))
  }

  toggleCameraFavorite(cameraId: string): void {
    this.toggleFavorite(cameraId)
  }

  #toggleOfficial(): void {
    this.#fold.toggle()
    this.redraw()
  }

  /**
   * A new array, newest first, but with the stored records themselves: changing one changes the
   * store.
   */
  protected allCards(): readonly CameraRecord[] {
    return this._store.getCameras()
  }

  /**
   * Uses the name in the user's language, which may differ from `camera.name`, and passes the
   * whole record along.
   */
  protected resourceOf(camera: CameraRecord): TabResource {
    return cardResource(cardKinds.cameras, camera.id, cameraName(camera), camera)
  }

  override getWorkflowExecutionStrategy(resource: TabResource): WorkflowExecutionStrategy | null {
    return cameraStrategy(resource)
  }

  /** Call this after a change of the store. */
  _renderGrid(): void {
    this.redraw()
  }

  /** Only redraws: the store has all cameras. */
  async readList(): Promise<void> {
    this.redraw()
  }

  override exportConfig(resource: TabResource): ResourceConfig | null {
    return cameraConfig(resource)
  }

  override async importConfigs(configs: readonly UnknownRecord[]): Promise<ImportedNames> {
    return applyCameraConfigs(configs)
  }

  /** Redraws a moment later, so that the next move reaches VTube Studio first. */
  #redrawSoon(): void {
    // While a timer is pending, `??=` starts no other, so several changes in a row, such as the
    // start and the end of a short move, can share one redraw.
    this.#drawing ??= setTimeout(() => {
      // Cleared before the redraw: a change reported while drawing can then start a new timer, and
      // without this line no later change would be drawn.
      this.#drawing = undefined
      this.redraw()
    })
  }

  protected view(): TemplateResult {
    // Both values are read on each redraw, so the toolbar shows a new body type or motion state
    // only after one.
    const toolbar = camerasToolbar(this, this._store.getGlobalBodyType(), this.#motion.state)
    return html`
      <div class="cp-toolbar">${toolbar}</div>
      <div id="cp-cameras-grid">${this.#grid()}</div>
    `
  }

  #grid(): TemplateResult {
    // Starts from the newest-first list, which `sortItems` then arranges by the user's data for
    // this tab.
    const cameras = cpUserData.sortItems('cameras', this._store.getCameras(), this.idOf)
    const folders = this.getFolders()
    const { own, ownFolders, official } = splitCameras(cameras, folders, id => this.getFolderMembers(id))
    // Compares with the existing folders, so the id of a deleted folder doesn't count as open.
    const isOpen = folders.some(({ id }) => id === this._activeFolderId)
    const isCollapsed = this.#fold.isCollapsed
    // These cards are built apart from the grid's own, since the official section places them
    // below it.
    const officialCards = official.map(camera => this.cardAt(camera, { section: 'assets', folders: [] }))
    // An open folder gets the unsplit list, official cameras included, and no official section
    // below. Otherwise the grid shows the user's own cameras, and the official ones follow in
    // their section.
    return this.cardGrid({
      cards: isOpen ? cameras : own,
      folders: ownFolders,
      repeatsFavoriteFolders: true,
      countsAssets: true,
      isEmpty: false,
      titles: { assets: this.t('cp.cameras.myCameras') },
      gridIds: { assets: 'cp-cameras-root-grid', folder: 'cp-cameras-folder-grid' },
      addCard: addCard({
        action: 'create-camera',
        name: this.t('cp.cameras.saveCamera'),
        hint: this.t('cp.cameras.addCardHint'),
        className: 'cp-cam-card',
      }),
      opensAlone: true,
      ...(isOpen ? {} : { below: officialSection(isCollapsed, officialCards, this.rows) }),
    })
  }

  /**
   * Passed to `sortItems` as a bare function, so it must not use `this`.
   */
  protected idOf(camera: CameraRecord): string {
    return camera.id
  }

  protected cardAt(camera: CameraRecord, place: CardSection): CardView {
    // At most the one camera that the motion holds gets a state; for the others it is null.
    const onAir = this.#motion.camera?.id === camera.id ? this.#motion.camera : null
    const state = onAir && (onAir.isMoving ? 'moving' : 'on air')
    // Shows the placement after the body type adjustments, which is where the model really goes,
    // not the stored numbers.
    return cameraCard({ camera, placement: this._store.placementFor(camera), state }, place)
  }

  protected folderCard(folder: Folder): TemplateResult {
    const count = this.getFolderMembers(folder.id).length
    // The same rule as in `clickFolder`, so that the hint on the card matches what a click does.
    const runs = folder.triggerEnabled !== false
    const lines = [
      count > 0 ? this.t('cp.cameras.folderCount', '', { count }) : this.t('cp.folder.empty'),
      runs ? this.t('cp.cameras.folderTriggerHint') : this.t('cp.folder.archiveOnly'),
    ]
    const isRunning = this.#motion.runningFolderId === folder.id
    // `canRun` is true even for a folder that a click only opens.
    return folderCard(cardKinds.cameras, { folder, texts, lines, canRun: true, isRunning })
  }
}
