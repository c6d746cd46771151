/*
 * Renders the filing dialog from the panel's current fields. `filingPanel` is the entry point: the
 * panel's modal calls it as its content callback, so each redraw reads status, steps and offers
 * afresh. The functions here keep no state of their own. A click goes to one of the panel's
 * actions, which changes the fields and triggers the next redraw; only the reload button calls the
 * page element directly.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { browserAddress, browserButton, browserContent, historyButtons } from '../../components/browser/browser.ts'
import { emojiToIcons } from '../../components/emoji-icons.ts'
import { REPORT_URL } from './report-address.ts'
import type { DouyinReportPanel } from './report-panel.ts'
import { noSteps, STEP_ORDER, type StepId, type Steps, stepLabels } from './steps.ts'

/** Buttons that are shown only when they are of use. */
export type Offer = 'pick' | 'logout' | 'browser' | 'retry' | 'list' | 'again'

/**
 * A new `Offer` needs a handler here to compile, but it stays invisible until `bar` also gets a
 * `way` line for it.
 */
export type PanelActions = Readonly<Record<Offer | 'close' | 'manual' | 'site', () => unknown>> & {
  setAutoSubmit(isOn: boolean): void
}

/**
 * `controller` is null until the first letter is opened, so `noSteps` fills the list until then.
 * The closing section depends on `isDone` alone, not on the kind of status, since an 'ok' status
 * also appears while the user still has to click submit.
 */
export function filingPanel(panel: DouyinReportPanel, actions: PanelActions): TemplateResult {
  const { status, lastFiling, isDone, controller, webview } = panel
  return html`
    <div class="dialog filing" tabindex="-1">
      <div class="filing-head">
        <h2 class="dialog-title">抖音开播报备</h2>
        <span id="douyin-report-history">${lastFiling}</span>
        <button class="btn btn-ghost dialog-close" id="btn-douyin-report-close" type="button"
          title="关闭（不影响启动器）" aria-label="关闭" @click=${actions.close}>✕</button>
      </div>
      <ol class="filing-steps">${STEP_ORDER.map(id => stepItem(id, controller?.steps ?? noSteps))}</ol>
      <p id="douyin-report-status" data-kind=${status.kind} role="status"><span>${emojiToIcons(status.text)}</span></p>
      ${isDone ? whatComesNext(actions) : nothing}
      ${bar(panel, actions)}
      ${browserContent('douyin-report-webview', webview.element)}
    </div>
  `
}

/**
 * An empty detail yields `nothing`, which drops the `title` attribute instead of leaving an empty
 * one. The hidden dot separates label and detail for screen readers.
 */
function stepItem(id: StepId, steps: Steps): TemplateResult {
  const { status, detail } = steps[id]
  const icons = { pending: '•', active: '⏳', done: '✅', failed: '⚠️' } as const
  return html`
    <li class="filing-step" data-douyin-step=${id} data-status=${status}>
      <span class="icon" aria-hidden="true">${icons[status]}</span>
      <strong>${stepLabels[id]}</strong>
      <span class="filing-detail" title=${detail || nothing}>${
        detail ? html`<span class="visually-hidden"> · </span>${emojiToIcons(detail)}` : nothing
      }</span>
    </li>
  `
}

/**
 * The link text is cut from `REPORT_URL`, the same constant that the `site` action opens, so the
 * two can't drift apart.
 */
function whatComesNext({ site, close }: PanelActions): TemplateResult {
  return html`
    <section id="douyin-report-done">
      <img src="assets/spot-stamp.svg" alt="">
      <strong>${emojiToIcons('✅ 已提交成功，这个窗口可以关掉了')}</strong>
      <ol>
        <li>接下来等抖音审核就行，通常 1~24 小时出结果。</li>
        <li>通过后抖音会给您发一条 <b>「通知消息」</b>（抖音 APP →「我」→ 右上角消息）。</li>
        <li>
          也可以随时在浏览器打开 <button class="link" id="btn-douyin-report-open-list" type="button" @click=${site}
            >${REPORT_URL.replace(/^https:\/\//, '')}</button> 点「查看历史报备记录」，状态显示<b>已通过</b>就能开播。
        </li>
      </ol>
      <button class="btn btn-primary" id="btn-douyin-report-done-close" type="button" @click=${close}>关闭窗口</button>
    </section>
  `
}

function bar({ webview, autoSubmit, offers }: DouyinReportPanel, actions: PanelActions): TemplateResult {
  const { element } = webview
  const reload = { icon: 'refresh-cw', emoji: '🔄', title: '刷新页面', onClick: () => element?.reload() }
  // `id` serves as offer, action key and end of the element id. With offers {'list'}, 'list' is
  // visible and 'pick' is in the DOM but hidden; 'manual' is no offer and therefore stays visible.
  const way = (id: Offer | 'manual', text: string, look = 'btn-ghost') => html`
    <button class="btn btn-sm ${look}" id="btn-douyin-report-${id}" type="button"
      ?hidden=${id !== 'manual' && !offers.has(id)} @click=${actions[id]}>${text}</button>
  `
  // `.checked` binds the property, because the attribute would only set the initial state of the
  // box.
  return html`
    <div class="browser-bar">
      ${historyButtons(element, 'btn-douyin-report')}
      ${browserButton({ id: 'btn-douyin-report-reload', ...reload })}
      ${browserAddress('douyin-report-address', REPORT_URL)}
      <label class="checkbox">
        <input type="checkbox" id="douyin-report-auto-submit" .checked=${autoSubmit}
          @change=${(event: Event) => actions.setAutoSubmit((event.currentTarget as HTMLInputElement).checked)}>
        自动帮我点「提交」
      </label>
      ${way('manual', '改成手动填报')}
      ${way('pick', '自己选图片', 'btn-primary')}
      ${way('logout', '不是我？切换抖音账号')}
      ${way('browser', element?.state.trouble ? '网页打不开？用系统浏览器' : '登录不了？用系统浏览器')}
      ${way('retry', '网络已放行，重试', 'btn-primary')}
      ${way('list', '查看历史报备记录')}
      ${way('again', '记录里没有，重新填报')}
    </div>
  `
}
