import { addresses } from '../../config/addresses.ts'

/** Texts, options and limits of the application form and of the streamer ID guide. */
export const letterForm = {
  /** Milliseconds after the user has left the field until the ID is checked. */
  STREAMER_ID_VERIFY_DEBOUNCE_MS: 800,
  STREAMER_ID_FIELD_NAME: 'streamer_id',
  PLATFORM_FIELD_NAME: 'platform',
  DEFAULT_APPLY_PLATFORM: '抖音',
  /** Fields that identify the letter, so an edit can't change them. */
  EDIT_LOCKED_FIELDS: ['character_name', 'order_id'],
  PLATFORM_OPTIONS: options('抖音', 'TT语音', '快手', 'B站', '其他'),
  WHEREBUY_OPTIONS: options('淘宝', 'orvalmart', '启动器-商城', '启动器-皮套商城', '免费模型激活'),
  PLATFORM_CODE_ALIASES: { other: '其他', website: '其他' },
  APPLY_DIALOG_MODE: { APPLY: 'apply', EDIT: 'edit' },
  APPLY_DIALOG_INTENT: { EDIT: 'edit', LIVE_COMPANION: 'live-companion', REBIND: 'rebind-streamer' },

  APPLY_DIALOG_TITLE: '申请授权书',
  APPLY_DIALOG_MESSAGE: '这个角色在抖音「直播伴侣」和启动器（VTube Studio）里都能用。请填写以下信息申请授权书。',
  APPLY_DIALOG_CONFIRM_TEXT: '提交申请',
  EDIT_DIALOG_TITLE: '修改授权书信息',
  EDIT_DIALOG_CONFIRM_TEXT: '保存修改',
  LIVE_COMPANION_DIALOG_TITLE: '开通直播伴侣授权',
  LIVE_COMPANION_DIALOG_CONFIRM_TEXT: '提交开通',
  REBIND_DIALOG_TITLE: '换绑主播（修改抖音ID）',
  REBIND_DIALOG_MESSAGE:
    '这个角色已经开通直播伴侣，可以在这里换主播：把下面的主播ID 改成新的抖音号（纯数字），提交后旧号会自动移出、新号立即生效。',
  REBIND_DIALOG_CONFIRM_TEXT: '保存并重新下发',
  LIVE_COMPANION_USAGE_TUTORIAL_TEXT: '查看抖音直播伴侣使用教程',
  LIVE_COMPANION_USAGE_TUTORIAL_URL: addresses.companionGuide,

  APPLY_SUCCESS_MESSAGE: [
    '申请已提交 ✅',
    '这个角色在抖音「直播伴侣」和启动器（VTube Studio）里都能用。',
    '审核通过后会收到《授权书已下发》的邮件；超过 24 小时还没收到，请联系客服咨询。',
    '通过后回到这里，记录会显示「已通过」，点右边的「点击下载」下载授权书，再按提示填报。',
  ].join('\n\n'),
  EDIT_SUCCESS_MESSAGE: [
    '修改已提交 ✅',
    '已通过的授权书不会被重置；还在审核中的记录会重新进入「待审核」，并会重新收到一封确认邮件。',
    '回到这里点「刷新」就能看到最新审核状态。',
  ].join('\n\n'),
  /** Shown in place of the texts about the review, for platforms that require no letter. */
  NO_LETTER_NEEDED_MESSAGE: '提交成功 ✅\n\n该平台无需授权书，不用等待审核，可以直接用这个角色直播。',
  LIVE_COMPANION_SUCCESS_TEXT: '直播伴侣授权已开通 ✅',
  LIVE_COMPANION_FAILURE_FALLBACK_TEXT: '开通失败，请稍后重试或联系客服',

  STREAMER_NAME_HINT_TEXT: '填主播名，中英文数字能认出来就行，表情或特殊符号不用填',
  STREAMER_ID_STATUS_CLASS: 'douyin-streamer-id-status',
  STREAMER_ID_HELP_HINT_TEXT: '抖音平台必填（用于核对授权书）',
  STREAMER_ID_TRIGGER_TEXT: '如何获取？',
  STREAMER_ID_HELP_CLASS: 'douyin-streamer-id-help',
  STREAMER_ID_HELP_HINT_CLASS: 'douyin-streamer-id-help-hint',
  STREAMER_ID_TRIGGER_CLASS: 'douyin-uid-tutorial-trigger',

  UID_TUTORIAL_MODAL_ID: 'modal-douyin-uid-tutorial',
  UID_TUTORIAL_IMAGE_ID: 'douyin-uid-tutorial-image',
  UID_TUTORIAL_IMAGE_FALLBACK_ID: 'douyin-uid-tutorial-image-fallback',
  UID_TUTORIAL_OPEN_IMAGE_ID: 'btn-douyin-uid-tutorial-open-image',
  UID_TUTORIAL_CLOSE_ID: 'btn-douyin-uid-tutorial-close',
  UID_TUTORIAL_FULLSCREEN_ID: 'modal-douyin-uid-tutorial-fullscreen',
  UID_TUTORIAL_FULLSCREEN_IMAGE_ID: 'douyin-uid-tutorial-fullscreen-image',
  UID_TUTORIAL_FULLSCREEN_CLOSE_ID: 'btn-douyin-uid-tutorial-fullscreen-close',
  UID_TUTORIAL_TITLE_TEXT: '如何获取抖音主播ID？',
  UID_TUTORIAL_HINT_TEXT: '💡 点击图片可放大查看 | 请按照图片指引获取您的抖音主播ID',
  UID_TUTORIAL_FULLSCREEN_HINT_TEXT: '点击背景关闭 | 滚轮或双指缩放 | 拖动查看',
  DOUYIN_UID_TUTORIAL_IMAGE_URL: addresses.streamerIdPicture,
  UID_IMAGE_MIN_ZOOM: 1,
  UID_IMAGE_MAX_ZOOM: 6,
  /** Factor by which one notch of the mouse wheel zooms. */
  UID_IMAGE_WHEEL_FACTOR: 1.18,
} as const

export function options(...values: readonly string[]) {
  return values.map(value => ({ value, label: value }))
}
