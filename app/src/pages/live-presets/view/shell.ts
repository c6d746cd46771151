/*
 * Builds the lit-html templates for the live presets page around its cards: the bar for a VTube
 * Studio problem, the header with its buttons, the status row, the folder filters and the grid.
 * Rendering starts at `shellView`, which hands the props and actions down to small helper
 * functions. State comes in through the props and user input goes out through the actions, so
 * nothing is kept here between renders. Translations, feature switches and the account name are
 * read during rendering, so a change to them shows only after the next render.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { emptyState } from '../../../components/empty-state.ts'
import { icon } from '../../../components/icon.ts'
import { features } from '../../../config/features.ts'
import { i18n } from '../../../services/i18n.ts'
import { type VtsProblem, vtsProblemBar } from '../../../vts-away/vts-away.ts'
import { accountPage } from '../../account/account-page.ts'
import { accountName } from '../../account/signed-in.ts'
import { CPPlaybackCleanup } from '../../control-panel/workflow/cleanup/playback-cleanup.ts'
import { allFolders, type FolderChoice } from './folders.ts'
import { shortText } from './short-text.ts'

/** Content of the status row. */
export interface Status {
  readonly message: string
  /** 0 to 100. */
  readonly percent: number
  /** True if the cards can't be used until this is done. */
  readonly isBlocking: boolean
}

export interface ShellProps {
  /**
   * Only adds the class `is-embedded`; the markup stays the same.
   */
  readonly isEmbedded: boolean
  /** Null if VTube Studio can be used, or if the control panel shows that it can't. */
  readonly vtsProblem: VtsProblem | null
  readonly summary: string
  /**
   * The text is also the tooltip, and `isWarning` only adds a class.
   */
  readonly storage: { readonly text: string; readonly isWarning: boolean }
  /**
   * False disables the sync button in the header.
   */
  readonly canSync: boolean
  /**
   * Null hides the status row.
   */
  readonly status: Status | null
  readonly folders: readonly FolderChoice[]
  /**
   * Equals `allFolders` or the `key` of one of `folders`. With another value, no filter button
   * appears pressed.
   */
  readonly folder: string
  readonly content: ShellContent
}

/**
 * Decides what the grid holds. `cards` and `loading` both render `cards`, but only `cards` is
 * dimmed during a blocking status. `empty` hides the grid and shows a note above it, and `failed`
 * puts an error message inside the grid.
 */
export type ShellContent =
  | { readonly kind: 'cards' | 'loading'; readonly cards: unknown }
  | { readonly kind: 'empty' }
  | { readonly kind: 'failed'; readonly message: string; readonly isStoreDisconnected: boolean }

/**
 * The templates take these functions off the object and pass them on as plain callbacks, so an
 * implementation must not depend on `this` being the actions object.
 */
export interface ShellActions {
  /** Handles a click on a button by its `data-action` and its card. */
  follow(event: MouseEvent): void
  /** Starts VTube Studio, or lets the user choose its folder. */
  helpVts(): void
  refresh(): void
  openModelRecolor(): void
  sync(): void
  chooseStorage(): void
  importPackage(): void
  clearPackages(): void
  /**
   * Receives `allFolders` from the first filter button and the folder's key from the others.
   */
  showFolder(key: string): void
  /** Called when the pointer enters or leaves a card. */
  hover(event: MouseEvent): void
}

/**
 * One click listener on the outer element serves the whole page, because clicks bubble up to it.
 * Buttons with their own handler therefore reach `follow` too; those built in this file carry no
 * `data-action`. The problem bar stands outside that element, so its clicks don't get there. The
 * grid listens to `mouseover` and `mouseout` because these bubble, unlike `mouseenter`. They also
 * fire between elements inside one card, so `hover` is called more often than a card is entered or
 * left.
 */
export function shellView(props: ShellProps, actions: ShellActions): TemplateResult {
  const { isEmbedded, summary, storage, status, content } = props
  return html`
    ${props.vtsProblem ? vtsProblemBar(props.vtsProblem, actions.helpVts) : nothing}
    <div class="live-presets ${isEmbedded ? 'is-embedded' : ''}" @click=${actions.follow}>
      <header class="live-presets-head">
        <h1 class="page-title">${i18n.t('livePresets.title')}</h1>
        <div class="live-presets-facts">
          <span id="live-preset-summary">${summary}</span>
          <span id="live-preset-storage-path" title=${storage.text} class=${storage.isWarning ? 'is-warning' : ''}>${storage.text}</span>
        </div>
        ${features.isGlobal() ? html`<p id="live-preset-global-notice">${i18n.t('livePresets.globalMaterialNotice')}</p>` : nothing}
        <div class="live-presets-tools">${tools(props.canSync, actions)}</div>
      </header>
      ${statusRow(status)}
      <div class="segmented" id="live-preset-filters">${filters(props, actions)}</div>
      ${content.kind === 'empty' ? emptyNote(actions) : nothing}
      <div id="live-preset-grid" ?hidden=${content.kind === 'empty'}
        style=${status?.isBlocking && content.kind === 'cards' ? 'opacity: 0.55' : ''}
        @mouseover=${actions.hover} @mouseout=${actions.hover}>
        ${'cards' in content ? content.cards : nothing}
        ${content.kind === 'failed' ? failure(content, actions) : nothing}
      </div>
    </div>
  `
}

interface Tool {
  /**
   * Last part of the element id: `refresh` becomes `btn-live-preset-refresh`.
   */
  readonly id: string
  readonly iconView: TemplateResult
  readonly label: string
  readonly click: () => void
  /**
   * Tooltip; the label is used if this is left out.
   */
  readonly title?: string
  readonly isDisabled?: boolean
  /** True for a rarely used button, which shows only its icon. */
  readonly isSmall?: boolean
}

/**
 * The order here is the order on the page. The account button appears only if its feature is
 * enabled, and the cleanup controls come from the control panel's own code.
 */
function tools(canSync: boolean, actions: ShellActions): TemplateResult {
  return html`
    ${tool({ id: 'refresh', iconView: icon('refresh-cw', '🔄'), label: i18n.t('livePresets.refresh'), click: actions.refresh })}
    ${features.isEnabled('showAccountEntry') ? renderAccountButton() : nothing}
    ${tool({
      id: 'model-styles',
      iconView: icon('palette', '🎨'),
      label: i18n.t('livePresets.openModelRecolor'),
      title: i18n.t('livePresets.openModelRecolorTitle'),
      click: actions.openModelRecolor,
    })}
    ${CPPlaybackCleanup.renderControls('live-preset-cleanup-controls')}
    ${tool({
      id: 'remote-catalog',
      iconView: icon('arrow-down-up', '⇅'),
      label: i18n.t('livePresets.syncOfficialPackages'),
      isDisabled: !canSync,
      click: actions.sync,
    })}
    ${tool({
      id: 'storage',
      iconView: icon('hard-drive', '💾'),
      label: i18n.t('livePresets.storageLocation'),
      title: i18n.t('livePresets.storageButtonTitle'),
      isSmall: true,
      click: actions.chooseStorage,
    })}
    ${tool({
      id: 'import-local',
      iconView: icon('package-plus', '📦'),
      label: i18n.t('livePresets.importLocalPackage'),
      isSmall: true,
      click: actions.importPackage,
    })}
    ${tool({
      id: 'clear-local',
      iconView: icon('package-x', '🧹'),
      label: i18n.t('livePresets.clearLocalPackages'),
      isSmall: true,
      click: actions.clearPackages,
    })}
  `
}

/**
 * Fills in the optional fields, so that a caller names only what differs from a normal, enabled
 * button with its label as tooltip.
 */
function tool({
  id,
  iconView,
  label,
  click,
  title = label,
  isDisabled = false,
  isSmall = false,
}: Tool): TemplateResult {
  // A small button still contains its label and only gets the class `btn-icon`, so hiding the text
  // is left to the stylesheet. Its tooltip tells the user what the icon means.
  return html`
    <button class="btn btn-ghost ${isSmall ? 'btn-icon' : ''}" id="btn-live-preset-${id}" type="button" title=${title}
      ?disabled=${isDisabled} @click=${click}>${iconView}${label}</button>
  `
}

function renderAccountButton(): TemplateResult {
  const name = accountName()
  // Null means signed out, while an empty name means signed in without a name to show. That is why
  // null is compared explicitly before `||` replaces the empty name with a general text.
  const label = name === null ? i18n.t('livePresets.loginRegister') : name || i18n.t('livePresets.accountSignedIn')
  // The label is cut after 12 characters, so a name of 14 characters shows its first 12 and three
  // dots.
  return html`
    <button class="btn btn-ghost ${name === null ? '' : 'is-signed-in'}" id="btn-live-preset-account" type="button"
      @click=${() => accountPage.open()}>${icon('user', '👤')}${shortText(label, 12)}</button>
  `
}

/**
 * The row stays in the page and is only hidden when there is no status, so its `role="status"`
 * region already exists when a message arrives.
 */
function statusRow(status: Status | null): TemplateResult {
  // Without a status, the hidden row is reset to no text and 0 percent, so it keeps nothing from
  // the last task.
  const { message, percent } = status ?? { message: '', percent: 0 }
  return html`
    <div id="live-preset-loading" role="status" ?hidden=${!status}>
      <span class="spinner"></span><span id="live-preset-loading-text">${message}</span>
      <div class="progress">
        <div class="progress-fill" id="live-preset-progress-bar" style="width: ${percent}%"></div>
      </div>
    </div>
  `
}

function filters({ folders, folder }: ShellProps, { showFolder }: ShellActions): TemplateResult {
  // lit-html writes a boolean in a normal attribute as the text `true` or `false`, which
  // `aria-pressed` needs. A `?` binding would remove the attribute instead of writing `false`.
  return html`
    <button type="button" data-filter="all" aria-pressed=${folder === allFolders} @click=${() => showFolder(allFolders)}
    >${i18n.t('livePresets.filtersAll')}</button>
    ${folders.map(
      ({ key, name }) => html`
        <button type="button" data-folder-filter=${key} aria-pressed=${folder === key} @click=${() => showFolder(key)}>${name}</button>
      `,
    )}
  `
}

/**
 * Stands beside the grid and not in it, because the grid is hidden when there are no cards.
 */
function emptyNote({ sync }: ShellActions): TemplateResult {
  return html`
    <div class="empty-state" id="live-preset-empty">
      <img src="assets/spot-link.svg" alt="" />
      <span>${i18n.t('livePresets.empty')}</span>
      <button class="btn btn-primary" type="button" @click=${sync}>
        ${icon('arrow-down-up', '⇅')}${i18n.t('livePresets.syncOfficialPackages')}
      </button>
    </div>
  `
}

function failure(
  { message, isStoreDisconnected }: Extract<ShellContent, { kind: 'failed' }>,
  { refresh, chooseStorage }: ShellActions,
): TemplateResult {
  // `text` is a translation key, not the finished text.
  const button = (iconView: TemplateResult, text: string, click: () => void) => html`
    <button class="btn" type="button" @click=${click}>${iconView}${i18n.t(text)}</button>
  `
  // Choosing another folder is offered only if the store is disconnected. Otherwise refreshing is
  // the only button.
  const otherFolder = isStoreDisconnected
    ? button(icon('hard-drive', '💾'), 'livePresets.storageLocation', chooseStorage)
    : nothing
  const action = html`
    <div class="action-bar">${button(icon('refresh-cw', '🔄'), 'livePresets.refresh', refresh)}${otherFolder}</div>
  `
  return emptyState({ message, isError: true, action })
}
