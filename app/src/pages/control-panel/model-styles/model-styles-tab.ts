import { html, render, type TemplateResult } from 'lit-html'
import { Generation } from '../../../../../shared/async/generation.ts'
import { Poll } from '../../../../../shared/async/poll.ts'
import { SingleFlight } from '../../../../../shared/async/single-flight.ts'
import { isRecord, type UnknownRecord } from '../../../../../shared/records.ts'
import type { StyleCatalog, StyleCatalogGroup, SyncedStyles } from '../../../../bridge/control-panel.ts'
import { apiService, type FlatAnswer } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { loadingList } from '../cards/list-states.ts'
import type { Panel } from '../panel.ts'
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
  readonly render?: boolean
  /** Gives the model its colours again even when nothing has changed. */
  readonly forceReapply?: boolean
  readonly reason?: string
}

/** Hair, eyes and clothes of the model on stage in the user's own colours. The model's files stay as they are. */
export class CPModelStylesTab extends CPTabBase {
  /** Null until the groups of the model on stage are read. */
  catalog: StyleCatalog | null = null
  loading = false
  active = false
  #failure = ''
  readonly #record = new StyleRecord()
  readonly #sync = new StyleSync(this.#record, () => this.#redraw())
  readonly #status = new Poll(2500, () => this.#readStatus())
  readonly #reads = new Generation()
  #read = new SingleFlight<FlatAnswer<StyleCatalog>>()

  render(container: HTMLElement): void {
    render(this.#view(), container)
  }

  override onActivate(): void {
    this.active = true
    this.#status.start()
    void this.refreshCatalog({ forceReapply: true, reason: 'model-style-tab-activate' })
  }

  override onDeactivate(): void {
    this.active = false
    this.#status.stop()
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

  get status() {
    return this.#sync.status
  }

  get error(): string {
    return this.#failure || this.#sync.error
  }

  // Groups

  /** Who asks while one runs shares its outcome. */
  refreshCatalog(options: CatalogRefresh = {}): Promise<FlatAnswer<StyleCatalog>> {
    return this.#read.run(() => this.#readCatalog(options))
  }
