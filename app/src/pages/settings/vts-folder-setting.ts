/*
 * Renders the row for the VTube Studio folder. It stores nothing itself: choosing is left to
 * modelsPage, and the row shows the new folder at the next render.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { icon } from '../../components/icon.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { modelsPage } from '../models/models-page.ts'

/** Shows the VTube Studio folder. While there is none, a click on the field chooses one too. */
export function vtsFolderRow(): TemplateResult {
  // A missing folder becomes an empty text, which makes the field clickable, shows the placeholder
  // and highlights the button.
  const folder = configService.getVtsPath() ?? ''
  const choose = () => void modelsPage.selectVtsDirectory()
  return html`
    <div class="setting-row is-wide">
      <label for="setting-vts-path">${i18n.t('settings.vtsPath')}</label>
      <input class="input" id="setting-vts-path" readonly title=${folder} .value=${folder}
        placeholder=${i18n.t('settings.chooseVtsFolder')} @click=${folder ? nothing : choose} />
      <button class="btn ${folder ? '' : 'btn-primary'}" type="button" @click=${choose}>
        ${icon('folder-open', '📁')}${i18n.t('settings.browse')}
      </button>
    </div>
  `
}
