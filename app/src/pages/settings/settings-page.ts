import { html, nothing } from 'lit-html'
import { icon } from '../../components/icon.ts'
import { showView } from '../../components/show-view.ts'
import { features } from '../../config/features.ts'
import { pageContainer } from '../../js/page-containers.ts'
import { i18n } from '../../services/i18n.ts'
import './settings.css'

/** The shell binds the theme buttons and the language select, which the sidebar has too. */
export function drawSettingsPage(): void {
  showView(pageContainer('settings'), view, 'window')
}

const view = () => html`
  <header class="page-header">
    <h1 class="page-title">${i18n.t('settings.pageTitle')}</h1>
  </header>
  <div class="page-body">
    <div class="settings">
    <section class="settings-column">
    <h2 class="section-title">${i18n.t('settings.appearance')}</h2>
    <div class="card">
      <div class="setting-row">
        <span class="setting-text">${i18n.t('settings.theme')}</span>
        <div class="segmented">
          <button type="button" data-theme-choice="light">${icon('sun', '☀️')}${i18n.t('settings.themeLight')}</button>
          <button type="button" data-theme-choice="dark">${icon('moon', '🌙')}${i18n.t('settings.themeDark')}</button>
        </div>
      </div>
      ${features.isEnabled('showLanguageSwitcher') ? languageRow() : nothing}
    </div>
    <p class="field-hint">${i18n.t('unfinished.settings')}</p>
    </section>
    </div>
  </div>
`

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
