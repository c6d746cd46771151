import { html, nothing, type TemplateResult } from 'lit-html'
import { icon } from '../../components/icon.ts'
import { features } from '../../config/features.ts'
import { apiService } from '../../services/api-service.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { inUserLanguage } from '../../services/user-language.ts'
import { showWarning } from '../../utils/toast.ts'
import { modelsPage } from '../models/models-page.ts'
import { renewWindowsStartup } from './setting-changes.ts'

/** Without a folder, choosing one is the next step. */
export function vtsFolderRow(redraw: () => void): TemplateResult {
  const folder = configService.getVtsPath() ?? ''
  const choose = () => chooseVtsFolder(redraw)
  return html`
    <div class="setting-row is-wide">
      <label for="setting-vts-path">${i18n.t('settings.vtsPath')}</label>
      <input class="input" id="setting-vts-path" readonly title=${folder} .value=${folder}
        placeholder=${inUserLanguage('点击选择VTS目录')} @click=${folder ? nothing : choose} />
      <button class="btn ${folder ? '' : 'btn-primary'}" type="button" @click=${choose}>
        ${icon('folder-open', '📁')}${i18n.t('settings.browse')}
      </button>
    </div>
  `
}

/** The models page follows. */
export async function chooseVtsFolder(redraw: () => void): Promise<void> {
  const folder = await apiService.selectVtsDir(features.isGlobal())
  if (!folder) return
  configService.setVtsPath(folder)
  redraw()
  if (!(await renewWindowsStartup())) showWarning(i18n.t('settings.vtsPathAutostartRefreshFailed'))
  modelsPage.vtsPath = folder
  modelsPage.updateVtsPathDisplay()
  await modelsPage.refreshModels()
}
