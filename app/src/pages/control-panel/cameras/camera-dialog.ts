/*
 * Shows the form for a camera's name, time and options, and returns what was entered. The plain
 * fields keep their values in the DOM and are read once, on submit; the guide lives in a
 * `GuideEditor`, which exists only if the question has a guide. The answer goes to `accepts`
 * first, and the dialog closes with it only if that returns true.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { field } from '../../../components/field.ts'
import { type Modal, showModal } from '../../../components/modal.ts'
import { i18n } from '../../../services/i18n.ts'
import { CAMERA_DEFAULT_TIME } from './camera-record.ts'
import { finished, type GuideDraft } from './guides/guide-draft.ts'
import { GuideEditor } from './guides/guide-editor.ts'

/**
 * The texts and first values of the form. The caller decides through this which parts appear and
 * which answers are valid.
 */
export interface CameraQuestion {
  readonly title: string
  readonly subtitle: string
  readonly name: string
  readonly seconds: number
  /** Text beside the time field. */
  readonly timeHint: string
  readonly asksForExpressions: boolean
  /** Null unless the user is a creator. */
  readonly guide: GuideDraft | null
  /** Called with the answer. Returns false to keep the dialog open. */
  readonly accepts: (answer: CameraAnswer) => boolean
}

export interface CameraAnswer {
  readonly name: string
  /** NaN if the time field is empty. */
  readonly seconds: number
  /**
   * False as well if the form had no box for expressions.
   */
  readonly withExpressions: boolean
  readonly guide: GuideDraft | null
}

/** Undefined when the user cancels. */
export async function askForCamera(question: CameraQuestion): Promise<CameraAnswer | undefined> {
  // The editor is created before there is a modal to redraw, so this starts as an empty function.
  // The editor must get `() => redraw()`, which looks the variable up at each call; given `redraw`
  // itself, it would keep the empty one.
  let redraw = () => {}
  const editor = question.guide && new GuideEditor(question.guide, question.name, () => redraw())
  return showModal<CameraAnswer>({
    layer: 'cp-dialog-overlay',
    // Runs again at each redraw. The editor is created outside, so its draft survives.
    content: modal => {
      redraw = () => modal.redraw()
      return cameraForm(question, editor, modal)
    },
  })
}

function cameraForm(question: CameraQuestion, editor: GuideEditor | null, modal: Modal<CameraAnswer>): TemplateResult {
  // The browser would otherwise submit the form and load a new page. If the answer is refused, the
  // dialog simply stays open with everything that was typed.
  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    const answer = answerIn(event.currentTarget as HTMLFormElement, editor)
    if (question.accepts(answer)) modal.close(answer)
  }
  // `novalidate` turns off the browser's own checks and messages, which leaves the decision to
  // `accepts`.
  return html`
    <form class="cp-dialog ${editor ? 'cp-dialog-wide' : ''}" novalidate @submit=${submit}>
      <header>
        <div class="cp-dialog-title">${question.title}</div>
        <div class="cp-dialog-subtitle">${question.subtitle}</div>
      </header>
      <div class="cp-cam-form ${editor ? 'has-guide' : ''}">
        ${nameField(question, editor)}${timeField(question)}${editor?.framing()}${editor?.names()}
        ${question.asksForExpressions ? expressionsBox() : nothing}
      </div>
      <div class="cp-dialog-buttons">
        <button class="cp-dialog-btn cancel" type="button" @click=${() => modal.close()}>${i18n.t('dialog.cancel')}</button>
        <button class="cp-dialog-btn primary" type="submit">${i18n.t('dialog.confirm')}</button>
      </div>
    </form>
  `
}

/**
 * Fields are found by their `name` attribute, so these names must match the ones in the templates.
 * A field that isn't in the form gives null, and the fallbacks apply. The guide is completed with
 * the trimmed name, the same one that the answer contains.
 */
function answerIn(form: HTMLFormElement, editor: GuideEditor | null): CameraAnswer {
  const input = (name: string) => form.elements.namedItem(name) as HTMLInputElement | null
  const name = input('name')?.value.trim() ?? ''
  return {
    name,
    seconds: input('seconds')?.valueAsNumber ?? Number.NaN,
    withExpressions: input('expressions')?.checked === true,
    guide: editor && finished(editor.draft, name),
  }
}

/**
 * Each keystroke passes the name to the editor, which otherwise knows only the name from the
 * question. The trimming waits until submit.
 */
function nameField({ name }: CameraQuestion, editor: GuideEditor | null): TemplateResult {
  const placeholder = i18n.t('cp.cameras.namePlaceholder')
  return field({
    id: 'cp-camera-name',
    label: i18n.t('cp.cameras.cameraName'),
    control: html`
      <input class="input" id="cp-camera-name" name="name" maxlength="40" value=${name} placeholder=${placeholder}
        @input=${({ currentTarget }: InputEvent) => editor?.rename((currentTarget as HTMLInputElement).value)} />
    `,
    ...(editor ? { hint: i18n.t('cp.cameras.cameraNameHelp') } : {}),
  })
}

/**
 * A number field makes `valueAsNumber` available, which gives NaN for empty input. Steps of 0.05
 * allow times such as 0.35.
 */
function timeField({ seconds, timeHint }: CameraQuestion): TemplateResult {
  const control = html`
    <span class="cp-cam-time">
      <input class="input" id="cp-camera-time" name="seconds" type="number" min="0" max="60" step="0.05" value=${seconds} />
      <span class="field-hint">${timeHint}</span>
    </span>
  `
  return field({ id: 'cp-camera-time', label: i18n.t('cp.cameras.transitionTimeSeconds'), control })
}

function expressionsBox(): TemplateResult {
  return html`<label class="checkbox"><input type="checkbox" name="expressions" />${i18n.t('cp.cameras.saveExpressions')}</label>`
}

/** Returns the default time if `seconds` is negative or no number. */
export function secondsOrDefault(seconds: number): number {
  // NaN fails every comparison, so one test covers both cases. A time of 0 is kept, which `seconds
  // || CAMERA_DEFAULT_TIME` would replace.
  return seconds >= 0 ? seconds : CAMERA_DEFAULT_TIME
}
