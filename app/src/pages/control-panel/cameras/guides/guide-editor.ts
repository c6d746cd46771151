/*
 * Keeps the guide draft of one camera and renders it in two parts, the framing with its diagram
 * and the fields for names and hints. A new framing, a moved figure, unlocking and renaming all
 * pass through `#change`, which replaces the draft and then asks for a redraw. Typing in a text
 * field replaces the draft without a redraw. As each edit makes a new draft object, read `draft`
 * again instead of keeping an earlier reference.
 */
import { html, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { field } from '../../../../components/field.ts'
import { select } from '../../../../components/select.ts'
import type { Language } from '../../../../config/features.ts'
import { i18n } from '../../../../services/i18n.ts'
import { guideDiagram } from './guide-diagram.ts'
import { type GuideDraft, guideOf, withCameraName, withGuide } from './guide-draft.ts'
import { OfficialCameraGuides } from './official-guides.ts'
import { PoseDrag } from './pose-drag.ts'

/** The part of the camera dialog for creators: the framing, and its names and hints in each language. */
export class GuideEditor {
  draft: GuideDraft
  /**
   * The name before the next `rename`, needed to tell whether the Chinese name still follows it.
   */
  #cameraName: string
  readonly #redraw: () => void
  /**
   * The pose is read through a callback because each change replaces the draft, and a stored pose
   * would go stale during a drag.
   */
  readonly #poseDrag = new PoseDrag(
    () => this.draft.guidePose,
    guidePose => this.#change({ guidePose }),
  )

  constructor(draft: GuideDraft, cameraName: string, redraw: () => void) {
    this.draft = draft
    this.#cameraName = cameraName
    this.#redraw = redraw
  }

  framing(): TemplateResult {
    const { officialGuideKey, guidePose: pose } = this.draft
    const guide = guideOf(this.draft)
    const officials = Object.values(OfficialCameraGuides.all)
    const options = officials.map(({ key, ...entry }) => ({
      value: key,
      label: OfficialCameraGuides.displayName(entry),
    }))
    const choice = select({
      id: 'cp-camera-guide',
      options: [{ value: '', label: i18n.t('cp.cameras.guideCustom') }, ...options],
      value: officialGuideKey,
      onChange: key => this.#change(withGuide(this.draft, key)),
    })
    return html`
      <div class="cp-cam-guide">
        ${field({ id: 'cp-camera-guide', label: i18n.t('cp.cameras.officialGuide'), control: choice })}
        ${guideDiagram({ guide, pose, poseDrag: guide ? null : this.#poseDrag })}
        ${guide ? this.#lock() : ''}
      </div>
    `
  }

  /** An official framing can't be changed until the creator makes it their own. */
  #lock(): TemplateResult {
    // Clears only the key, so the texts and the pose stay: from `official:half_body` the creator
    // goes on at x 50, y 112, scale 80. Picking the empty option in the list runs `withGuide`
    // instead and resets the pose to 50, 82, 52.
    return html`
      <span class="field-hint">${i18n.t('cp.cameras.guideTemplateLocked')}</span>
      <button class="btn btn-sm cp-cam-customise" type="button" @click=${() => this.#change({ officialGuideKey: '' })}
      >${i18n.t('cp.cameras.customizeGuideTemplate')}</button>
    `
  }

  names(): TemplateResult {
    const names = (language: Language, label: string, length: number) =>
      this.#text('nameI18n', language, i18n.t(label), length)
    const hints = (language: Language, label: string, length: number) =>
      this.#text('hintI18n', language, i18n.t(label), length)
    return html`
      <div class="cp-cam-names">
        <span class="field-hint">${i18n.t('cp.cameras.nameI18nHelp')}</span>
        ${names('zh-CN', 'cp.cameras.nameZh', 40)}${hints('zh-CN', 'cp.cameras.hintZh', 120)}
        ${names('en-US', 'cp.cameras.nameEn', 60)}${hints('en-US', 'cp.cameras.hintEn', 160)}
        ${names('ja-JP', 'cp.cameras.nameJa', 60)}${hints('ja-JP', 'cp.cameras.hintJa', 160)}
      </div>
    `
  }

  #text(texts: keyof GuideDraft['i18n'], language: Language, label: string, length: number): TemplateResult {
    const id = `cp-camera-${texts}-${language}`
    const { i18n: all } = this.draft
    const write = ({ currentTarget }: InputEvent) => {
      const { value } = currentTarget as HTMLInputElement
      // Copies from the current `this.draft`, not from `all`, which dates from the last render.
      // Since typing causes no redraw, `all` may lack what was typed in other fields meanwhile.
      this.draft = {
        ...this.draft,
        i18n: { ...this.draft.i18n, [texts]: { ...this.draft.i18n[texts], [language]: value } },
      }
    }
    // `live` compares with the input's actual value. Without it, lit-html would skip an update
    // back to the last rendered text, although the creator has typed something else since.
    const control = html`
      <input class="input" id=${id} maxlength=${length} .value=${live(all[texts][language] ?? '')} @input=${write} />
    `
    return field({ id, label, control })
  }

  /** Call this while the creator types the camera's name. */
  rename(name: string): void {
    // The old name has to be compared before it is overwritten, otherwise the Chinese name would
    // no longer match and stop following.
    this.#change(withCameraName(this.draft, this.#cameraName, name))
    this.#cameraName = name
  }

  /**
   * Merges only the top level, so a change of `i18n` must bring both names and hints.
   */
  #change(change: Partial<GuideDraft>): void {
    this.draft = { ...this.draft, ...change }
    this.#redraw()
  }
}
