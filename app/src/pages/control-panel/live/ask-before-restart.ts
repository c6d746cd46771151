import { html } from 'lit-html'
import { isNobodyOnStage } from '../../../../../shared/results.ts'
import { showChoices } from '../../../components/choice-dialog.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { isVtsClosed } from '../../../services/late-answer.ts'
import { readStored, writeStored } from '../../../services/stored-json.ts'
import type { Panel } from '../panel.ts'
import type { ModelConfigReloadStatus } from '../reload-status.ts'
import { restartsVts } from './reload-status-rules.ts'

/** Why VTube Studio has to restart or reload its model. */
export type RestartReason = keyof typeof questions

/** Returns true if viewers would not notice a restart, or if the user agrees. Call this before any change. */
export async function askBeforeRestart(reason: RestartReason): Promise<boolean> {
  const { title, paragraphs, restart, cancel, maySilence } = questions[reason]
  if (maySilence && readStored(SILENCED_KEY) === 1) return true
  if (!(await isAnythingOnStage())) return true
  let dontAskAgain = false
  const follow = ({ currentTarget }: Event) => {
    dontAskAgain = (currentTarget as HTMLInputElement).checked
  }
  const dontAskBox = () =>
    html`<label class="checkbox"><input type="checkbox" @change=${follow} />${i18n.t('livePresets.vtsRestartDontAsk')}</label>`
  const agrees = await showChoices<boolean>(() => ({
    art: 'spot-restart.svg',
    title: i18n.t(title),
    paragraphs: [
      ...[...paragraphs, 'cp.restart.itemsStayAway'].map(key => i18n.t(key)),
      ...(maySilence ? [dontAskBox()] : []),
    ],
    choices: [
      { answer: false, text: i18n.t(cancel), look: 'btn-ghost' },
      { answer: true, text: i18n.t(restart), look: 'btn-primary' },
    ],
  }))
  if (agrees && dontAskAgain) writeStored(SILENCED_KEY, 1)
  return agrees === true
}

/**
 * Returns true if the pending changes may be applied. Asks if they now need a restart, for a new background, while the
 * user was only told of a reload.
 */
export async function mayApply(told: ModelConfigReloadStatus, current: ModelConfigReloadStatus): Promise<boolean> {
  return !restartsVts(current) || restartsVts(told) || askBeforeRestart('newBackground')
}

/** Reads the pending changes again, and returns true if they may be applied. */
export async function mayApplyPending(
  panel: Pick<Panel, 'getModelConfigReloadState' | 'refreshModelConfigReloadState'>,
): Promise<boolean> {
  const told = panel.getModelConfigReloadState()
  return mayApply(told, await panel.refreshModelConfigReloadState({ notifyTabs: true }))
}

const SILENCED_KEY = 'tvr_vts_restart_notice_dismissed_v1'

/** True if VTube Studio shows a model or items. Also true if its answer fails, unless it is closed. */
async function isAnythingOnStage(): Promise<boolean> {
  const model = await apiService.cpGetCurrentModel()
  if (model.success) return true
  if (!isNobodyOnStage(model)) return !(await isVtsClosed())
  const items = await apiService.cpGetItems(false)
  return !items.success || items.itemsInSceneCount > 0
}

const defaults = { cancel: 'common.cancel', restart: 'cp.restart.go', maySilence: false } as const

const questions = {
  livePreset: {
    ...defaults,
    title: 'livePresets.vtsRestartTitle',
    paragraphs: ['livePresets.vtsRestartBody1', 'livePresets.vtsRestartBody2', 'livePresets.vtsRestartBody3'],
    restart: 'livePresets.vtsRestartContinue',
    maySilence: true,
  },
  newBackground: {
    ...defaults,
    title: 'cp.restart.backgroundTitle',
    paragraphs: ['cp.restart.backgroundWhy', 'cp.restart.offStage'],
    maySilence: true,
  },
  /** VTube Studio finds new models only when it starts. */
  newModels: {
    ...defaults,
    title: 'cp.restart.modelsTitle',
    paragraphs: ['cp.restart.modelsWhy', 'cp.restart.offStage'],
    maySilence: true,
  },
  /** Turning on the start with Windows loads a model at once. */
  windowsStartup: {
    ...defaults,
    title: 'cp.restart.startupTitle',
    paragraphs: ['cp.restart.startupWhy'],
    restart: 'cp.restart.startupGo',
  },
  /** VTube Studio is closed so that the changes of its models can be saved. */
  update: {
    ...defaults,
    title: 'update.closesVts.title',
    paragraphs: ['update.closesVts.why'],
    restart: 'update.closesVts.go',
    cancel: 'update.later',
  },
} as const
