import { textOf } from '../../shared/records.ts'
import { fireHotkey } from '../vts/actions/hotkeys.ts'
import { readSides } from '../vts/actions/reload-status.ts'
import { backgroundKey, readBackgrounds } from '../vts/background-files.ts'
import { failed } from '../vts/errors.ts'
import { type Installation, runningProgram } from '../vts/installation.ts'
import { returnMissingModel } from '../vts/model-file-reload.ts'
import { compareSides, reloadRequestOf } from '../vts/model-file-status.ts'
import { syncModelFile } from '../vts/model-file-sync.ts'
import { type Session, withinBudget, withOneShotSession } from '../vts/session.ts'
import { folderCommand } from './control-panel.ts'

/** Live control waits for it and has asked in vain before, so a silent VTube Studio is soon given up. */
export const getModelConfigReloadStatus = folderCommand((installation, { args, log }) =>
  withOneShotSession(installation, log, async session => {
    await waitWhileBusy(session, installation, log, 5000)
    const end = Date.now() + 5000
    const sides = await readSides(
      withinBudget(session, () => end - Date.now()),
      installation,
    )
    return { ...compareSides(reloadRequestOf(args.record), sides) }
  }),
)

export const syncModelConfig = folderCommand((installation, { args, log }) =>
  withOneShotSession(installation, log, async session => {
    await waitWhileBusy(session, installation, log)
    return syncModelFile({ session, installation, request: reloadRequestOf(args.record), patience, log })
  }),
)

/** Switches to a background that may not have its hotkey yet. */
export const writeBackgroundAndTrigger = folderCommand((installation, { args, log }) =>
  withOneShotSession(installation, log, async session => {
    const name = textOf(args.record.trigger_bg_name)
    const files = await readBackgrounds(installation.backgrounds)
    const background =
      files.find(file => file.name === name) ?? files.find(file => backgroundKey(file.name) === backgroundKey(name))
    if (!background)
      return failed({ zh: '找不到该背景', en: 'There is no such background', ja: 'その背景はありません' })
    await waitWhileBusy(session, installation, log)
    const request = reloadRequestOf({})
    const synced = await syncModelFile({ session, installation, request, patience, log })
    if (!synced.success) return synced
    const { domains } = compareSides(request, await readSides(session, installation))
    const hotkeyID = domains.backgrounds.items.find(({ file }) => file === background.fileName)?.hotkeyID
    await fireHotkey(session, hotkeyID ?? '')
    return { success: true }
  }),
)

/** How long VTube Studio may refuse to change the model before the command helps itself. */
const patience = 10_000

/** These commands often follow a lost answer, when VTube Studio is busy but well, or a process that was ended. */
async function waitWhileBusy(
  session: Session,
  installation: Installation,
  log: (text: string) => void,
  milliseconds = 20_000,
): Promise<void> {
  const isRunning = (await runningProgram(installation)) !== null
  if (isRunning && (await session.connected(milliseconds))) await returnMissingModel(session, installation, log)
}
