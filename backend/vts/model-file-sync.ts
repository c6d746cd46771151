import { delay } from '../../shared/async/time-limit.ts'
import type { Answer } from '../../shared/results.ts'
import { failed, type Text } from '../failures.ts'
import { warnUser } from '../notices.ts'
import { readHotkeyState } from './actions/reload-status.ts'
import { ConnectionLost } from './errors.ts'
import type { ModelChange } from './hotkey-plan.ts'
import { closeProgram, type Installation, startProgram } from './installation.ts'
import { changeModelFile, requireModelFile } from './model-file.ts'
import { loadModel, reloadModelWithChanges, withoutAnswer } from './model-file-reload.ts'
import { type ReloadRequest, type ReloadStatus, reloadStatusOf, wantedChange } from './model-file-status.ts'
import type { Session } from './session.ts'

export interface SyncOptions {
  readonly session: Session
  readonly installation: Installation
  readonly request: ReloadRequest
  /** Milliseconds to retry while VTube Studio refuses to change the model. */
  readonly retryMs: number
  log(text: string): void
}

export interface SyncedModelFile {
  /** Tells the user what was done, in Chinese only. */
  readonly message: string
  readonly reloadDone: boolean
  readonly restartDone: boolean
  readonly applyMode: ReloadStatus['applyMode']
  /** The model that VTube Studio shows afterwards. */
  readonly modelID: string
  readonly statusAfter: ReloadStatus
}

/**
 * Applies everything that the request wants to the model's file and to VTube Studio, with at most one reload or
 * restart. Warns the user of backgrounds and overlay presets that can't be read: their hotkeys stay as they are.
 */
export async function syncModelFile(options: SyncOptions): Promise<Answer<SyncedModelFile>> {
  const { session, installation, request } = options
  const sides = await readHotkeyState(session, installation)
  sides.unreadable.forEach(warnUser)
  const status = reloadStatusOf(request, sides)
  const { modelID, applyMode } = status
  const missing = status.domains.expressions.missingHotkeyIDs
  if (missing.length > 0) return failed(hotkeysGone, { applyMode, modelID, statusAfter: status })
  if (applyMode === 'none') return done(options, upToDate, status)

  const change = wantedChange(request, sides)
  if (applyMode === 'reload') {
    const { retryMs } = options
    const outcome = await reloadModelWithChanges({ ...options, change, beginWithin: retryMs, returnWithin: retryMs })
    if (outcome === 'loaded' || outcome === 'loading') return done(options, reloaded, status)
    const isOnStage = (await session.request('CurrentModelRequest')).modelLoaded
    if (isOnStage) return failed(windowOpen, { applyMode, modelID })
    // VTube Studio has unloaded the model and loads none any more: only a restart brings the avatar back
  }
  await restart(options, modelID, change)
  return done(options, restarted, { ...status, applyMode: 'restart' })
}

async function done(options: SyncOptions, message: Text, before: ReloadStatus): Promise<Answer<SyncedModelFile>> {
  const { applyMode } = before
  const request = { ...options.request, restartFor: [] }
  const after =
    applyMode === 'none'
      ? before
      : reloadStatusOf(request, await readHotkeyState(options.session, options.installation))
  return {
    success: true,
    message: message.zh,
    reloadDone: applyMode === 'reload',
    restartDone: applyMode === 'restart',
    applyMode,
    modelID: after.modelID,
    statusAfter: after,
  }
}

/**
 * Restarts VTube Studio. Writes the model's file in between, since VTube Studio saves it on closing. If writing fails,
 * this throws only after the model is loaded again.
 */
async function restart({ session, installation }: SyncOptions, modelID: string, change: ModelChange): Promise<void> {
  const { startedWithSteam } = await session.request('StatisticsRequest')
  const others = await closeProgram(installation, session.port)
  const write = async () => changeModelFile(await requireModelFile(installation.models, { modelID }), change)
  const [written] = await Promise.allSettled([write()])
  await startProgram(installation, startedWithSteam, others)
  await waitForRestart(session)
  await loadAgain(session, modelID)
  if (written.status === 'rejected') throw written.reason
}

/**
 * Waits for an answer from the restarted VTube Studio. `connected` isn't enough: the old connection seems open for a
 * moment.
 */
async function waitForRestart(session: Session): Promise<void> {
  const deadline = Date.now() + 120_000
  while (await session.connected(deadline - Date.now())) {
    const state = await session.request('APIStateRequest').catch(withoutAnswer)
    if (state) return
    await delay(50)
  }
  throw new ConnectionLost('VTube Studio has not come back')
}

/** Loads the model again. VTube Studio may do so by itself, and gets three seconds for it. */
async function loadAgain(session: Session, modelID: string): Promise<void> {
  const began = Date.now()
  for (;;) {
    const model = await session.request('CurrentModelRequest', undefined, 60_000)
    if (model.modelLoaded && model.modelID === modelID) return
    if (model.modelLoaded || Date.now() - began > 3000) break
    await session.waitFor('ModelLoadedEvent', () => true, 300)
  }
  await loadModel(session, modelID, Date.now() + 60_000)
}

const upToDate: Text = {
  zh: '当前模型配置已是最新，无需重载',
  en: 'The model has all changes already',
  ja: 'モデルは最新の状態です',
}
const reloaded: Text = {
  zh: '模型配置已同步并完成一次重载',
  en: 'The model was reloaded with its changes',
  ja: '変更を反映してモデルを読み込み直しました',
}
const restarted: Text = {
  zh: 'VTube Studio 已重启，更改已生效',
  en: 'VTube Studio was restarted',
  ja: 'VTube Studio を再起動しました',
}
const hotkeysGone: Text = {
  zh: '当前模型中已没有这些快捷键，请取消更改并刷新表情列表',
  en: 'The model no longer has some of these shortcuts. Cancel the changes and refresh the list',
  ja: 'これらのショートカットの一部はもうモデルにありません。変更を取り消して一覧を更新してください',
}
const windowOpen: Text = {
  zh: '更改已保存，但 VTube Studio 暂时无法重新加载模型。请关闭其中打开的窗口后再试',
  en: 'Your changes are saved, but VTube Studio cannot load the model now. Close its open windows and try again',
  ja: '変更は保存されましたが、VTube Studio は今モデルを読み込めません。開いているウィンドウを閉じてもう一度お試しください',
}
