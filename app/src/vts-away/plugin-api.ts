import { Poll } from '../../../shared/async/poll.ts'
import { type ChoiceDialog, showChoices } from '../components/choice-dialog.ts'
import { apiService } from '../services/api-service.ts'
import { i18n } from '../services/i18n.ts'

/** What continues by itself once VTube Studio's plugin API is on. */
export type ApiPurpose = 'model' | 'panel' | 'connection'

/** `on`: the API is on. `restart`: the launcher may restart VTube Studio to turn it on. `off`: the user has declined. */
export type ApiAnswer = 'on' | 'restart' | 'off'

/**
 * Asks the user to turn on VTube Studio's plugin API, or to let the launcher restart VTube Studio for it. The question
 * closes as soon as the API is on.
 */
export async function askForPluginApi(purpose: ApiPurpose): Promise<ApiAnswer> {
  const answer = await showUntilApiIsOn<ApiAnswer | 'by hand'>(() => ({
    art: 'spot-restart.svg',
    title: i18n.t('vts.apiTitle'),
    paragraphs: [turnItOn[purpose], 'vts.apiByLauncher', 'cp.restart.itemsStayAway'].map(key => i18n.t(key)),
    choices: [
      { answer: 'by hand', text: i18n.t('vts.apiMyself'), look: 'btn-ghost' },
      { answer: 'restart', text: i18n.t('cp.restart.go'), look: 'btn-primary' },
    ],
  }))
  // The control panel shows by itself what it waits for
  if (answer === 'by hand') return purpose === 'model' ? waitForPluginApi() : 'off'
  return answer ?? 'off'
}

const turnItOn: Readonly<Record<ApiPurpose, string>> = {
  model: 'vts.apiForModel',
  panel: 'vts.apiForPanel',
  connection: 'vts.apiForConnection',
}

/** Waits until the user has turned on the plugin API for a launch. They may still change their mind. */
async function waitForPluginApi(): Promise<ApiAnswer> {
  const answer = await showUntilApiIsOn<ApiAnswer>(() => ({
    art: 'spot-plug.svg',
    title: i18n.t('vts.apiAwaited'),
    paragraphs: [i18n.t(turnItOn.model)],
    choices: [
      { answer: 'off', text: i18n.t('common.cancel'), look: 'btn-ghost' },
      { answer: 'restart', text: i18n.t('cp.restart.go'), look: '' },
    ],
  }))
  return answer ?? 'off'
}

const pollIntervalMs = 500

/** Shows a dialog that closes with the answer `on` as soon as VTube Studio's plugin API is on. */
async function showUntilApiIsOn<Answer>(
  describe: () => ChoiceDialog<Answer | 'on'>,
): Promise<Answer | 'on' | undefined> {
  let close = () => {}
  const poll = new Poll(pollIntervalMs, async () => {
    const { success, reason = '' } = await apiService.cpGetCurrentModel()
    if (success || answersOfOpenApi.includes(reason)) close()
  })
  poll.start()
  try {
    return await showChoices<Answer | 'on'>(dialog => {
      close = () => dialog.close('on')
      return describe()
    })
  } finally {
    poll.stop()
  }
}

/** Reasons for a failure that only a VTube Studio with an open plugin API can cause. */
const answersOfOpenApi = ['no_model', 'permission_asked']
