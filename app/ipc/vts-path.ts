import type { MessageBox } from '../../platform/shell/types.ts'
import { type FoundVts, mayBeVtsFolder, searchVts } from '../../platform/vts-search.ts'
import { SingleFlight } from '../../shared/async/single-flight.ts'
import { errorText } from '../../shared/results.ts'
import { registerHandlers } from '../bridge/host.ts'
import { type VtsPathValidation, vtsFolderRequests } from '../bridge/vts-folder.ts'
import { Registry } from '../lib/registry.ts'
import { state } from '../lib/shared.ts'
import { changeVtsFolder } from '../lib/vts-folder.ts'
import { detectRunningVts, findVtsInSubdirs, isValidVtsPath } from '../lib/vts-utils.ts'
import { vtsFolderTexts } from './vts-path-texts.ts'

/** A second click before the first dialog is open must not open another one. */
const folderChoice = new SingleFlight<string | null>()

export function register(): void {
  registerHandlers(vtsFolderRequests, {
    async validateAndFixVtsPath(currentPath, globalEdition) {
      try {
        return await validateAndFix(currentPath ?? '', vtsFolderTexts(globalEdition === true))
      } catch (error) {
        return { valid: false, error: errorText(error) }
      }
    },
    selectVtsDir: globalEdition => folderChoice.run(() => selectFolder(vtsFolderTexts(globalEdition === true))),
  })
}

type Texts = ReturnType<typeof vtsFolderTexts>
type Box = Pick<MessageBox, 'title' | 'buttons'>

async function validateAndFix(current: string, texts: Texts): Promise<VtsPathValidation> {
  if (isValidVtsPath(current)) return { valid: true, path: current }
  state.logger?.info('[validate-vts] 当前路径无效:', current, '开始自动查找...')
  const found = await searchVts((...parts) => state.logger?.info(...parts))
  state.logger?.info('[validate-vts] 自动查找结果:', found?.folder ?? '', found?.method ?? '')

  const mayReturn = await mayBeVtsFolder(current)
  if (!found && mayReturn) return { valid: false, mayReturn }
  const verdict = await chooseOtherFolder(current, found, texts)
  return mayReturn && !verdict.valid ? { ...verdict, mayReturn } : verdict
}

async function chooseOtherFolder(current: string, found: FoundVts | null, texts: Texts): Promise<VtsPathValidation> {
  if (found) {
    if (await isAccepted('question', texts.found, texts.foundLines(current, found.folder)))
      return acceptFolder(found.folder)
  } else if (!(await isAccepted('warning', texts.notFound, texts.notFoundLines(current)))) {
    return cancelled
  }
  return chooseManually(texts)
}

async function chooseManually(texts: Texts): Promise<VtsPathValidation> {
  for (let attempt = 1; attempt <= 3; attempt += 1) {
    const chosen = await chooseFolder(texts.manualTitle)
    if (!chosen) return cancelled
    const folder = isValidVtsPath(chosen) ? chosen : await findVtsInSubdirs(chosen)
    if (folder) return acceptFolder(folder)
    if (!(await isAccepted('warning', texts.invalid, texts.invalidLines(chosen)))) return cancelled
  }
  return cancelled
}

const cancelled = { valid: false, cancelled: true } as const

function acceptFolder(folder: string): VtsPathValidation {
  changeVtsFolder(folder)
  Registry.saveVtsPath(folder)
  return { valid: true, path: folder, fixed: true }
}

async function selectFolder(texts: Texts): Promise<string | null> {
  const running = await detectRunningVts()
  if (running && (await isAccepted('question', texts.running, texts.runningLines(running)))) return running
  const chosen = await chooseFolder(texts.selectTitle)
  if (!chosen || isValidVtsPath(chosen)) return chosen
  return (await findVtsInSubdirs(chosen)) ?? chosen
}

/** Shows a message box. True when the user presses its first button; closing the box counts as the second. */
async function isAccepted(kind: MessageBox['kind'], box: Box, lines: readonly string[]): Promise<boolean> {
  const answer = await state.shell?.dialogs.showMessage({ kind, ...box, message: lines.join('\n'), cancel: 1 })
  return answer === 0
}

async function chooseFolder(title: string): Promise<string | null> {
  return (await state.shell?.dialogs.chooseFolder({ title })) ?? null
}
