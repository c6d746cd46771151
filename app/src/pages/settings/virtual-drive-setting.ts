/*
 * Shows the drive letter setting and keeps it in step with the main process, whose answer decides.
 * syncVirtualDrive adopts its letter, and changeVirtualDrive stores a new one only after it has
 * agreed.
 */
import { html, type TemplateResult } from 'lit-html'
import { driveLetter } from '../../../../shared/virtual-drive.ts'
import { select } from '../../components/select.ts'
import { apiService } from '../../services/api-service.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { showError } from '../../utils/toast.ts'
import { modelsPage } from '../models/models-page.ts'
import { renewWindowsStartup } from './windows-startup.ts'

/** The default letter comes first. */
const letters = [...'ONPQRSTUVWXYZ'].map(letter => ({ value: letter, label: `${letter}:` }))

/**
 * Redraws after a refusal too, so that the list shows the stored letter again instead of the
 * refused choice.
 */
export function virtualDriveRow(redraw: () => void): TemplateResult {
  return html`
    <div class="setting-row">
      <label for="setting-virtual-drive">${i18n.t('settings.virtualDrive')}</label>
      ${select({
        id: 'setting-virtual-drive',
        options: letters,
        value: configService.getVirtualDrive(),
        onChange: letter => void changeVirtualDrive(letter).finally(redraw),
      })}
    </div>
  `
}

/** Takes over the drive letter that the main process uses, if the stored one differs. */
export async function syncVirtualDrive(): Promise<void> {
  const answer = await apiService.getVirtualDrive()
  // A failed answer or an unusable mount gives null, which keeps the stored letter.
  const letter = answer.success ? driveLetter(answer.mount ?? '') : null
  if (letter && letter !== configService.getVirtualDrive()) configService.setVirtualDrive(letter)
}

/** Changes the drive letter. If the main process refuses it, the setting stays. */
export async function changeVirtualDrive(letter: string): Promise<void> {
  if (modelsPage.namesRunningWork()) return
  const answer = await apiService.setVirtualDrive(letter)
  if (!answer.success) {
    const isRunning = answer.code === 'VIRTUAL_DRIVE_RUNTIME_ACTIVE'
    return showError(i18n.t(isRunning ? 'settings.virtualDriveRuntimeActive' : 'settings.virtualDriveChangeFailed'))
  }
  // Stores the letter that the main process reports, or the requested one if it names none. This
  // precedes the renewal, whose failure only causes a warning and doesn't undo the change.
  configService.setVirtualDrive(answer.mount ?? letter)
  await renewWindowsStartup('settings.virtualDriveAutostartRefreshFailed')
}
