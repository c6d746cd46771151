import { html } from 'lit-html'
import { isNobodyOnStage } from '../../../../../shared/results.ts'
import { showChoices } from '../../../components/choice-dialog.ts'
import type { Modal } from '../../../components/modal.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { isVtsClosed } from '../../../services/late-answer.ts'
import { readStored, writeStored } from '../../../services/stored-json.ts'

/** What takes VTube Studio or its model from the stage. */
export type RestartReason = keyof typeof questions

/** True when viewers would not notice, or when the user agrees. Ask before anything has begun. */
export async function askBeforeRestart(reason: RestartReason): Promise<boolean> {
  const { title, paragraphs, restart, cancel, maySilence } = questions[reason]
  if (maySilence && readStored(SILENCED_KEY) === 1) return true
  const loss = await lossOnStage()
  if (loss === 'nothing') return true
  let isForGood = false
  const follow = ({ currentTarget }: Event) => {
    isForGood = (currentTarget as HTMLInputElement).checked
  }
  const tick = () =>
    html`<label class="checkbox"><input type="checkbox" @change=${follow} />${i18n.t('livePresets.vtsRestartDontAsk')}</label>`
  const agrees = await showChoices<boolean>(dialog => {
    if (reason === 'pluginApi') closeOnceLetIn(dialog)
    return {
      art: 'spot-restart.svg',
      title: i18n.t(title),
      paragraphs: [
        ...[...paragraphs, ...(loss === 'items' ? ['cp.restart.itemsStayAway'] : [])].map(key => i18n.t(key)),
        ...(maySilence ? [tick()] : []),
      ],
      choices: [
        { answer: false, text: i18n.t(cancel), look: 'btn-ghost' },
        { answer: true, text: i18n.t(restart), look: 'btn-primary' },
      ],
    }
  })
  if (agrees && isForGood) writeStored(SILENCED_KEY, 1)
  return agrees === true
}

let apiQuestion: Modal<boolean> | undefined

/** The user has switched the API on himself, as the question says, and nothing needs to be restarted any more. */
function closeOnceLetIn(dialog: Modal<boolean>): void {
  if (!apiQuestion) apiService.onVtsChange(({ isConnected }) => isConnected && apiQuestion?.close(false))
  apiQuestion = dialog
}

const SILENCED_KEY = 'tvr_vts_restart_notice_dismissed_v1'

/** What viewers would miss. A model comes back, items do not. A VTube Studio that runs and tells nothing may show both. */
async function lossOnStage(): Promise<'nothing' | 'model' | 'items'> {
  const model = await apiService.cpGetCurrentModel()
  if (!model.success && !isNobodyOnStage(model)) return (await isVtsClosed()) ? 'nothing' : 'items'
  const items = await apiService.cpGetItems(false)
  if (!items.success || items.itemsInSceneCount > 0) return 'items'
  return model.success ? 'model' : 'nothing'
}

const usual = { cancel: 'common.cancel', restart: 'cp.restart.go', maySilence: false } as const

const questions = {
  livePreset: {
    ...usual,
    title: 'livePresets.vtsRestartTitle',
    paragraphs: ['livePresets.vtsRestartBody1', 'livePresets.vtsRestartBody2', 'livePresets.vtsRestartBody3'],
    restart: 'livePresets.vtsRestartContinue',
    maySilence: true,
  },
  newBackground: {
    ...usual,
    title: 'cp.restart.backgroundTitle',
    paragraphs: ['cp.restart.backgroundWhy', 'cp.restart.offStage'],
    maySilence: true,
  },
  /** They come to a VTube Studio that was running before. */
  newModels: {
    ...usual,
    title: 'cp.restart.modelsTitle',
    paragraphs: ['cp.restart.modelsWhy', 'cp.restart.offStage'],
    maySilence: true,
  },
  /** Turning the start with Windows on shows a model at once. */
  windowsStartup: {
    ...usual,
    title: 'cp.restart.startupTitle',
    paragraphs: ['cp.restart.startupWhy'],
    restart: 'cp.restart.startupGo',
  },
  /** So that the changes to its models are saved. */
  update: {
    ...usual,
    title: 'update.closesVts.title',
    paragraphs: ['update.closesVts.why'],
    restart: 'update.closesVts.go',
    cancel: 'update.later',
  },
  /** The user can also switch it on himself, without a restart. */
  pluginApi: {
    ...usual,
    title: 'cp.restart.apiTitle',
    paragraphs: ['cp.restart.apiByHand', 'cp.restart.apiByLauncher'],
    cancel: 'cp.restart.apiMyself',
  },
} as const
