/*
 * Draws the settings page and keeps it current. The view holds no values of its own: it reads
 * configService and the translations at each render, so a change becomes visible through redraw.
 * drawSettingsPage must run first, because it replaces the empty redraw with the real one;
 * initSettingsPage then runs at each opening. Rows with a state of their own get redraw as a
 * parameter, while plain switches just pass their new value to a setter.
 */
import { html, nothing } from 'lit-html'
import { icon } from '../../components/icon.ts'
import { showView } from '../../components/show-view.ts'
import { switchRow } from '../../components/switch-row.ts'
import { features } from '../../config/features.ts'
import { pageContainer } from '../../js/page-containers.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { checkForUpdates } from '../../updates/update-flow.ts'
import { advancedSettings } from './advanced-settings.ts'
import { hideGlobalShop, setPlainTextureFiles, setStopModelOnLauncherExit } from './setting-changes.ts'
import { startupRow } from './startup-setting.ts'
import { v1Row } from './v1-setting.ts'
import { syncVirtualDrive, virtualDriveRow } from './virtual-drive-setting.ts'
import { vtsFolderRow } from './vts-folder-setting.ts'
import './settings.css'

/**
 * Does nothing until drawSettingsPage sets it, so a view rendered before that can still hand a
 * function to its rows.
 */
let redraw = () => {}
/** Counts how often the page was opened. Number fields keep what was typed until the next time. */
let openings = 0

/** Renders the page. The shell handles the theme buttons and the language select, as in the sidebar. */
export function drawSettingsPage(): void {
  redraw = showView(pageContainer('settings'), view, 'window')
  // Must follow the assignment above: addEventListener keeps the function it is given, so
  // registering earlier would keep the empty one.
  window.addEventListener('vtsFolderChanged', redraw)
}

/** Shows the current settings. The shell calls this on each switch to the page. */
export async function initSettingsPage(): Promise<void> {
  // Raised before the first redraw, so that the advanced settings already get the new number in
  // it. The first opening passes 1.
  openings += 1
  // Shows the stored values at once instead of waiting for the main process. The second redraw
  // below is needed because the sync may have stored another drive letter.
  redraw()
  await syncVirtualDrive()
  redraw()
}

/**
 * Uses section functions that are declared further down as constants. This works because the view
 * is called only after the whole module has been evaluated.
 */
const view = () => html`
  <header class="page-header"><h1 class="page-title">${i18n.t('settings.pageTitle')}</h1></header>
  <div class="page-body">
    <div class="settings">
      <div class="settings-column">
        ${appearanceSettings()}
        <h2 class="section-title">${i18n.t('settings.vtsSettings')}</h2>
        <div class="card">${vtsFolderRow()} ${virtualDriveRow(redraw)}</div>
        ${launchSettings()} ${backgroundSettings()}
      </div>
      <div class="settings-column">
        ${updateSettings()} ${features.isGlobal() ? shopSettings() : nothing}
        <h2 class="section-title">${i18n.t('settings.troubleshooting')}</h2>
        <div class="card">${v1Row(redraw)}</div>
        ${advancedSettings(openings)}
      </div>
    </div>
  </div>
`

/**
 * Sets neither a click handler nor the current choice on the theme buttons. Their
 * data-theme-choice attribute carries the value that each stands for, so it has to stay when the
 * markup changes.
 */
const appearanceSettings = () => html`
  <h2 class="section-title">${i18n.t('settings.appearance')}</h2>
  <div class="card">
    <div class="setting-row">
      <span class="setting-text">${i18n.t('settings.theme')}</span>
      <div class="segmented">
        <button type="button" data-theme-choice="light" title=${i18n.t('settings.lightTheme')}>
          ${icon('sun', '☀️')}${i18n.t('settings.themeLight')}
        </button>
        <button type="button" data-theme-choice="dark" title=${i18n.t('settings.darkTheme')}>
          ${icon('moon', '🌙')}${i18n.t('settings.themeDark')}
        </button>
      </div>
    </div>
    ${features.isEnabled('showLanguageSwitcher') ? languageRow() : nothing}
  </div>
`

/**
 * The language names are fixed texts instead of translations, so that users can find their own
 * language whatever the page is shown in.
 */
const languageRow = () => html`
  <div class="setting-row">
    <label for="settings-language">${i18n.t('settings.language')}</label>
    <select class="input" id="settings-language" data-language-select>
      <option value="en-US">English</option>
      <option value="ja-JP">日本語</option>
      <option value="zh-CN">简体中文</option>
    </select>
  </div>
`

/** Settings for launching a model. */
const launchSettings = () => html`
  <div class="card">
    ${switchRow({
      id: 'setting-steam-launch',
      label: i18n.t('settings.steamLaunch'),
      hint: i18n.t('settings.steamLaunchDesc'),
      checked: configService.getUseSteamLaunch(),
      onChange: useSteam => configService.setUseSteamLaunch(useSteam),
    })}
    ${switchRow({
      id: 'setting-enter-control-panel',
      label: i18n.t('settings.autoEnterControlPanelAfterLaunch'),
      hint: i18n.t('settings.autoEnterControlPanelAfterLaunchDesc'),
      checked: configService.shouldAutoEnterControlPanelAfterLaunch(),
      onChange: enabled => configService.setAutoEnterControlPanelAfterLaunch(enabled),
    })}
  </div>
`

/** Settings for what Windows does when the launcher is closed. */
const backgroundSettings = () => html`
  <div class="card">
    ${startupRow(redraw)}
    ${switchRow({
      id: 'setting-stop-model-on-exit',
      label: i18n.t('settings.stopModelOnLauncherExit'),
      hint: i18n.t('settings.stopModelOnLauncherExitDesc'),
      checked: configService.shouldStopModelOnLauncherExit(),
      onChange: setStopModelOnLauncherExit,
    })}
    ${switchRow({
      id: 'setting-plain-textures',
      label: i18n.t('settings.plainTextureFiles'),
      hint: i18n.t('settings.plainTextureFilesDesc'),
      checked: configService.shouldUsePlainTextureFiles(),
      onChange: setPlainTextureFiles,
    })}
  </div>
`

/**
 * The button keeps no busy state here. It starts the shared update flow, marked as a manual check.
 */
const updateSettings = () => html`
  <h2 class="section-title">${i18n.t('settings.launcherUpdate')}</h2>
  <div class="card">
    <div class="setting-row">
      <span class="setting-text"><span class="field-hint">${i18n.t('settings.launcherUpdateDesc')}</span></span>
      <button class="btn" id="btn-check-launcher-update" type="button"
        @click=${() => checkForUpdates({ manual: true })}>
        ${icon('refresh-cw', '↻')}${i18n.t('settings.checkLauncherUpdate')}
      </button>
    </div>
  </div>
`

/**
 * Rendered only when features.isGlobal() is true. Its switch stores the choice and has the
 * navigation drawn again, so the change shows without a restart.
 */
const shopSettings = () => html`
  <h2 class="section-title">${i18n.t('settings.globalShopSettings')}</h2>
  <div class="card" id="setting-section-global-shop">
    ${switchRow({
      id: 'setting-hide-global-shop',
      label: i18n.t('settings.hideGlobalShop'),
      hint: i18n.t('settings.hideGlobalShopDesc'),
      checked: configService.shouldHideGlobalShop(),
      onChange: hideGlobalShop,
    })}
  </div>
`
