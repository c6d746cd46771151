/*
 * Renders the fixed introduction of the letters page: one side tells where the model can be used,
 * the other lists the three steps from application to filing. It takes no input and keeps no
 * state. Each side ends with a button that passes a tutorial's address to `openExternalUrl` when
 * clicked.
 */
import { html, type TemplateResult } from 'lit-html'
import { openExternalUrl } from '../../utils/open-external-url.ts'
import { DOUYIN_TUTORIAL_URL } from './guides.ts'
import { letterForm } from './letter-form.ts'

/** Explains what an authorisation letter is for and how to get it. */
export function letterGuide(): TemplateResult {
  const showCompanionGuide = () => openExternalUrl(letterForm.LIVE_COMPANION_USAGE_TUTORIAL_URL)
  // The button for filing by hand goes straight to `openExternalUrl`. Unlike `openGuideWindow()`
  // in `guides.ts`, it doesn't ask the launcher for a window first.
  return html`
    <section class="letter-guide">
      <div class="letter-guide-side">
        <h2>抖音版怎么用</h2>
        <p>这个角色在抖音「直播伴侣」和启动器（VTube Studio）里都能用。</p>
        <p>当您收到「授权书已下发」邮件后，直播伴侣-虚拟形象里也可以使用此模型。</p>
        <p>另外为稳妥起见，收到邮件后，您还需要在启动器的「申请授权书」点击「下载授权书 → 自动填报」，再报备一次。</p>
        <p>想了解如何在直播伴侣里使用模型，请查看<button class="link" id="btn-douyin-companion-tutorial" type="button"
          @click=${showCompanionGuide}>抖音直播伴侣使用教程</button></p>
      </div>
      <div class="letter-guide-side">
        <ol class="letter-steps">
          <li>
            <img src="assets/spot-form.svg" alt=""><strong>① 申请</strong>
            <span>点「申请授权书」，填好主播资料提交，然后等审核。</span>
          </li>
          <li>
            <img src="assets/spot-letter.svg" alt=""><strong>② 下载</strong>
            <span>记录显示「已通过」后，点右边的「点击下载」，授权书会下载到桌面。</span>
          </li>
          <li>
            <img src="assets/spot-robot.svg" alt=""><strong>③ 填报</strong>
            <span>按启动器的提示自动填报；自动填报用不了时，改用手动填报。</span>
          </li>
        </ol>
        <p>自动填报用不了（例如网页打不开）时，请参考<button class="link" id="btn-douyin-manual-tutorial" type="button"
          @click=${() => openExternalUrl(DOUYIN_TUTORIAL_URL)}>手动填报教程</button></p>
      </div>
    </section>
  `
}
