import { textOf } from '../../shared/records.ts'
import { failed } from '../failures.ts'
import { fireHotkey } from '../vts/actions/hotkeys.ts'
import { readHotkeyState } from '../vts/actions/reload-status.ts'
import { backgroundKey, readBackgrounds } from '../vts/background-files.ts'
import { type Installation, runningProgram } from '../vts/installation.ts'
import { returnMissingModel } from '../vts/model-file-reload.ts'
import { reloadRequestOf, reloadStatusOf } from '../vts/model-file-status.ts'
import { syncModelFile } from '../vts/model-file-sync.ts'
import { type Session, withinBudget, withOneShotSession } from '../vts/session.ts'
import { folderCommand } from './control-panel.ts'

/** Compares the model file with VTube Studio. Gives up after 5 s, since live control waits for the answer. */
export const getModelConfigReloadStatus = folderCommand((installation, { args, log }) =>
  withOneShotSession(installation, log, async session => {
    await waitWhileBusy(session, installation, log, 5000)
    const end = Date.now() + 5000
    const sides = await readHotkeyState(
      withinBudget(session, () => end - Date.now()),
      installation,
    )
    return { ...reloadStatusOf(reloadRequestOf(args.record), sides) }
  }),
)

export const syncModelConfig = folderCommand((installation, { args, log }) =>
  withOneShotSession(installation, log, async session => {
    await waitWhileBusy(session, installation, log)
    return syncModelFile({ session, installation, request: reloadRequestOf(args.record), retryMs, log })
  }),
)

/** Switches to a background, and first writes its hotkey if the model has none for it. */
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
    const synced = await syncModelFile({ session, installation, request, retryMs, log })
    if (!synced.success) return synced
    const { domains } = reloadStatusOf(request, await readHotkeyState(session, installation))
    const hotkeyID = domains.backgrounds.items.find(({ file }) => file === background.fileName)?.hotkeyID
    await fireHotkey(session, hotkeyID ?? '')
    return { success: true }
  }),
)

/** Milliseconds for which these commands retry while VTube Studio refuses to change the model. */
const retryMs = 10_000

/** Waits until VTube Studio answers. These commands often run after a lost answer, when VTube Studio is only busy. */
async function waitWhileBusy(
  session: Session,
  installation: Installation,
  log: (text: string) => void,
  milliseconds = 20_000,
): Promise<void> {
  const isRunning = (await runningProgram(installation)) !== null
  if (isRunning && (await session.connected(milliseconds))) await returnMissingModel(session, installation, log)
}
