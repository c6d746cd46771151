/*
 * Gives failed service calls one error type, with a stable code and, for known reasons, texts in
 * Chinese, English and Japanese. A failure starts either from a key of the table, whose entry is
 * reshaped into record members, or from a message that the service itself has sent. Both forms end
 * in the same call to `ActionFailure`, so whoever catches one can treat them alike.
 */
import { type Text, textMembers } from '../../shared/text.ts'
import { ActionFailure } from '../failures.ts'

/** A failed request to a web service. Its texts never contain the address or the data that was sent. */
export class ServiceFailure extends ActionFailure {
  /**
   * A message passed as an object is used as it is, so secrets must be masked before, as
   * `refusalOf` in `ask.ts` does.
   */
  constructor(reason: Reason | { readonly error: string; readonly code?: string }) {
    // For example, `tooSlow` yields the code `SERVICE_TIMEOUT` together with the texts of its
    // entry.
    const { error, ...members } = typeof reason === 'string' ? explained(known[reason]) : reason
    // Some pages show `error`, others `message`
    super(error, { ...members, message: error })
  }
}

/**
 * Follows the table: a new entry can be thrown at once, and a misspelled key doesn't compile.
 */
type Reason = keyof typeof known

interface KnownFailure extends Text {
  readonly code: string
}

/**
 * Separates the code first, so that `textMembers` receives nothing but the texts.
 */
function explained({ code, ...text }: KnownFailure) {
  return { code, ...textMembers('error', text) }
}

/**
 * `satisfies` checks that each entry has a code and its texts but keeps the exact keys; a plain
 * `Record<string, KnownFailure>` annotation would let `Reason` accept any string. The table may
 * stand below the class because the constructor reads it only when a failure is created, which
 * must not happen before this module has loaded.
 */
const known = {
  notSet: {
    code: 'SERVICE_NOT_SET',
    zh: '此版本的启动器未设置该服务的地址，暂时无法使用',
    en: 'This copy of the launcher does not know the address of this service',
    ja: 'このランチャーには、このサービスのアドレスが設定されていません',
  },
  notSecure: {
    code: 'SERVICE_NOT_SECURE',
    zh: '服务地址不安全，已停止连接',
    en: 'The address of the service is not secure; nothing was sent',
    ja: 'サービスのアドレスが安全ではないため、何も送信していません',
  },
  unreachable: {
    code: 'SERVICE_UNREACHABLE',
    zh: '无法连接服务器，请检查网络后重试',
    en: 'The service cannot be reached; check your network and try again',
    ja: 'サービスに接続できません。ネットワークを確認してもう一度お試しください',
  },
  wrongDate: {
    code: 'SERVICE_CERTIFICATE_DATE',
    zh: '无法安全连接服务器，请检查电脑的日期和时间是否正确',
    en: 'No secure connection to the service; check the date and time of your computer',
    ja: 'サービスに安全に接続できません。パソコンの日付と時刻が正しいか確認してください',
  },
  tooSlow: {
    code: 'SERVICE_TIMEOUT',
    zh: '连接超时，请检查网络后重试',
    en: 'The service did not answer in time; check your network and try again',
    ja: 'サービスから応答がありません。ネットワークを確認してもう一度お試しください',
  },
  broken: {
    code: 'SERVICE_ERROR',
    zh: '服务器暂时出错，请稍后重试',
    en: 'The service has a problem; try again later',
    ja: 'サービスに問題が発生しています。しばらくしてからもう一度お試しください',
  },
  notUnderstood: {
    code: 'SERVICE_ANSWER_INVALID',
    zh: '服务器返回了无法识别的内容，请稍后重试或更新启动器',
    en: 'The service answered something unknown; try again later or update the launcher',
    ja: 'サービスの応答を読み取れません。しばらくしてから試すか、ランチャーを更新してください',
  },
  signedOut: {
    code: 'SIGNED_OUT',
    zh: '请先登录账号',
    en: 'Sign in first',
    ja: '先にログインしてください',
  },
  signInReplaced: {
    code: 'SIGN_IN_REPLACED',
    zh: '之后又登录或退出了账号，这次登录已取消',
    en: 'You have signed in or out again since; this sign-in was cancelled',
    ja: 'その後に別のログインまたはログアウトがあったため、このログインは取り消されました',
  },
  folderUnknown: {
    code: 'VTS_FOLDER_UNKNOWN',
    zh: '请先设置VTS路径',
    en: 'Choose the VTube Studio folder first',
    ja: '先に VTube Studio のフォルダーを選択してください',
  },
  downloadRunning: {
    code: 'DOWNLOAD_RUNNING',
    zh: '该模型正在下载，请等待完成',
    en: 'This model is being downloaded already',
    ja: 'このモデルはすでにダウンロード中です',
  },
  downloadDamaged: {
    code: 'DOWNLOAD_DAMAGED',
    zh: '下载的文件不完整，请重新下载',
    en: 'The downloaded file is damaged; download it again',
    ja: 'ダウンロードしたファイルが破損しています。もう一度ダウンロードしてください',
  },
  notAModel: {
    code: 'DOWNLOAD_NOT_A_MODEL',
    zh: '服务器提供的文件不是模型文件，请联系客服',
    en: 'What the service offers is not a model file; please contact support',
    ja: 'サービスが提供したのはモデルファイルではありません。サポートにお問い合わせください',
  },
  modelInUse: {
    code: 'MODEL_IN_USE',
    zh: '模型已下载，但旧文件正在使用中。请先停止模型，再重新下载，无需重新传输',
    en: 'The model is here, but its old file is in use. Stop the model and download again; nothing is sent twice',
    ja: 'モデルは届いていますが、古いファイルが使用中です。モデルを停止して、もう一度ダウンロードしてください。再転送はありません',
  },
} as const satisfies Record<string, KnownFailure>
