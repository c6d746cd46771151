/*
 * Keeps what the presets page currently shows and draws it into its container with lit-html.
 * `render` rebuilds the cards from the page's presets and then draws, while progress, errors and
 * storage changes only store their state and draw with the cards they find. Events come back
 * through one set of actions, which find the preset by the ids on its card and pass the work to
 * the page. Nothing appears until `open` has been called.
 */
import { html, render, type TemplateResult } from 'lit-html'
import { guard } from 'lit-html/directives/guard.js'
import { repeat } from 'lit-html/directives/repeat.js'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { i18n } from '../../../services/i18n.ts'
import { inUserLanguage } from '../../../services/user-language.ts'
import { stage } from '../../../stage/stage.ts'
import { playUnderPointer } from '../../control-panel/backgrounds/background-cards.ts'
import { CPPlaybackCleanup } from '../../control-panel/workflow/cleanup/playback-cleanup.ts'
import { modelsPage } from '../../models/models-page.ts'
import type { LivePresetsPage } from '../live-presets-page.ts'
import type { LoadingOptions, PreparingStep, PresetsPageView } from '../page-parts.ts'
import { livePresetRuntimeKey } from '../show/preset-key.ts'
import { cardFacts } from './card-facts.ts'
import { ClosedVts } from './closed-vts.ts'
import { allFolders, filteredLivePresets, folderChoices } from './folders.ts'
import { followPresetAction, openModelRecolor } from './preset-actions.ts'
import { cardSkeleton, renderCard } from './preset-card.ts'
import { type ShellActions, type ShellContent, type ShellProps, type Status, shellView } from './shell.ts'
import { summaryOf } from './summary.ts'
import '../live-presets.css'

export interface ScreenOptions {
  readonly isEmbedded: boolean
  /** Returns null while the container shows something else. */
  container(): HTMLElement | null
}

/** Draws the page and handles its events. */
export class PresetsScreen implements PresetsPageView {
  readonly #page: LivePresetsPage
  readonly #options: ScreenOptions
  #isOpen = false
  #folder = allFolders
  #status: Status | null = null
  /**
   * Kept apart from `#status` because a download and a preparation can overlap. The preparation is
   * shown first, and the download's status reappears once it ends.
   */
  #preparing: Status | null = null
  #failure = ''
  /** The list of presets at the time of the failure. */
  #listAtFailure: readonly LivePresetSummary[] = []
  #canSync = true
  #closedVts: ClosedVts | undefined
  /** Kept between redraws: the cards only change with the presets, not with each step of a download. */
  #cards: TemplateResult | null = null

  constructor(page: LivePresetsPage, container: ScreenOptions) {
    this.#page = page
    this.#options = container
  }

  /** Starts to draw the page. Before its first visit, nothing is drawn. */
  open(): void {
    this.#isOpen = true
    this.render()
    // `open` runs on each visit, but each `ClosedVts` registers its own listener for connection
    // changes, so one is created and then kept.
    this.#closedVts ??= this.#watchVts()
  }

  /**
   * An embedded page gets no regular check, as it doesn't show the result. The watcher still
   * follows connection events there.
   */
  #watchVts(): ClosedVts {
    const vts = new ClosedVts(() => this.#draw())
    const container = this.#options.isEmbedded ? null : this.#options.container()
    if (container) vts.watchOver(container)
    return vts
  }

  /**
   * Must run whenever something on the cards may have changed, since `#draw` alone reuses the old
   * ones.
   */
  render(): void {
    if (!this.#isOpen) return
    const { shownPresets } = this.#page
    const folders = folderChoices(shownPresets)
    // The chosen folder may have disappeared with a reload. Without this, the filter would match
    // no preset and the page would look empty.
    if (!folders.some(({ key }) => key === this.#folder)) this.#folder = allFolders
    const shown = filteredLivePresets(shownPresets, this.#folder)
    this.#cards =
      shown.length > 0
        ? html`${repeat(shown, livePresetRuntimeKey, preset => renderCard(preset, cardFacts(this.#page, preset)))}`
        : null
    // Keep the message until the presets are loaded again. Without cards, the page would otherwise say that there are
    // none
    const wasReloaded = this.#page.livePresets !== this.#listAtFailure
    if (this.#cards || wasReloaded) this.#failure = ''
    this.#draw()
  }

  setLoading(show: boolean, message = '', { progress = 0, nonBlocking = false }: LoadingOptions = {}): void {
    // A progress of 0 counts as unknown and gives 35. Other values are kept between 5 and 100, so
    // 2 becomes 5 and 120 becomes 100.
    const percent = Math.min(100, Math.max(5, progress || 35))
    // An empty message keeps the previous one, so a caller can update the progress alone.
    this.#status = show
      ? { message: message || (this.#status?.message ?? ''), percent, isBlocking: !nonBlocking }
      : null
    this.#draw()
  }

  showPreparing(step: PreparingStep | null): void {
    this.#preparing = step && { message: step.message, percent: step.progress, isBlocking: false }
    this.#draw()
  }

  /**
   * Remembers the list by reference, so `render` can tell a reload from a mere redraw. Until the
   * next `render`, the failure is shown even if there are cards.
   */
  showError(message: string): void {
    this.#failure = message
    this.#listAtFailure = this.#page.livePresets
    this.#draw()
  }

  renderStorageInfo(): void {
    this.#draw()
  }

  setSyncAvailable(available: boolean): void {
    this.#canSync = available
    this.#draw()
  }

  #draw(): void {
    const container = this.#isOpen && this.#options.container()
    // State set while there is no container isn't lost: the fields are already stored, and the
    // next draw that finds a container shows them.
    if (!container) return
    const page = this.#page
    const content = this.#content()
    // With no presets after a failure, a summary would describe an empty list as if it had been
    // loaded.
    const isNotLoaded = content.kind === 'failed' && page.livePresets.length === 0
    const props = {
      isEmbedded: this.#options.isEmbedded,
      vtsProblem: this.#vtsProblem,
      summary: isNotLoaded ? '' : summaryOf(page),
      storage: this.#storage(),
      canSync: this.#canSync,
      status: this.#preparing ?? this.#status,
      folders: folderChoices(page.shownPresets),
      folder: this.#folder,
      content,
    }
    render(shellView(props, this.#actions), container)
  }

  /** Null in the control panel, which shows a missing VTube Studio itself. */
  get #vtsProblem(): ShellProps['vtsProblem'] {
    if (this.#options.isEmbedded) return null
    // Comes before the check for a preparation, so a missing installation is reported even then.
    if (modelsPage.isVtsMissing) return 'missing'
    // A preset in preparation may be restarting VTube Studio
    const isPreparing = this.#preparing !== null || stage.show?.isPlaying === false
    return isPreparing ? null : (this.#closedVts?.reason ?? null)
  }

  #storage(): ShellProps['storage'] {
    // The loading text needs both missing storage information and a running status. Once the
    // status ends, the page's own description is used even if nothing was read.
    const isRead = this.#page.storageInfo !== null || !this.#status
    return isRead ? this.#page.storage.describe() : { text: i18n.t('livePresets.storageLoading'), isWarning: false }
  }

  #content(): ShellContent {
    const cards = this.#cards
    if (this.#failure) {
      const isStoreDisconnected = this.#page.storageInfo?.isDisconnected === true
      return { kind: 'failed', message: inUserLanguage(this.#failure), isStoreDisconnected }
    }
    // `guard` compares the template by reference, so the steps of a download don't make lit-html
    // go through each card again.
    if (cards) return { kind: 'cards', cards: guard([cards], () => cards) }
    // Without cards, a status means that presets may still arrive, so four placeholders are drawn
    // instead of the message that there are none.
    return this.#status ? { kind: 'loading', cards: Array.from({ length: 4 }, cardSkeleton) } : { kind: 'empty' }
  }

  readonly #actions: ShellActions = {
    follow: event => this.#follow(event),
    hover: event => {
      playUnderPointer(event)
      const { preset, action } = this.#targetOf(event)
      // Only the start button announces a preset to the page; hovering over the rest of the card
      // doesn't.
      if (preset && action === 'enable') this.#page.expectLivePreset(preset)
    },
    showFolder: key => {
      this.#folder = key
      // A plain draw would not be enough here, since the cards have to be filtered again.
      this.render()
    },
    helpVts: async () => {
      // Reads the problem at the time of the click, as it may have gone since the last draw.
      if (this.#vtsProblem) await modelsPage.helpVts(this.#vtsProblem)
      this.render()
    },
    refresh: () => void this.#page.catalogue.load(),
    openModelRecolor: () => void openModelRecolor(this.#page),
    sync: () => void this.#page.sync.checkRemoteUpdates({ manual: true, repairEmptyCatalog: false }),
    chooseStorage: () => void this.#page.storage.chooseStorageLocation(),
    importPackage: () => void this.#page.catalogue.importPackage(),
    clearPackages: () => void this.#page.catalogue.clearLocalPackages(),
  }

  #follow(event: MouseEvent): void {
    const { preset, action } = this.#targetOf(event)
    // A click inside a card belongs to its preset. The cleanup actions are therefore only
    // considered for buttons that lead to no preset.
    if (preset) void followPresetAction(this.#page, preset, action)
    else if (action === 'playback-cleanup-run') void this.#page.deactivateLivePreset()
    else if (action === 'playback-cleanup-settings') CPPlaybackCleanup.openSettingsDialog()
  }

  /**
   * The target can be an icon inside a button, so the search goes upwards from it. Outside a
   * button there is neither a preset nor an action, and a preset that is no longer in the list
   * isn't found either.
   */
  #targetOf({ target }: MouseEvent) {
    const button = (target as Element).closest<HTMLElement>('[data-action]')
    const card = button?.closest<HTMLElement>('[data-live-preset-id]')?.dataset
    const isMeant = ({ livePresetId, packageId }: LivePresetSummary) =>
      livePresetId === card?.livePresetId && packageId === card.packageId
    const preset = this.#page.shownPresets.find(isMeant)
    return { preset, action: button?.dataset.action ?? '' }
  }
}
