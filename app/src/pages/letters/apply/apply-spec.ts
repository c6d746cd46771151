import { html, render } from 'lit-html'
import type { StreamerDetails } from '../../../../../shared/letters.ts'
import { firstFilledText } from '../../../../../shared/records.ts'
import { icon } from '../../../components/icon.ts'
import type { DialogControls, DialogField } from '../../../utils/dialog-fields.ts'
import type { DialogContext, DialogOptions } from '../../../utils/form-dialog.ts'
import { openExternalUrl } from '../../../utils/open-external-url.ts'
import { validateEmail, validateOrderId } from '../../../utils/validators.ts'
import type { Character } from '../characters.ts'
import { letterForm, options } from '../letter-form.ts'
import type { LetterPreset } from '../letter-records.ts'
import { normalizePlatformOptionValue } from '../platforms.ts'
import type { DouyinApplyPlatformState } from './platform-state.ts'
import { type ApplyIntent, isSameStreamer } from './preset.ts'
import type { DouyinApplyVerifier } from './streamer-id-verifier.ts'

export interface ApplyForm {
  /** Known details of the letter. Null when the user still has to choose a model. */
  readonly letter: LetterPreset | null
  /** True when the letter hasn't been applied for yet. */
  readonly isNew: boolean
  readonly intent: ApplyIntent
  /** Details that the streamer has entered last. */
  readonly savedInfo: StreamerDetails
  /** Models that the user can choose, with their order numbers if known. */
  readonly models: readonly Character[]
  readonly platformState: DouyinApplyPlatformState
  readonly streamerIdVerifier: DouyinApplyVerifier
}

/** Describes the application form, both for new letters and for changes. */
export function buildApplyAuthDialogSpec(form: ApplyForm): DialogOptions {
  const streamerId = streamerIdField(form)
  form.platformState.attachField(streamerId)
  return {
    ...textsOf(form),
    cancelText: '取消',
    fields: [
      modelField(form),
      orderField(form),
      platformField(form),
      channelField(form),
      streamerNameField(form),
      streamerId,
      partyField(form),
      mailField(form),
    ],
  }
}

function textsOf({ letter, isNew, intent }: ApplyForm) {
  const { APPLY_DIALOG_INTENT } = letterForm
  const name = letter?.character_name ?? '这个角色'
  if (isNew) {
    const {
      APPLY_DIALOG_TITLE: title,
      APPLY_DIALOG_MESSAGE: message,
      APPLY_DIALOG_CONFIRM_TEXT: confirmText,
    } = letterForm
    return { title, message, confirmText }
  }
  if (intent === APPLY_DIALOG_INTENT.REBIND) {
    const {
      REBIND_DIALOG_TITLE: title,
      REBIND_DIALOG_MESSAGE: message,
      REBIND_DIALOG_CONFIRM_TEXT: confirmText,
    } = letterForm
    return { title, message, confirmText, afterRender: showCompanionHelp }
  }
  if (intent === APPLY_DIALOG_INTENT.LIVE_COMPANION) {
    const { LIVE_COMPANION_DIALOG_TITLE: title, LIVE_COMPANION_DIALOG_CONFIRM_TEXT: confirmText } = letterForm
    const message = `开通「${name}」的直播伴侣授权：核对下面的主播ID（抖音号），填错或换号直接改成新的即可。`
    return { title, message, confirmText }
  }
  const { EDIT_DIALOG_TITLE: title, EDIT_DIALOG_CONFIRM_TEXT: confirmText } = letterForm
  const message = `修改「${name}」的授权信息。已通过的授权书不会被重置；还在审核中的记录会重新提交审核。`
  return { title, message, confirmText }
}

/** Adds a link to the guide for Douyin's streaming program above the first field. */
function showCompanionHelp({ content }: DialogContext): void {
  const { LIVE_COMPANION_USAGE_TUTORIAL_TEXT: text, LIVE_COMPANION_USAGE_TUTORIAL_URL: address } = letterForm
  const help = document.createElement('div')
  help.className = 'companion-help'
  render(
    html`
      <p>使用已授权的抖音账号登录直播伴侣，按教程使用这个角色。查看教程无需修改资料或重新提交。</p>
      <button class="btn btn-outline" type="button" title=${text} @click=${() => openExternalUrl(address)}>
        ${icon('book-open', '📖')} ${text}
      </button>
    `,
    help,
  )
  content.querySelector('.field')?.before(help)
}

function modelField({ letter, models }: ApplyForm): DialogField {
  const name = letter?.character_name ?? ''
  const isMissing = name !== '' && !models.some(model => model.name === name)
  const missing = { value: name, label: `${name}（本地模型列表未找到）` }
  return {
    name: 'character_name',
    label: '选择模型',
    type: 'select',
    required: true,
    value: name,
    options: [...options(...models.map(model => model.name)), ...(isMissing ? [missing] : [])],
    disabled: name !== '' && !isMissing,
    ...(isMissing ? { hint: `本地模型列表里没有「${name}」，请在下拉框里确认要修改的模型` } : {}),
    onChange(value, formData) {
      if (!letter)
        fillIn(
          formData,
          models.find(model => model.name === value),
        )
    },
  }
}

/** Fills in the order number and the sales channel of the chosen model, if known. */
function fillIn({ order_id, wherebuy }: DialogControls, model: Character | undefined): void {
  if (order_id && model?.orderId) order_id.value = model.orderId
  if (wherebuy && model?.wherebuy) wherebuy.value = model.wherebuy
}

function orderField({ letter, isNew, models }: ApplyForm): DialogField {
  const isLocked = !isNew && Boolean(letter?.order_id)
  return {
    name: 'order_id',
    label: '订单号',
    required: true,
    value: (letter ? letter.order_id : models[0]?.orderId) ?? '',
    placeholder: '请输入订单号',
    readonly: isLocked,
    hint: isLocked ? '订单号与申请时一致，不能修改' : '如果已启动过此模型，订单号会自动填充',
    validate: value => validateOrderId(String(value)),
  }
}

function platformField({ platformState }: ApplyForm): DialogField {
  return {
    name: letterForm.PLATFORM_FIELD_NAME,
    label: '直播平台',
    type: 'select',
    required: true,
    value: normalizePlatformOptionValue(platformState.platform),
    options: letterForm.PLATFORM_OPTIONS,
    onChange: value => platformState.setPlatform(String(value)),
  }
}

/** Field for the sales channel. An unknown stored channel is added to the options. */
function channelField({ letter, models }: ApplyForm): DialogField {
  const known = letterForm.WHEREBUY_OPTIONS
  const value = firstFilledText(letter?.wherebuy, models[0]?.wherebuy, known[0]?.value)
  const isKnown = known.some(option => option.value === value)
  const choices = isKnown ? known : [...known, ...options(value)]
  return { name: 'wherebuy', label: '购买渠道', type: 'select', required: true, value, options: choices }
}

function streamerNameField({ letter, savedInfo }: ApplyForm): DialogField {
  return {
    name: 'streamer_name',
    label: '主播名',
    required: true,
    value: firstFilledText(letter?.streamer_name, savedInfo.streamer_name),
    placeholder: '请输入主播名',
    hint: letterForm.STREAMER_NAME_HINT_TEXT,
  }
}

/** Field for the streamer ID. Only a new letter proposes the last one, since a letter is valid for one ID. */
function streamerIdField({ letter, isNew, savedInfo, platformState, streamerIdVerifier }: ApplyForm): DialogField {
  return {
    name: letterForm.STREAMER_ID_FIELD_NAME,
    label: '主播ID',
    value: (isNew ? savedInfo.streamer_id : letter?.streamer_id) ?? '',
    placeholder: '请输入主播ID',
    validate(value) {
      const isKept = letter !== null && isSameStreamer(letter, platformState.platform, String(value))
      return isKept ? null : streamerIdVerifier.blockingMessageFor(String(value))
    },
  }
}

function partyField({ letter, savedInfo }: ApplyForm): DialogField {
  const value = firstFilledText(letter?.party_name, savedInfo.party_name)
  return { name: 'party_name', label: '公会名', value, placeholder: '没有公会可不填' }
}

function mailField({ letter, savedInfo }: ApplyForm): DialogField {
  return {
    name: 'mail',
    label: '邮箱',
    type: 'email',
    required: true,
    value: firstFilledText(letter?.mail, savedInfo.mail),
    placeholder: '请输入邮箱',
    hint: '请仔细检查邮箱格式，避免填写错误',
    validate: value => validateEmail(String(value)),
  }
}
