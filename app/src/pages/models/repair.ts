import { isRecord, textOf, type UnknownRecord, valuesIn } from '../../../../shared/records.ts'
import { showChoices } from '../../components/choice-dialog.ts'
import { features } from '../../config/features.ts'
import { apiService } from '../../services/api-service.ts'
import { i18n } from '../../services/i18n.ts'
import { joinedNames } from '../../services/user-language.ts'
import { showError, showSuccess, showWarning } from '../../utils/toast.ts'
import { isDamageCode } from './launch-decisions.ts'
import type { LaunchPage } from './launch-page.ts'
import { strong } from './message-paragraphs.ts'
import { modelsResultReason } from './result-reason.ts'

/** Undefined or incomplete when the failure didn't happen on the models page. */
type AnyPage = Partial<LaunchPage> | null | undefined

/** Offers to repair damaged model files, or says how to replace them. False when the failure has another cause. */
export async function modelsMaybeHandleDatRepair(page: AnyPage, result: UnknownRecord | undefined): Promise<boolean> {
  if (!result || !isDamageCode(result.code)) return false
  page?.hideProgress?.()
  const files = repairableFiles(result)
  if (features.isGlobal() || files.length === 0) {
    askForNewDownload(files)
  } else if (await userAgreesToRepair(files)) {
    await repairAll(page, files)
  }
  return true
}

interface RepairableFile extends UnknownRecord {
  readonly path: string
}

/** Returns the damaged files that the backend can repair, each path once. */
function repairableFiles({ repairable_dat_files: listed }: UnknownRecord): RepairableFile[] {
  const files = valuesIn(listed).filter(
    (file): file is RepairableFile => isRecord(file) && file.full_decrypt_failed === true && textOf(file.path) !== '',
  )
  return [...Map.groupBy(files, file => file.path.toLowerCase()).values()].flatMap(([first]) => first ?? [])
}

async function userAgreesToRepair(files: readonly RepairableFile[]): Promise<boolean> {
  const models = joinedNames(files.map(nameOf).filter(Boolean)) || String(files.length)
  const answer = await showChoices<boolean>(() => ({
    art: 'spot-file.svg',
    title: i18n.t('models.repair.confirmTitle'),
    paragraphs: i18n
      .t('models.repair.confirmBody', { models })
      .split('\n\n')
      .map(paragraph => (paragraph === models ? strong(models) : paragraph)),
    choices: [
      { answer: false, text: i18n.t('models.repair.cancelAction'), look: 'btn-ghost' },
      { answer: true, text: i18n.t('models.repair.confirmAction'), look: 'btn-primary' },
    ],
  }))
  return answer === true
}

function nameOf(file: RepairableFile): string {
  return textOf(file.product_name) || textOf(file.model_name) || textOf(file.name)
}

/** Repairs the files one after the other, and stops at the first failure. */
async function repairAll(page: AnyPage, files: readonly RepairableFile[]): Promise<void> {
  for (const [index, file] of files.entries()) {
    page?.showProgress?.(i18n.t('models.repair.preparing'), 5, {
      title: () => i18n.t('models.repair.confirmTitle'),
      name: files.length > 1 ? `${nameOf(file)}（${index + 1} / ${files.length}）` : nameOf(file),
      image: page.models?.find(entry => entry.path === file.path)?.iconBase64,
    })
    const result = await apiService.repairCorruptedModel(file.path, page?.vtsPath ?? '', false)
    page?.hideProgress?.()
    if (result.success) continue
    if (result.manual_redownload === true || result.code === 'MANUAL_REDOWNLOAD_REQUIRED') askForNewDownload([file])
    else showError(i18n.t('models.repair.failed', { reason: modelsResultReason(result) }))
    return
  }
  await page?.refreshModels?.()
  showSuccess(i18n.t('models.repair.complete'))
}

function askForNewDownload(damaged: readonly UnknownRecord[]): void {
  const names = modelsRepairFailureFileNames(damaged)
  const files = names.map(name => `  • ${name}`).join('\n')
  showWarning(files ? i18n.t('models.repair.manualGlobalFiles', { files }) : i18n.t('models.repair.manualGlobal'))
}

/**
 * Returns the names of damaged files, such as "Mochi（mochi_v2）.dat", with the model's name in brackets where it
 * differs.
 */
export function modelsRepairFailureFileNames(files: readonly UnknownRecord[]): string[] {
  const labels = new Map<string, string>()
  for (const file of files) {
    const names = [file.product_name, file.model_name, file.name].map(modelsRepairCleanName)
    const outer = names.find(Boolean)
    if (!outer) continue
    const inner = names[1] && names[1].toLowerCase() !== outer.toLowerCase() ? `（${names[1]}）` : ''
    const label = `${outer}${inner}.dat`
    if (!labels.has(label.toLowerCase())) labels.set(label.toLowerCase(), label)
  }
  return [...labels.values()].sort((a, b) => a.localeCompare(b))
}

function modelsRepairCleanName(name: unknown): string {
  return textOf(name)
    .trim()
    .replace(/\.dat$/i, '')
    .trim()
}

/** Shows a warning if the launch failed because another program has a model file open. */
export function modelsHandleProjectionFileInUse(page: AnyPage, result: UnknownRecord | undefined): boolean {
  if (result?.code !== 'PROJECTION_FILE_IN_USE') return false
  page?.hideProgress?.()
  showWarning(i18n.t('models.projectionFileInUse'))
  return true
}

/** Shows a warning if the launch succeeded although another program has a model file open. */
export function modelsHandleProjectionFileInUseWarning(_page: AnyPage, result: object | undefined): boolean {
  if (!modelsFindProjectionFileInUseWarning(result)) return false
  showWarning(i18n.t('models.projectionFileInUseRecovered'))
  return true
}

/**
 * Returns the part of a result that says that a model file is open in another program. The backend may set this on the
 * result itself or on a part of it.
 */
export function modelsFindProjectionFileInUseWarning(result: unknown): object | undefined {
  const memberOf = (record: unknown, member: string) => (isRecord(record) ? record[member] : undefined)
  const repair = memberOf(result, 'repair_result')
  const parts = [result, memberOf(result, 'activation'), memberOf(result, 'projection'), repair]
  return [...parts, memberOf(repair, 'activation'), memberOf(repair, 'projection')].find(
    (part): part is UnknownRecord =>
      isRecord(part) &&
      (part.warning_code === 'PROJECTION_FILE_IN_USE_RECOVERED' || part.projection_file_in_use === true),
  )
}
