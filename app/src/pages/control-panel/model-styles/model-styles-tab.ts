import { html, render, type TemplateResult } from 'lit-html'
import { Generation } from '../../../../../shared/async/generation.ts'
import { Poll } from '../../../../../shared/async/poll.ts'
import { SingleFlight } from '../../../../../shared/async/single-flight.ts'
import { isRecord, type UnknownRecord } from '../../../../../shared/records.ts'
import type { Answer } from '../../../../../shared/results.ts'
import type {
  ArtMeshGroupCatalog,
  StyleCatalogGroup,
  StyleStatus,
  SyncedStyles,
} from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { loadingList } from '../cards/list-states.ts'
import type { TabResource, WorkflowExecutionStrategy } from '../resource.ts'
import { CPTabBase } from '../tab-base.ts'
import type { StyleCard } from './style-cards.ts'
import { groupKeyOf, type StyleChoice, StyleRecord, unchanged } from './style-record.ts'
import {
  groupResource,
  groupResourceID,
  modelOfResource,
  modelResource,
  partsOfGroupResource,
  styleStrategy,
} from './style-resources.ts'
import type { StyleAnswer } from './style-runtime.ts'
import { hexColorOf } from './style-snapshot.ts'
import { StyleSync } from './style-sync.ts'
import { noStylesView, stylesView } from './styles-view.ts'
import './model-styles.css'

declare module '../panel.ts' {
  interface PanelTabs {
    modelStyles: CPModelStylesTab
  }
}

interface CatalogRefresh {
  /** Gives the model its colours again even when nothing has changed. */
  readonly forceReapply?: boolean
  readonly reason?: string
}

/** Hair, eyes and clothes of the model on stage in the user's own colours. The model's files stay as they are. */
export class CPModelStylesTab extends CPTabBase {
  /** Null until the groups of the model on stage are read. */
  catalog: ArtMeshGroupCatalog | null = null
  loading = false
  #failure = ''
  readonly #record = new StyleRecord()
  readonly #sync = new StyleSync(this.#record, () => this.#redraw())
  readonly #statusPoll = new Poll(2500, () => this.#readStatus())
  readonly #reads = new Generation()
  #read = new SingleFlight<Answer<ArtMeshGroupCatalog>>()

  render(container: HTMLElement): void {
    // An empty stage is no change of the model
    if (this.cp._currentModelId === '') this.onModelChanged()
    render(this.#view(), container)
    // While the tab was open, VTube Studio came back or showed another model
    if (this.#isUnread && !this.loading) void this.refreshCatalog({ forceReapply: true })
  }

  override onActivate(): void {
    this.#statusPoll.start()
    void this.refreshCatalog({ forceReapply: true, reason: 'model-style-tab-activate' })
  }

  override onDeactivate(): void {
    this.#statusPoll.stop()
  }

  override destroy(): void {
    this.onDeactivate()
    this.#sync.stop()
  }

  override onDataRefreshed(): void {
    void this.refreshCatalog({ forceReapply: true, reason: 'model-context-refresh' })
  }

  /** What is being read now belongs to the model before. */
  override onModelChanged(): void {
    this.#reads.cancel()
    this.#read = new SingleFlight()
    this.loading = false
    this.catalog = null
    this.#failure = ''
    this.#sync.forget()
  }

  get status(): StyleStatus | null {
    return this.#sync.status
  }

  get error(): string {
    return this.#failure || this.#sync.error
  }

  // Groups

  /** Who asks while one is being read shares it. To bring the colours back may take long, and holds up no other look. */
  async refreshCatalog({
    forceReapply = false,
    reason = 'model-style-catalog-refresh',
  }: CatalogRefresh = {}): Promise<Answer<ArtMeshGroupCatalog>> {
    const isShared = this.#read.running
    const answer = await this.#read.run(() => this.#readCatalog())
    if (!isShared && answer.success && answer === this.catalog) {
      await this.#sync.bringBack(answer.model.id, reason, forceReapply)
    }
    return answer
  }

  async #readCatalog(): Promise<Answer<ArtMeshGroupCatalog>> {
    const read = this.#reads.begin()
    this.loading = true
    this.#redraw()
    const answer = await apiService.cpModelStyleCatalog()
    if (!read.current) return answer
    this.loading = false
    this.catalog = answer.success ? answer : null
    this.#failure = answer.success ? '' : reasonOf(answer) || i18n.t('cp.modelStyles.loadFailed')
    if (answer.success) {
      this.#record.meet(answer.model.id, answer.model.name, answer.groups)
      this.#record.save()
    }
    this.#redraw()
    return answer
  }

  async #readStatus(): Promise<void> {
    if (document.hidden) return
    const answer = await apiService.cpModelStyleStatus()
    if (answer.success) this.#sync.showStatus(answer)
  }

  // What the user does

  override handleClick({ target }: MouseEvent): boolean {
    const button = (target as HTMLElement).closest<HTMLElement>('[data-action]')
    const action = button?.dataset.action ?? ''
    if (!button || !Object.hasOwn(this.#actions, action)) return false
    this.#actions[action]?.(button)
    return true
  }

  readonly #actions: Readonly<Record<string, (button: HTMLElement) => unknown>> = {
    'refresh-model-style-catalog': () =>
      this.refreshCatalog({ forceReapply: true, reason: 'model-style-manual-refresh' }),
    'enable-all-model-style-groups': () => this.#enableAll(true),
    'disable-all-model-style-groups': () => this.#enableAll(false),
    'reset-model-style-group': button => this.#reset(button),
    'set-model-style-workflow-inherit-color': button => this.#choose(button, colorChoice('#ffffff')),
    'set-model-style-palette': button => this.#choose(button, colorChoice(button.dataset.color)),
  }

  readonly #change = ({ type, target }: Event): void => {
    const input = target as HTMLInputElement
    const control = `${input.dataset.styleControl} ${type}`
    // Colours come while the user drags, and once more when he is done
    if (control === 'color input') this.#choose(input, colorChoice(input.value), 120)
    else if (control === 'color change') this.#choose(input, null)
    else if (control === 'enabled change') this.#choose(input, { enabled: input.checked })
    else if (control === 'exclude-lighting change') {
      this.#choose(input, { enabled: true, excludeSceneLighting: input.checked })
    }
  }

  /** Changes the group whose card the element is on. Null sends what was chosen before. */
  #choose(element: HTMLElement, choice: StyleChoice | null, milliseconds = 0): void {
    const group = this.#groupAt(element)
    if (group && this.catalog) {
      const { id } = this.catalog.model
      if (choice) this.#record.choose(id, group, choice)
      this.#sync.sendSoon(milliseconds, id, `${id}:${groupKeyOf(group)}`)
    }
    this.#redraw()
  }

  #reset(button: HTMLElement): void {
    const group = this.#groupAt(button)
    if (group) this.#chooseAll([group], unchanged)
  }

  #enableAll(enabled: boolean): void {
    const { groups = [], model } = this.catalog ?? {}
    const isOn = (group: StyleCatalogGroup) => this.#record.settingOf(model?.id ?? '', groupKeyOf(group))?.enabled
    const isChanged = (group: StyleCatalogGroup) => (enabled ? group.available && !isOn(group) : isOn(group))
    if (!groups.some(isChanged) && !this.#sync.hasColorsOfWorkflows) return
    // Of groups that share art meshes the latest shows, and that is to stay one with a colour
    const isMeant = (group: StyleCatalogGroup) => isChanged(group) || isOn(group)
    this.#chooseAll(groups.filter(isMeant), { enabled }, groups)
  }

  /** `seen`: groups that viewers are to see as their cards say, whatever a workflow has made of them. */
  #chooseAll(groups: readonly StyleCatalogGroup[], choice: StyleChoice, seen = groups): void {
    const { id } = this.catalog?.model ?? {}
    if (!id) return
    this.#record.chooseAll(id, groups, choice)
    this.#sync.sendAll(
      id,
      seen.map(group => `${id}:${groupKeyOf(group)}`),
    )
    this.#redraw()
  }

  #groupAt(element: HTMLElement): StyleCatalogGroup | undefined {
    const key = element.closest<HTMLElement>('[data-style-group]')?.dataset.styleGroup
    return this.catalog?.groups.find(group => encodeURIComponent(groupKeyOf(group)) === key)
  }

  // Workflows

  override listWorkflowResources(): readonly TabResource[] {
    const { groups = [], model } = this.catalog ?? {}
    return model ? groups.flatMap(group => groupResource(this.#record, model, group) ?? []) : []
  }

  override resolveWorkflowResource(id: string, type?: string | null): TabResource | null {
    if (type && type !== 'modelStyle') return null
    const { groups = [], model } = this.catalog ?? {}
    const parts = partsOfGroupResource(id)
    const group = parts && groups.find(candidate => groupKeyOf(candidate) === parts.groupKey)
    if (parts) return group && model?.id === parts.modelID ? groupResource(this.#record, model, group) : null
    const modelID = modelOfResource(id)
    if (!modelID) return null
    const name = (model?.id === modelID && model.name) || this.#record.nameOf(modelID) || modelID
    return modelResource(this.#record, modelID, name)
  }

  override getWorkflowExecutionStrategy(resource: TabResource): WorkflowExecutionStrategy | null {
    return styleStrategy(resource)
  }

  /** Takes what the step has kept, so it also works for a model that is not on stage. */
  applyModelStyleForWorkflow(given: UnknownRecord): Promise<Answer<SyncedStyles>> {
    const { groups, mode } = isRecord(given.modelStyleSnapshot) ? given.modelStyleSnapshot : given
    return this.#sync.runStep(Array.isArray(groups) ? groups : [], mode === 'merge_preset_layer')
  }

  prepareWorkflowStartModelStyles(): Promise<StyleAnswer> {
    return this.#sync.prepareRun()
  }

  // Drawing

  #redraw(): void {
    const isShown = this.embeddedIn?.isConnected || this.cp.currentTab === 'modelStyles'
    const container = isShown ? this.getContainer() : null
    if (container) render(this.#view(), container)
  }

  #view(): TemplateResult {
    const { catalog } = this
    if (catalog) {
      return html`<div class="cp-styles" @input=${this.#change} @change=${this.#change}>${this.#content(catalog)}</div>`
    }
    const isReading = this.loading || (this.#isUnread && !this.#failure)
    return isReading ? loadingList(this.t('cp.modelStyles.loading')) : noStylesView(this.#failure)
  }

  #content(catalog: ArtMeshGroupCatalog): TemplateResult {
    const { loading } = this
    const { status, error } = this.#sync
    const cards = this.#cards(catalog)
    // The live bridge waits for a model that has colours; here is one that has none
    const isPlain = status?.state === 'waiting_model' && !cards.some(({ setting }) => setting.enabled)
    const state = isPlain ? 'idle' : (status?.state ?? (loading ? 'loading' : 'idle'))
    return stylesView({ catalog, cards, status: { state, error: error || (status?.lastError ?? '') } })
  }

  #cards({ model, groups }: ArtMeshGroupCatalog): readonly StyleCard[] {
    const onAir = new Set(this.#record.snapshot().groups.map(({ stateKey }) => stateKey))
    return groups.map(group => {
      const key = groupKeyOf(group)
      const isReady = group.available && onAir.has(`${model.id}:${key}`)
      const setting = this.#record.settingOf(model.id, key) ?? unchanged
      return { group, setting, resourceID: isReady ? groupResourceID(model.id, key) : null }
    })
  }

  /** There is a model whose groups nobody has read yet. While it came, those of the one before may have been read. */
  get #isUnread(): boolean {
    const { _currentModelId: modelID } = this.cp
    return Boolean(modelID) && this.catalog?.model.id !== modelID
  }
}

/** White leaves the group its own colour, and workflows made from it bring none along. */
function colorChoice(value: string | undefined): StyleChoice {
  const color = hexColorOf(value)
  return { enabled: true, color, workflowColorPolicy: color === '#ffffff' ? 'inherit' : 'override' }
}
