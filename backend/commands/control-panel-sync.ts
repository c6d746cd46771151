import { textOf } from '../../app/shared/records.ts'
import { fireHotkey } from '../vts/actions/hotkeys.ts'
import { readSides } from '../vts/actions/reload-status.ts'
import { backgroundKey, readBackgrounds } from '../vts/background-files.ts'
import { failed } from '../vts/errors.ts'
import { type Installation, runningProgram } from '../vts/installation.ts'
import { compareSides, reloadRequestOf } from '../vts/model-file-status.ts'
import { syncModelFile } from '../vts/model-file-sync.ts'
import { type Session, withOneShotSession } from '../vts/session.ts'
import { folderCommand } from './control-panel.ts'

export const getModelConfigReloadStatus = folderCommand((installation, { args, log }) =>
  withOneShotSession(installation, log, async session => {
    await waitWhileBusy(session, installation)
    return { ...compareSides(reloadRequestOf(args.record), await readSides(session, installation)) }
  }),
)

export const syncModelConfig = folderCommand((installation, { args, log }) =>
  withOneShotSession(installation, log, async session => {
    await waitWhileBusy(session, installation)
    const options = args.record
    return syncModelFile({
      session,
      installation,
      request: reloadRequestOf(options),
      milliseconds: loadingTime(options.reload_wait),
      log,
    })
  }),
)

/** Switches to a background that may not have its hotkey yet. */
export const writeBackgroundAndTrigger = folderCommand((installation, { args, log }) =>
  withOneShotSession(installation, log, async session => {
    const { trigger_bg_name, reload_wait } = args.record
    const name = backgroundKey(textOf(trigger_bg_name))
    const background = (await readBackgrounds(installation.backgrounds)).find(file => backgroundKey(file.name) === name)
    if (!background) return failed({ zh: '找不到该背景', en: 'There is no such background' })
    await waitWhileBusy(session, installation)
    const request = reloadRequestOf({})
    const synced = await syncModelFile({
      session,
      installation,
      request,
      milliseconds: loadingTime(reload_wait),
      log,
    })
    if (!synced.success) return synced
    const { domains } = compareSides(request, await readSides(session, installation))
    const hotkeyID = domains.backgrounds.items.find(({ file }) => file === background.fileName)?.hotkeyID
    await fireHotkey(session, hotkeyID ?? '')
    return { success: true }
  }),
)

/** These commands often follow a lost answer, when VTube Studio is busy but well. */
async function waitWhileBusy(session: Session, installation: Installation): Promise<void> {
  if (await runningProgram(installation)) await session.connected(20_000)
}

/** Big models take longer than the panel's figure, and the state read afterwards must be that of the loaded model. */
function loadingTime(reloadWait: unknown): number {
  return Math.max(Number(reloadWait) * 1000 || 0, 60_000)
}
