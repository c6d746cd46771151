import type { LetterApplied } from '../../../../../shared/letters.ts'
import type { ModelCatalogEntry } from '../../../../../shared/model-catalog.ts'
import { errorText } from '../../../../../shared/results.ts'
import { pageObjects } from '../../../js/page-objects.ts'
import { apiService } from '../../../services/api-service.ts'
import { configService } from '../../../services/config-service.ts'
import { reasonOf } from '../../../services/user-language.ts'
import type { DialogControls } from '../../../utils/dialog-fields.ts'
import { dialogManager } from '../../../utils/dialog-manager.ts'
import { showToast, showWarning } from '../../../utils/toast.ts'
import { accountMail } from '../../account/signed-in.ts'
import { type Character, characterName, charactersIn } from '../characters.ts'
import { DouyinUidTutorialAutoOpen, getDouyinUidTutorial } from '../guide/uid-tutorial.ts'
import { letterForm } from '../letter-form.ts'
import type { LetterPreset } from '../letter-records.ts'
import { whileLoading } from '../while-loading.ts'
import { type ApplyForm, buildApplyAuthDialogSpec } from './apply-spec.ts'
import { isApplyAuthSuccess, messagesAbout } from './outcome.ts'
import { DouyinApplyPlatformState } from './platform-state.ts'
import { type ApplyIntent, isSameStreamer, normalizeEditPreset } from './preset.ts'
import {
  ensureStreamerIdStatusElement,
  ensureStreamerIdTutorialTrigger,
  renderStreamerIdStatus,
} from './streamer-id-field.ts'
import { createStreamerIdVerifier, disposeActiveStreamerIdVerifier } from './streamer-id-verifier.ts'

export interface ApplyOptions {
  /** The letter to change. The form is for a new letter if this is missing or empty. */
  readonly preset?: LetterPreset
  readonly intent?: ApplyIntent
  /** True when this letter hasn't been applied for yet, so that only its model and order are known. */
  readonly isNew?: boolean
}

/** Shows the form with which the user applies for a letter or changes it. Never rejects. */
export async function showApplyAuthDialog(options: ApplyOptions = {}): Promise<{ cancelled: true } | undefined> {
  const preset = normalizeEditPreset(options.preset)
  const letter = Object.keys(preset).length > 0 ? preset : null
  endForm()
  try {
    const intent = options.intent ?? letterForm.APPLY_DIALOG_INTENT.EDIT
    const form = await prepareForm(letter, intent, !letter || options.isNew === true)
    if (!form) return undefined
    const key = letter ? `${letter.order_id} ${letter.character_name}` : 'new'
    const values = await fillInForm(form, unsent.get(key))
    unsent.delete(key)
    if (!values) return { cancelled: true }
    unsent.set(key, values)
    if (await submit(form, values)) unsent.delete(key)
  } catch (error) {
    console.error('[Douyin] 授权书:', error)
    showWarning(letter ? `修改失败: ${errorText(error)}` : `申请失败: ${errorText(error)}`)
  } finally {
    endForm()
  }
  return undefined
}

/** Entered details that the service hasn't accepted, by letter. The form shows them again at the next try. */
const unsent = new Map<string, Application>()

/** Ends the ID check and closes the guide when their form is closed. */
function endForm(): void {
  disposeActiveStreamerIdVerifier()
  getDouyinUidTutorial().close()
}

async function prepareForm(
  letter: LetterPreset | null,
  intent: ApplyIntent,
  isNew: boolean,
): Promise<ApplyForm | false> {
  const vtsPath = configService.getVtsPath()
  if (!vtsPath) return refuse('请先设置VTS路径')
  const scan = apiService.scanModelCatalog(vtsPath, false)
  // An existing letter can be changed even if the list of models can't be read
  const catalog = letter ? scan.catch(() => []) : scan
  const reading = Promise.all([apiService.getUserInfo(vtsPath), catalog])
  const [userInfo, entries] = await whileLoading('正在读取模型与主播资料…', reading)
  const characters = userInfo.success ? charactersIn(userInfo) : []
  const known = new Map(characters.map(character => [character.name, character]))
  // An existing letter may belong to any model
  const offered = letter ? entries : entries.filter(canHaveLetter)
  const names = [...new Set(offered.map(characterName))]
  const models = names.map(name => known.get(name) ?? { name, orderId: '', wherebuy: '' })
  if (!letter && models.length === 0) return refuse('未找到模型，请先设置VTS路径并扫描模型')
  const platformState = new DouyinApplyPlatformState(letter?.platform ?? letterForm.DEFAULT_APPLY_PLATFORM)
  const streamerIdVerifier = createStreamerIdVerifier({
    getPlatform: () => platformState.platform,
    onStatus: state => {
      const input = document.getElementById(`dialog-field-${letterForm.STREAMER_ID_FIELD_NAME}`)
      if (input) renderStreamerIdStatus(state, ensureStreamerIdStatusElement(input))
    },
  })
  platformState.attachVerifier(streamerIdVerifier)
  return {
    letter: letter && withChannel(letter, characters),
    isNew,
    intent,
    savedInfo: { mail: accountMail(), ...configService.getUserInfo(), ...(userInfo.success && userInfo.user_info) },
    models,
    platformState,
    streamerIdVerifier,
  }
}

/** Adds where the letter's model was bought, since the letter service doesn't always know it. */
function withChannel(letter: LetterPreset, characters: readonly Character[]): LetterPreset {
  const order =
    characters.find(({ orderId }) => orderId === letter.order_id) ??
    characters.findLast(({ name }) => name === letter.character_name)
  return { wherebuy: order?.wherebuy ?? '', ...letter }
}

/** True for encrypted models. Only these are sold, and only sold models have letters. */
function canHaveLetter({ source_type, corrupted }: ModelCatalogEntry): boolean {
  return source_type === 'encrypted' && !corrupted
}

type Application = Required<LetterPreset>

async function fillInForm(form: ApplyForm, before: Application | undefined): Promise<Application | null> {
  const spec = buildApplyAuthDialogSpec(form)
  const values = await dialogManager.show({
    ...spec,
    afterRender(context) {
      spec.afterRender?.(context)
      form.platformState.attachForm(context)
      if (before) restoreValues(form, context.formData, before)
      const input = context.formData[letterForm.STREAMER_ID_FIELD_NAME]
      if (input) addStreamerIdHelp(form, input)
    },
  })
  if (!values) return null
  const text = (name: keyof Application) => String(values[name] ?? '')
  return {
    order_id: text('order_id'),
    character_name: text('character_name'),
    platform: text('platform'),
    wherebuy: text('wherebuy'),
    streamer_name: text('streamer_name'),
    streamer_id: text('streamer_id'),
    party_name: text('party_name'),
    mail: text('mail'),
  }
}

function restoreValues({ platformState }: ApplyForm, controls: DialogControls, before: Application): void {
  for (const [name, text] of Object.entries(before)) {
    const control = controls[name]
    if (control) control.value = text
  }
  platformState.setPlatform(before.platform)
}

function addStreamerIdHelp({ platformState, streamerIdVerifier }: ApplyForm, input: { value: string } & HTMLElement) {
  platformState.attachHelp(ensureStreamerIdTutorialTrigger(input))
  ensureStreamerIdStatusElement(input)
  input.addEventListener('blur', () => streamerIdVerifier.scheduleCheck(input.value))
  new DouyinUidTutorialAutoOpen({
    isDouyin: () => platformState.isDouyin,
    open: () => getDouyinUidTutorial().open(),
  }).attachInput(input)
}

/** Sends the application. True when the service has accepted it. */
async function submit(form: ApplyForm, application: Application): Promise<boolean> {
  const { letter, isNew, platformState, streamerIdVerifier } = form
  const { order_id, character_name, platform, wherebuy, streamer_name, streamer_id, party_name, mail } = application
  platformState.setPlatform(platform)
  const isKept = letter !== null && isSameStreamer(letter, platform, streamer_id)
  const checking = streamerIdVerifier.gateSubmit(streamer_id, { order_id, character_name, platform }, isKept)
  const gate = await (platformState.isDouyin ? whileLoading('正在验证抖音ID…', checking) : checking)
  if (!gate.allowed) return refuse(gate.message)

  const sending = apiService.applyDouyinAuth(
    order_id,
    character_name,
    platform,
    wherebuy,
    streamer_name,
    streamer_id,
    mail,
    party_name,
  )
  const answer = await whileLoading(isNew ? '正在提交申请...' : '正在保存修改...', sending)
  if (!isApplyAuthSuccess(answer)) {
    // The service may have accepted the application although its answer was lost
    if (answer.code?.startsWith('SERVICE_')) void pageObjects.douyinPage.loadRecords()
    return refuse(refusalText(answer, !isNew))
  }
  configService.setUserInfo({ streamer_name, streamer_id, party_name, mail, platform })
  const { success, warnings } = messagesAbout(answer, { isEdit: !isNew, platform })
  // This message takes longer to read than others
  showToast(success, 'success', 15_000)
  for (const warning of warnings) showWarning(warning)
  void pageObjects.douyinPage.loadRecords()
  return true
}

function refusalText(answer: LetterApplied, isEdit: boolean): string {
  return reasonOf(answer) || (isEdit ? '修改失败，请稍后重试' : '申请提交失败，请稍后重试')
}

function refuse(message: string): false {
  showWarning(message)
  return false
}
