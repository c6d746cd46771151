/*
 * Asks in a modal how a downloaded letter is to be filed. Each button closes the box with its own
 * value, and that value travels through `showModal` back to the caller, which then starts the
 * filing. Nothing is filed here.
 */
import { html } from 'lit-html'
import { type Modal, showModal } from '../../../components/modal.ts'
import { readAutoSubmit } from '../../filing/auto-submit.ts'
import { hasFilingGuide } from '../guides.ts'

export type FillChoice = 'auto' | 'manual'

/** Asks the user how to file the letter. Null when they want to do it later. */
export async function showDouyinFillChoice(): Promise<FillChoice | null> {
  const choice = await showModal<FillChoice>({
    layer: 'modal',
    id: 'modal-douyin-fill-choice',
    closedBy: 'click',
    content: choiceBox,
  })
  // The button for later closes the box without a value. That becomes null, which the download
  // result keeps as its `fillMode`.
  return choice ?? null
}

function choiceBox(box: Modal<FillChoice>) {
  // Read while the box is drawn, so the card tells the user who will press the final submit button
  // under the current setting.
  const automatic = readAutoSubmit()
    ? '启动器打开抖音报备页，您扫码后自动上传图片、勾好承诺，并点击「提交」（也可以改为自己点）'
    : '启动器打开抖音报备页，您扫码后自动上传图片、勾好承诺，并把「提交」按钮标出来由您点击'
  // Promises the guide only under the flag that also decides whether `runManualFillFlow` opens it.
  const byHand = hasFilingGuide
    ? '打开图片文件夹和填报教程，由您自行前往抖音页面填写'
    : '打开图片文件夹，由您自行前往抖音页面填写'
  return html`
    <div class="dialog dialog-choice" tabindex="-1">
      <h2 class="dialog-title">授权书已下载完成</h2>
      <p class="dialog-message">接下来要把形象素材提交到抖音报备页，您想怎么做？</p>
      <div class="choice-cards">
        <button class="choice-card" id="btn-douyin-choice-auto" type="button" @click=${() => box.close('auto')}>
          <img src="assets/spot-robot.svg" alt="">
          <strong>自动填报（推荐）</strong>
          <span>${automatic}</span>
        </button>
        <button class="choice-card" id="btn-douyin-choice-manual" type="button" @click=${() => box.close('manual')}>
          <img src="assets/spot-folder.svg" alt="">
          <strong>手动填报</strong>
          <span>${byHand}</span>
        </button>
      </div>
      <div class="dialog-buttons">
        <button class="btn btn-ghost" id="btn-douyin-choice-cancel" type="button" @click=${() => box.close()}>稍后再说</button>
      </div>
    </div>
  `
}
