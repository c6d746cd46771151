import { html, nothing, type TemplateResult } from 'lit-html'
import { emptyState } from '../../../components/empty-state.ts'
import { icon } from '../../../components/icon.ts'
import { features } from '../../../config/features.ts'
import { i18n } from '../../../services/i18n.ts'
import { type VtsAway, vtsBar } from '../../../vts-away/vts-away.ts'
import { accountPage } from '../../account/account-page.ts'
import { accountName } from '../../account/signed-in.ts'
import { CPPlaybackCleanup } from '../../control-panel/workflow/cleanup/playback-cleanup.ts'
import { allFolders, type FolderChoice } from './folders.ts'
import { shortText } from './short-text.ts'

/** What goes on, in the last line of the page. */
export interface Status {
  readonly message: string
  /** 0 to 100. */
  readonly percent: number
  /** The cards cannot be used meanwhile. */
  readonly isBlocking: boolean
}

export interface ShellPicture {
  readonly isEmbedded: boolean
  /** Null where VTube Studio is there, or others tell of it. */
  readonly vtsAway: VtsAway | null
  readonly summary: string
  readonly storage: { readonly text: string; readonly isWarning: boolean }
  readonly canSync: boolean
  readonly status: Status | null
  readonly folders: readonly FolderChoice[]
  readonly folder: string
  readonly content: ShellContent
}

export type ShellContent =
  | { readonly kind: 'cards' | 'loading'; readonly cards: unknown }
  | { readonly kind: 'empty' }
  | { readonly kind: 'failed'; readonly message: string }

export interface ShellActs {
  /** Gets the `data-action` of a button, and what it stands on. */
  follow(event: MouseEvent): void
  /** Finds or starts VTube Studio. */
  helpVts(): void
  refresh(): void
  openModelRecolor(): void
  sync(): void
  chooseStorage(): void
  importPackage(): void
  clearPackages(): void
  showFolder(key: string): void
  /** The pointer comes to a card or leaves it. */
  hover(event: MouseEvent): void
}

export function shellView(picture: ShellPicture, acts: ShellActs): TemplateResult {
  const { isEmbedded, summary, storage, status, content } = picture
  return html`
    ${picture.vtsAway ? vtsBar(picture.vtsAway, acts.helpVts) : nothing}
    <div class="live-presets ${isEmbedded ? 'is-embedded' : ''}" @click=${acts.follow}>
      <header class="live-presets-head">
        <h1 class="page-title">${i18n.t('livePresets.title')}</h1>
        <div class="live-presets-facts">
          <span id="live-preset-summary">${summary}</span>
          <span id="live-preset-storage-path" title=${storage.text} class=${storage.isWarning ? 'is-warning' : ''}>${storage.text}</span>
        </div>
        ${features.isGlobal() ? html`<p id="live-preset-global-notice">${i18n.t('livePresets.globalMaterialNotice')}</p>` : nothing}
        <div class="live-presets-tools">${tools(picture.canSync, acts)}</div>
      </header>
      ${statusRow(status)}
      <div class="segmented" id="live-preset-filters">${filters(picture, acts)}</div>
      ${content.kind === 'empty' ? emptyNote(acts) : nothing}
      <div id="live-preset-grid" ?hidden=${content.kind === 'empty'}
        style=${status?.isBlocking && content.kind === 'cards' ? 'opacity: 0.55' : ''}
        @mouseover=${acts.hover} @mouseout=${acts.hover}>
        ${'cards' in content ? content.cards : nothing}
        ${content.kind === 'failed' ? failure(content.message, acts) : nothing}
      </div>
    </div>
  `
}

interface Tool {
  readonly id: string
  readonly sign: TemplateResult
  readonly label: string
  readonly click: () => void
  readonly title?: string
  readonly isDisabled?: boolean
  /** Rarely needed: only its sign is shown. */
  readonly isSmall?: boolean
}

function tools(canSync: boolean, acts: ShellActs): TemplateResult {
  return html`
    ${tool({ id: 'refresh', sign: icon('refresh-cw', '🔄'), label: i18n.t('livePresets.refresh'), click: acts.refresh })}
    ${features.isEnabled('showAccountEntry') ? renderAccountButton() : nothing}
    ${tool({
      id: 'model-styles',
      sign: icon('palette', '🎨'),
      label: i18n.t('livePresets.openModelRecolor'),
      title: i18n.t('livePresets.openModelRecolorTitle'),
      click: acts.openModelRecolor,
    })}
    ${CPPlaybackCleanup.renderControls('live-preset-cleanup-controls')}
    ${tool({
      id: 'remote-catalog',
      sign: icon('arrow-down-up', '⇅'),
      label: i18n.t('livePresets.syncOfficialPackages'),
      isDisabled: !canSync,
      click: acts.sync,
    })}
    ${tool({
      id: 'storage',
      sign: icon('hard-drive', '💾'),
      label: i18n.t('livePresets.storageLocation'),
      title: i18n.t('livePresets.storageButtonTitle'),
      isSmall: true,
      click: acts.chooseStorage,
    })}
    ${tool({
      id: 'import-local',
      sign: icon('package-plus', '📦'),
      label: i18n.t('livePresets.importLocalPackage'),
      isSmall: true,
      click: acts.importPackage,
    })}
    ${tool({
      id: 'clear-local',
      sign: icon('package-x', '🧹'),
      label: i18n.t('livePresets.clearLocalPackages'),
      isSmall: true,
      click: acts.clearPackages,
    })}
  `
}

function tool({ id, sign, label, click, title = label, isDisabled = false, isSmall = false }: Tool): TemplateResult {
  return html`
    <button class="btn btn-ghost ${isSmall ? 'btn-icon' : ''}" id="btn-live-preset-${id}" type="button" title=${title}
      ?disabled=${isDisabled} @click=${click}>${sign}${label}</button>
  `
}

function renderAccountButton(): TemplateResult {
  const name = accountName()
  const label = name === null ? i18n.t('livePresets.loginRegister') : name || i18n.t('livePresets.accountSignedIn')
  return html`
    <button class="btn btn-ghost ${name === null ? '' : 'is-signed-in'}" id="btn-live-preset-account" type="button"
      @click=${() => accountPage.open()}>${icon('user', '👤')}${shortText(label, 12)}</button>
  `
}

function statusRow(status: Status | null): TemplateResult {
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

function filters({ folders, folder }: ShellPicture, { showFolder }: ShellActs): TemplateResult {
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

function emptyNote({ sync }: ShellActs): TemplateResult {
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

function failure(message: string, { refresh }: ShellActs): TemplateResult {
  const action = html`
    <button class="btn" type="button" @click=${refresh}>${icon('refresh-cw', '🔄')}${i18n.t('livePresets.refresh')}</button>
  `
  return emptyState({ message, isError: true, action })
}
