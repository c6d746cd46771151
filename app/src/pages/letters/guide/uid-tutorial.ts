/*
 * Shows a dialog with a picture of where to find the streamer ID, and above it a second window
 * with the same picture enlarged. Both are drawn from the state of one object: a failure flag and
 * a load counter decide what the dialog shows, while the viewer supplies the style of the enlarged
 * picture and asks for a redraw. The forms share this object through a getter that creates it on
 * first use. A separate helper calls a supplied opening function when an input first gets the
 * focus and its condition holds.
 */
import { html, type TemplateResult } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { icon } from '../../../components/icon.ts'
import { Modal } from '../../../components/modal.ts'
import { openExternalUrl } from '../../../utils/open-external-url.ts'
import { letterForm } from '../letter-form.ts'
import { DouyinUidImageViewer } from './image-viewer.ts'

const texts = letterForm

/** Shows an image that explains where to find the streamer ID. A click enlarges it to the whole window. */
export class DouyinUidTutorial {
  /**
   * The callback reads `#fullscreen` only when it runs. That field is initialised after this one,
   * so reading it right here would throw.
   */
  readonly viewer = new DouyinUidImageViewer(() => this.#fullscreen.redraw())
  #hasFailed = false
  /** Counts the attempts to load the image. Each needs a new element, or the browser wouldn't retry. */
  #attempt = 1
  readonly #guide = new Modal<void>({
    layer: 'modal',
    id: texts.UID_TUTORIAL_MODAL_ID,
    content: () => this.#guideView(),
  })
  readonly #fullscreen: Modal<void> = new Modal<void>({
    layer: 'modal',
    id: texts.UID_TUTORIAL_FULLSCREEN_ID,
    content: () => this.#fullscreenView(),
  })

  get isOpen(): boolean {
    return this.#guide.isOpen
  }

  get isFullscreenOpen(): boolean {
    return this.#fullscreen.isOpen
  }

  /**
   * Only a failure raises the key, for example from 1 to 2, which makes lit-html replace the image
   * element. After a successful load the key stays, so the element can be kept.
   */
  open(): void {
    if (this.#hasFailed) this.#attempt += 1
    this.#hasFailed = false
    void this.#guide.open()
  }

  close(): void {
    // The enlarged picture is a window of its own, so it must be closed too, or it could outlast
    // the guide.
    this.closeFullscreen()
    this.#guide.close()
  }

  openFullscreen(): void {
    this.viewer.reset()
    void this.#fullscreen.open()
  }

  closeFullscreen(): void {
    this.#fullscreen.close()
  }

  showImageFallback(): void {
    // The flag must be set before the redraw, because the view reads it to hide the image and
    // reveal the fallback.
    this.#hasFailed = true
    this.#guide.redraw()
  }

  #guideView(): TemplateResult {
    return html`
      <div class="dialog" tabindex="-1">
        <h2 class="dialog-title">${texts.UID_TUTORIAL_TITLE_TEXT}</h2>
        ${closeButton(texts.UID_TUTORIAL_CLOSE_ID, () => this.close())}
        ${keyed(this.#attempt, this.#image())}
        <div id=${texts.UID_TUTORIAL_IMAGE_FALLBACK_ID} ?hidden=${!this.#hasFailed}>
          <div class="empty-state">
            <img src="assets/spot-cloud.svg" alt="">
            <span>教程图片没能加载出来（可能是网络或防火墙拦截）。点下面的按钮用系统浏览器打开图片，按图片指引就能获取您的抖音主播ID。</span>
            <button class="btn btn-primary" id=${texts.UID_TUTORIAL_OPEN_IMAGE_ID} type="button"
              @click=${() => openExternalUrl(texts.DOUYIN_UID_TUTORIAL_IMAGE_URL)}>${icon('external-link')}在浏览器中打开图片</button>
          </div>
        </div>
        <p class="dialog-message">${icon('lightbulb', '💡')}${texts.UID_TUTORIAL_HINT_TEXT.replace('💡', '')}</p>
      </div>
    `
  }

  #image(): TemplateResult {
    return html`
      <img id=${texts.UID_TUTORIAL_IMAGE_ID} src=${texts.DOUYIN_UID_TUTORIAL_IMAGE_URL} alt="抖音主播ID 获取图文教程"
        ?hidden=${this.#hasFailed} @error=${() => this.showImageFallback()} @click=${() => this.openFullscreen()}>
    `
  }

  /**
   * A pointer or wheel event goes to the viewer, whose callback redraws this view with the new
   * `viewer.style`. A cancelled pointer counts as released, so an interrupted drag ends. Native
   * image dragging is off because it would cancel the pointer events.
   */
  #fullscreenView(): TemplateResult {
    const { viewer } = this
    return html`
      <img id=${texts.UID_TUTORIAL_FULLSCREEN_IMAGE_ID} src=${texts.DOUYIN_UID_TUTORIAL_IMAGE_URL}
        alt="抖音主播ID 获取图文教程（放大）" draggable="false" style=${viewer.style}
        @wheel=${(event: WheelEvent) => viewer.turnWheel(event)}
        @pointerdown=${(event: PointerEvent) => viewer.press(event)}
        @pointermove=${(event: PointerEvent) => viewer.move(event)}
        @pointerup=${(event: PointerEvent) => viewer.release(event)}
        @pointercancel=${(event: PointerEvent) => viewer.release(event)}>
      ${closeButton(texts.UID_TUTORIAL_FULLSCREEN_CLOSE_ID, () => this.closeFullscreen())}
      <span class="fullscreen-hint">${texts.UID_TUTORIAL_FULLSCREEN_HINT_TEXT}</span>
    `
  }
}

let tutorial: DouyinUidTutorial | undefined

/** Returns the guide that all forms and the shop share. */
export function getDouyinUidTutorial(): DouyinUidTutorial {
  tutorial ??= new DouyinUidTutorial()
  return tutorial
}

function closeButton(id: string, close: () => void): TemplateResult {
  return html`
    <button class="btn btn-ghost dialog-close" id=${id} type="button" title="关闭" aria-label="关闭" @click=${close}>✕</button>
  `
}

/** Opens the guide by itself the first time the user enters the streamer ID field of a form. */
export class DouyinUidTutorialAutoOpen {
  #hasShown = false
  readonly #isDouyin: () => boolean
  readonly #open: () => void

  constructor({ isDouyin, open }: { readonly isDouyin: () => boolean; readonly open: () => void }) {
    this.#isDouyin = isDouyin
    this.#open = open
  }

  attachInput(input: HTMLElement): void {
    input.addEventListener('focus', () => this.handleFocus())
  }

  handleFocus(): void {
    // A focus while another platform is selected doesn't use up the one automatic opening: the
    // guide can still appear at a later focus, once `#isDouyin()` returns true.
    if (this.#hasShown || !this.#isDouyin()) return
    // Set before opening, so that the field doesn't open the guide again when it regains the
    // focus.
    this.#hasShown = true
    // While the mouse button is pressed, a dialog wouldn't get the caret, and typed text would be lost
    if (document.activeElement?.matches(':active')) window.addEventListener('click', () => this.#open(), { once: true })
    else this.#open()
  }
}
