import { delay } from '../../shared/async/time-limit.ts'
import type { Answer } from '../../shared/results.ts'
import { readSides } from './actions/reload-status.ts'
import { ConnectionLost, failed, type Text } from './errors.ts'
import type { ModelChange } from './hotkey-plan.ts'
import { closeProgram, type Installation, startProgram } from './installation.ts'
import { changeModelFile, readModelFile } from './model-file.ts'
import { loadModel, reloadModelWithChanges, withoutAnswer } from './model-file-reload.ts'
import { compareSides, type ReloadRequest, type ReloadStatus, wantedChange } from './model-file-status.ts'
import type { Session } from './session.ts'

export interface SyncOptions {
  readonly session: Session
  readonly installation: Installation
  readonly request: ReloadRequest
  /** How long VTube Studio may refuse to change the model, in milliseconds. */
  readonly patience: number
  log(text: string): void
}

export interface SyncedModelFile {
  /** Chinese only. */
  readonly message: string
  readonly reloadDone: boolean
  readonly restartDone: boolean
  readonly applyMode: ReloadStatus['applyMode']
  /** The model on stage afterwards. */
  readonly modelID: string
  readonly statusAfter: ReloadStatus
}

/** Brings the model's file and the running VTube Studio to what is wanted, with one reload or one restart for all of it. */
export async function syncModelFile(options: SyncOptions): Promise<Answer<SyncedModelFile>> {
  const { session, installation, request } = options
  const sides = await readSides(session, installation)
  const status = compareSides(request, sides)
  const { modelID, applyMode } = status
  const missing = status.domains.expressions.missingHotkeyIDs
  if (missing.length > 0) return failed(hotkeysGone, { applyMode, modelID, statusAfter: status })
  if (applyMode === 'none') return done(options, upToDate, status)

  const change = wantedChange(request, sides)
  if (applyMode === 'reload') {
    const { patience } = options
    const outcome = await reloadModelWithChanges({ ...options, change, beginWithin: patience, returnWithin: patience })
    if (outcome === 'loaded' || outcome === 'loading') return done(options, reloaded, status)
    const isOnStage = (await session.request('CurrentModelRequest')).modelLoaded
    if (isOnStage) return failed(windowOpen, { applyMode, modelID })
    // VTube Studio takes no model from us any more; only a restart brings the avatar back.
  }
  await restart(options, modelID, change)
  return done(options, restarted, { ...status, applyMode: 'restart' })
}

async function done(options: SyncOptions, message: Text, before: ReloadStatus): Promise<Answer<SyncedModelFile>> {
  const { applyMode } = before
  const request = { ...options.request, restartFor: [] }
  const after =
    applyMode === 'none' ? before : compareSides(request, await readSides(options.session, options.installation))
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

/** VTube Studio saves the file when it closes, so it is written between its end and the new start. */
async function restart({ session, installation }: SyncOptions, modelID: string, change: ModelChange): Promise<void> {
  const { startedWithSteam } = await session.request('StatisticsRequest')
  const others = await closeProgram(installation, session.port)
  try {
    const file = await readModelFile(installation.models, { modelID })
    if (file) await changeModelFile(file, change)
  } finally {
    await startProgram(installation, startedWithSteam, others)
  }
  await untilBack(session)
  await bringBack(session, modelID)
}

/** For a moment the connection to the program that has ended passes for a living one, so only an answer counts. */
async function untilBack(session: Session): Promise<void> {
  const deadline = Date.now() + 120_000
  while (await session.connected(deadline - Date.now())) {
    const state = await session.request('APIStateRequest').catch(withoutAnswer)
    if (state) return
    await delay(50)
  }
  throw new ConnectionLost('VTube Studio has not come back')
}

/** VTube Studio may load its last model by itself; that is given some time first. */
async function bringBack(session: Session, modelID: string): Promise<void> {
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
  en: 'The model configuration is up to date',
  ja: 'モデルの設定は最新です',
}
const reloaded: Text = {
  zh: '模型配置已同步并完成一次重载',
  en: 'The model was reloaded with its new configuration',
  ja: '新しい設定でモデルを読み込み直しました',
}
const restarted: Text = {
  zh: 'VTube Studio 已重启，模型配置已生效',
  en: 'VTube Studio was restarted',
  ja: 'VTube Studio を再起動しました',
}
const hotkeysGone: Text = {
  zh: '当前模型中已没有这些快捷键，请取消更改并刷新表情列表',
  en: 'The model no longer has some of these hotkeys. Cancel the changes and refresh the list',
  ja: 'これらのホットキーの一部はもうモデルにありません。変更を取り消して一覧を更新してください',
}
const windowOpen: Text = {
  zh: '配置已写入，但 VTube Studio 暂时无法重新加载模型。请关闭其中的设置窗口后再试',
  en: 'The file is written, but VTube Studio cannot load the model now. Close its open windows and try again',
  ja: 'ファイルは書き込まれましたが、VTube Studio は今モデルを読み込めません。開いているウィンドウを閉じてもう一度お試しください',
}
