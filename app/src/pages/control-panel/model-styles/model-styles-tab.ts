import { html, render, type TemplateResult } from 'lit-html'
import { Generation } from '../../../../../shared/async/generation.ts'
import { Poll } from '../../../../../shared/async/poll.ts'
import { SingleFlight } from '../../../../../shared/async/single-flight.ts'
import { isRecord, type UnknownRecord, valuesIn } from '../../../../../shared/records.ts'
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
  /** Also sends the colours again if nothing has changed. */
  readonly forceReapply?: boolean
  readonly reason?: string
}

/** Lets the user colour hair, eyes and clothes of the loaded model. The model's files are not changed. */
export class CPModelStylesTab extends CPTabBase {
  /** Null until the groups of the loaded model have been read. */
  catalog: ArtMeshGroupCatalog | null = null
  loading = false
  #failure = ''
  readonly #record = new StyleRecord()
  readonly #sync = new StyleSync(this.#record, () => this.#redraw())
  readonly #statusPoll = new Poll(2500, () => this.#readStatus())
  readonly #reads = new Generation()
  #read = new SingleFlight<Answer<ArtMeshGroupCatalog>>()

  render(container: HTMLElement): void {
    // `onModelChanged` isn't called when a model is only unloaded
    if (this.cp._currentModelId === '') this.onModelChanged()
    render(this.#view(), container)
    // While the tab was open, VTube Studio has reconnected or loaded another model
    if (this.#isCatalogMissing && !this.loading) void this.refreshCatalog({ forceReapply: true })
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

  /** Drops the catalog that is being read, because it belongs to the previous model. */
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

  /**
   * Reads the groups of the loaded model, then sends its colours. Simultaneous calls share one request. They don't wait
   * for the colours of an earlier call, which can take long.
   */
  async refreshCatalog({
    forceReapply = false,
    reason = 'model-style-catalog-refresh',
  }: CatalogRefresh = {}): Promise<Answer<ArtMeshGroupCatalog>> {
    const isShared = this.#read.running
    const answer = await this.#read.run(() => this.#readCatalog())
    if (!isShared && answer.success && answer === this.catalog) {
      await this.#sync.restore(answer.model.id, reason, forceReapply)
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
      this.#record.addModel(answer.model.id, answer.model.name, answer.groups)
      this.#record.save()
    }
    this.#redraw()
    return answer
  }

  async #readStatus(): Promise<void> {
    if (document.hidden) return
    const [answer] = await Promise.all([apiService.cpModelStyleStatus(), this.#overlay?.follow()])
    if (answer.success) this.#sync.showStatus(answer)
  }

  get #overlay() {
    return this.cp.getTab('postfx')?._coPanel
  }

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
    // `input` events come while the user drags, and a `change` event at the end
    if (control === 'color input') this.#choose(input, colorChoice(input.value), 120)
    else if (control === 'color change') this.#choose(input, null)
    else if (control === 'enabled change') this.#choose(input, { enabled: input.checked })
    else if (control === 'exclude-lighting change') {
      this.#choose(input, { enabled: true, excludeSceneLighting: input.checked })
    }
  }

  /** Changes the group of the card that contains `element`. Null sends the earlier changes now. */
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
    // Groups can share art meshes, and the one changed last is visible. So change the coloured groups again, to keep
    // them on top
    const isMeant = (group: StyleCatalogGroup) => isChanged(group) || isOn(group)
    this.#chooseAll(groups.filter(isMeant), { enabled }, groups)
  }

  /** Changes several groups. Those in `seen` then look like their cards, even if a workflow has coloured them. */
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

  /** Uses the colours in the step itself, so the step also works for a model that isn't loaded. */
  applyModelStyleForWorkflow(given: UnknownRecord): Promise<Answer<SyncedStyles>> {
    const { groups, mode } = isRecord(given.modelStyleSnapshot) ? given.modelStyleSnapshot : given
    return this.#sync.runStep(valuesIn(groups), mode === 'merge_preset_layer')
  }

  prepareWorkflowStartModelStyles(): Promise<StyleAnswer> {
    return this.#sync.prepareRun()
  }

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
    const isReading = this.loading || (this.#isCatalogMissing && !this.#failure)
    return isReading ? loadingList(this.t('cp.modelStyles.loading')) : noStylesView(this.#failure)
  }

  #content(catalog: ArtMeshGroupCatalog): TemplateResult {
    const { loading } = this
    const { status, error } = this.#sync
    const state = status?.state ?? (loading ? 'loading' : 'idle')
    return stylesView({
      catalog,
      cards: this.#cards(catalog),
      status: { state, error: error || (status?.lastError ?? '') },
    })
  }

  #cards({ model, groups }: ArtMeshGroupCatalog): readonly StyleCard[] {
    const onAir = new Set(this.#record.snapshot().groups.map(({ stateKey }) => stateKey))
    const isLit = this.#overlay?.isLit === true
    return groups.map(group => {
      const key = groupKeyOf(group)
      const isReady = group.available && onAir.has(`${model.id}:${key}`)
      const setting = this.#record.settingOf(model.id, key) ?? unchanged
      const { enabled, color, excludeSceneLighting } = setting
      const isCovered = isLit && enabled && color !== '#ffffff' && !excludeSceneLighting
      return { group, setting, isCovered, resourceID: isReady ? groupResourceID(model.id, key) : null }
    })
  }

  /** True if a model is loaded whose groups have not been read yet. */
  get #isCatalogMissing(): boolean {
    const { _currentModelId: modelID } = this.cp
    return Boolean(modelID) && this.catalog?.model.id !== modelID
  }
}

/** White keeps the group's own colour. Workflows that are made from it then contain no colour. */
function colorChoice(value: string | undefined): StyleChoice {
  const color = hexColorOf(value)
  return { enabled: true, color, workflowColorPolicy: color === '#ffffff' ? 'inherit' : 'override' }
}
