import type { ReportHistoryEntry, ReportPageRead } from '../../../../shared/filing.ts'
import type { ViewProblem } from '../../../bridge/web-views.ts'
import { type RunResult, uploadBlockReason } from './report-controller.ts'
import { stageNames } from './steps.ts'

/** Message shown above the filing page. */
export interface Status {
  readonly kind: 'info' | 'ok' | 'warn'
  readonly text: string
}

export const signInStatus: Status = { kind: 'info', text: '请在下方页面用抖音 APP 扫码登录，登录后会自动继续。' }

export const signedOutStatus: Status = {
  kind: 'warn',
  text: '抖音登录已失效，请在下方页面重新扫码登录，登录后会自动继续。',
}

export const leftStatus: Status = {
  kind: 'info',
  text: '报备页已刷新或离开。点「后退」回到报备页后会自动重新填报。',
}

/** The site still shows the account that the user has signed out. The letter must not be filed for this account. */
export const stillSignedInStatus: Status = {
  kind: 'warn',
  text: '⚠️ 抖音页面仍显示已登录，未自动填报。请在下方页面里退出这个账号，再扫码登录。',
}

export const recordedStatus: Status = { kind: 'ok', text: '报备已提交，等待抖音审核即可。' }

/** This message doesn't ask the user to click again, since the letter could then be filed twice. */
export const doubtStatus: Status = {
  kind: 'warn',
  text: '⚠️ 不能确认这份授权书有没有提交成功。请点「查看历史报备记录」：有就不用再提交，没有就点「记录里没有，重新填报」。',
}

export const networkStatus: Status = {
  kind: 'warn',
  text: '⚠️ 连不上抖音服务器，网页没能正常打开。如果您看到过「是否允许Tavrin启动器访问网络」的系统提示，请选择「允许访问」；也请检查杀毒软件 / Windows 防火墙是否拦截了启动器联网，放行后点「网络已放行，重试」。',
}

/** Reloading hasn't removed the previous letter's images. The page may ask the user before it reloads. */
export const leftoverStatus: Status = {
  kind: 'warn',
  text: '⚠️ 页面上还留着上一份授权书的图片或结果，未自动填报。请刷新页面后重新打开，或点「改成手动填报」自己填。',
}

export const filedStatus: Status = {
  kind: 'ok',
  text: '这份授权书已提交，等待抖音审核即可（下面说明如何查看结果）。',
}

/** The launcher has recorded a submission, but the page doesn't show it any more. */
export const filedBeforeStatus: Status = {
  kind: 'warn',
  text: '这份授权书几分钟前可能已提交，所以没有再次填报。请点「查看历史报备记录」：有就不用再提交，没有就点「记录里没有，重新填报」。',
}

export function statusAfter(result: RunResult): Status {
  switch (result.outcome) {
    case 'submitted':
      return { kind: 'ok', text: '已为您提交，等待抖音审核即可（下面说明如何查看结果）。' }
    case 'clicked':
      return doubtStatus
    case 'marked':
      return {
        kind: 'ok',
        text: '已上传并勾选承诺，红框按钮就是「提交」，请您自行点击。提交后启动器会自动记录回执。',
      }
    case 'blocked':
      return { kind: 'warn', text: `暂时还不能自动上传：${result.error}（已切换为手动引导）` }
    case 'stopped': {
      const stage = stageNames[result.stage]
      return {
        kind: 'warn',
        text: `自动流程停在「${stage}」：${result.error}。图片文件夹已备好，也可以点「改成手动填报」自己填。`,
      }
    }
  }
}

export function problemStatus(problem: ViewProblem): Status {
  const text =
    problem === 'failed'
      ? '⚠️ 报备页加载失败，可以点「网页打不开？用系统浏览器」手动完成，或点「改成手动填报」。'
      : '⚠️ 内嵌网页出问题了（已中断自动填报）。可以点「刷新」重试，或点「改成手动填报」自己填。'
  return { kind: 'warn', text }
}

/** Describes the last filing. Empty when there is none. */
export function lastFilingText(entry: ReportHistoryEntry | undefined): string {
  if (!entry) return ''
  const time = new Date(entry.time)
  const two = (number: number) => String(number).padStart(2, '0')
  const day = [time.getFullYear(), two(time.getMonth() + 1), two(time.getDate())].join('-')
  const minute = [time.getHours(), time.getMinutes()].map(two).join(':')
  return `上次报备：${entry.characterName || '未知角色'} · ${day} ${minute} · 已提交`
}

export function isReady(page: ReportPageRead): boolean {
  return page.success && page.pageReady && page.loggedIn && !page.loginModalVisible
}

export function asksToSignIn(page: ReportPageRead): boolean {
  return page.success && page.ok && (page.loginModalVisible || !page.loggedIn)
}

/** True when the previous account is signed out, or another one is signed in. */
export function showsSignOut(page: ReportPageRead): boolean {
  return page.success && (page.loginModalVisible || page.headerLoginVisible || page.loginSignal === 'cookie')
}

/** True for a form without uploaded images. */
export function isEmptyForm(page: ReportPageRead): boolean {
  return page.success && page.uploadInputReady && page.uploadedImages === 0
}

/** Returns why the page can't be used, apart from a missing sign-in. Empty when it can. */
export function unusableReason(page: ReportPageRead): string {
  if (!page.success) return page.error ?? ''
  return page.pageReady ? '' : uploadBlockReason(page)
}

/** True only if a check has found that Douyin can't be reached. */
export function isOffline(page: ReportPageRead): boolean {
  return page.success && page.network?.reachable === false
}
