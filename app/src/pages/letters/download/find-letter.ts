/*
 * Finds the letter to download and hands it to `downloadSingleAuth`. Orders come from the local
 * user info. If there are some, the letter service is asked about each, and the user picks among
 * those that can be downloaded; if there are none, the user types an order number and model name.
 * Null or an empty list means that there is nothing to download, and whoever returns it has
 * already shown a warning where one is due.
 */
import type { LetterState, UserInfoRead } from '../../../../../shared/letters.ts'
import { errorText } from '../../../../../shared/results.ts'
import { apiService } from '../../../services/api-service.ts'
import { configService } from '../../../services/config-service.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { dialogManager } from '../../../utils/dialog-manager.ts'
import { showToast, showWarning } from '../../../utils/toast.ts'
import { validateOrderId } from '../../../utils/validators.ts'
import { type Character, charactersIn } from '../characters.ts'
import { whileLoading } from '../while-loading.ts'
import { type DownloadOptions, type DownloadResult, downloadSingleAuth } from './download-letter.ts'

type Letter = Pick<Character, 'name' | 'orderId'>

/** Lets the user choose a letter and downloads it. Never rejects. */
export async function showDownloadAuthDialog(options: DownloadOptions = {}): Promise<DownloadResult | undefined> {
  try {
    const letter = await findLetter(options.isEnteredByHand === true)
    if (!letter) return undefined
    // The platform from the records replaces one given in the options, even when none is found. A
    // failed lookup of the records ends in the catch below, before anything is downloaded.
    return await downloadSingleAuth(letter.orderId, letter.name, { ...options, platform: await platformOf(letter) })
  } catch (error) {
    console.error('[Douyin] 下载授权书失败:', error)
    showWarning(`下载失败: ${errorText(error)}`)
    return undefined
  }
}

async function platformOf({ orderId, name }: Letter): Promise<string | undefined> {
  const records = await apiService.getAuthRecordsByOrder(orderId)
  // The records of one order may name several models, so the name must match too. Without a match
  // the platform is undefined, which the download treats as Douyin.
  return records.find(({ characterenum }) => characterenum === name)?.platform
}

async function findLetter(isEnteredByHand: boolean): Promise<Letter | null> {
  const vtsPath = configService.getVtsPath()
  if (!vtsPath) return refuse('请先设置VTS路径')
  const userInfo = await apiService.getUserInfo(vtsPath)
  const characters = userInfo.success ? charactersIn(userInfo) : []
  // Models without an order ID can't be asked about, but stay in `characters` so that `whyNoOrder`
  // can tell them from having no models.
  const candidates = characters.filter(({ orderId }) => orderId !== '')
  if (candidates.length > 0) {
    const verdicts = await whileLoading('正在检查授权书状态...', verdictsOn(candidates))
    return chooseLetter(downloadableOf(verdicts))
  }
  // Also reached when the user info couldn't be read, so typing the order number still works then.
  const entered = await askManualAuthRecord()
  return entered || isEnteredByHand ? entered : refuse(whyNoOrder(userInfo, characters))
}

function whyNoOrder(userInfo: UserInfoRead, characters: readonly Character[]): string {
  if (!userInfo.success) return `没能读到本地记录：${reasonOf(userInfo)}`
  return characters.length > 0 ? '未找到订单号，请先启动模型' : '未找到已授权的模型，请先启动模型'
}

interface Verdict {
  readonly letter: Letter
  /** True when the letter service has answered. */
  readonly isAnswer: boolean
  /** Why the letter can't be downloaded. Null when it can. */
  readonly reason: string | null
}

/** Returns the letters that can be downloaded. Without any answer from the service, the user may try them all. */
function downloadableOf(verdicts: readonly Verdict[]): readonly Letter[] {
  const refused = verdicts.filter(({ reason }) => reason !== null)
  // One letter that can be downloaded is enough to drop the others silently: with the reasons
  // "审核中" and null, only the second letter is returned.
  if (refused.length < verdicts.length) return verdicts.flatMap(({ letter, reason }) => (reason === null ? letter : []))
  // A single real answer makes the refusals count. Only when all checks failed does the code go on
  // to offer the letters untested.
  if (verdicts.some(({ isAnswer }) => isAnswer)) {
    const reasons = refused.map(({ letter, reason }) => `${letter.name}：${reason}`).join('\n')
    showWarning(`现在还不能下载授权书：\n\n${reasons}\n\n审核通过后再点「下载授权书」。`)
    return []
  }
  showToast('没能从服务器读到授权状态，将使用本地订单号尝试下载。')
  return verdicts.map(({ letter }) => letter)
}

/** Checks one letter after the other, since each check starts a process. */
async function verdictsOn(letters: readonly Letter[]): Promise<readonly Verdict[]> {
  const verdicts: Verdict[] = []
  for (const letter of letters) verdicts.push({ letter, ...(await verdictOn(letter)) })
  return verdicts
}

async function verdictOn({ orderId, name }: Letter): Promise<Omit<Verdict, 'letter'>> {
  try {
    const status = await apiService.checkAuthDownloadStatus(orderId, name)
    // An unsuccessful status counts as no answer, unlike a successful one that refuses the letter.
    if (!status.success) return { isAnswer: false, reason: status.error || '状态查询失败' }
    return { isAnswer: true, reason: canDownloadAuthRecord(status) ? null : status.message || '尚未通过审核' }
  } catch (error) {
    console.warn('[Douyin] 查询授权书状态失败:', error)
    // Caught for each letter, so one failed check doesn't end the loop over the rest.
    return { isAnswer: false, reason: `查询失败（${errorText(error)}）` }
  }
}

function canDownloadAuthRecord(status: LetterState & { readonly success: true }): boolean {
  // The flags may arrive as text or number: `is_auth` "1" with `is_allowed` 1 passes even if
  // `can_download` is false. A missing flag becomes NaN and fails.
  return status.can_download === true || (Number(status.is_auth) === 1 && Number(status.is_allowed) === 1)
}

/** Asks the user which letter to download. A single letter needs no question. */
async function chooseLetter(letters: readonly Letter[]): Promise<Letter | null> {
  // An empty list gives null without a further message, since `downloadableOf` has already
  // explained it.
  if (letters.length < 2) return letters[0] ?? null
  const values = await dialogManager.show({
    title: '下载授权书',
    message: '以下授权书可以下载，请选择：',
    confirmText: '下载',
    cancelText: '取消',
    fields: [
      {
        name: 'record',
        label: '选择授权书',
        type: 'select',
        required: true,
        options: letters.map(({ name, orderId }, index) => ({
          value: String(index),
          label: `${name} (订单: ${orderId})`,
        })),
      },
    ],
  })
  // The form returns the index as text, so "1" picks the second letter. After cancelling, the
  // index is NaN, which finds no letter and gives null.
  return letters[Number(values?.record)] ?? null
}

async function askManualAuthRecord(): Promise<Letter | null> {
  const values = await dialogManager.show({
    title: '下载授权书',
    message: '没有从本地记录读到订单号，请手动输入已通过授权书的订单号和模型名。',
    confirmText: '继续下载',
    cancelText: '取消',
    fields: [
      {
        name: 'order_id',
        label: '订单号',
        required: true,
        placeholder: '请输入订单号',
        validate: value => validateOrderId(String(value)),
      },
      { name: 'character_name', label: '模型名', required: true, placeholder: '例如：小狗模型' },
    ],
  })
  // Null from a cancelled dialog passes through, and `findLetter` decides whether it deserves a
  // warning.
  return values && { orderId: String(values.order_id), name: String(values.character_name) }
}

/**
 * Returns null so that a caller can warn and give up in one statement.
 */
function refuse(message: string): null {
  showWarning(message)
  return null
}
