/*
 * Asks for the offsets that fit a camera to a model's build, by preset or by slider. The stored
 * adjustments become a complete draft, which lives in the closure of the open dialog. Presets and
 * sliders change it through one callback that swaps the draft and redraws, so the view is always
 * drawn from the latest draft. Saving turns the draft back into adjustments, or into null if
 * nothing is shifted.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { type Modal, showModal } from '../../../components/modal.ts'
import { i18n } from '../../../services/i18n.ts'
import { inUserLanguage } from '../../../services/user-language.ts'
import { valueSlider } from '../value-slider.ts'
import { BODY_TYPE_PRESETS, type BodyType, type BodyTypeAdjustments } from './body-types.ts'
import { withEmphasis } from './emphasis.ts'

export interface BodyTypeQuestion {
  readonly title: string
  readonly subtitle?: string
  readonly note: string
  /**
   * With null, the dialog starts at `youth` with all sliders at 0.
   */
  readonly adjustments: BodyTypeAdjustments | null
}

export interface BodyTypeAnswer {
  /** Null removes the adjustments. */
  readonly adjustments: BodyTypeAdjustments | null
  /** Message that confirms the change. */
  readonly done: string
}

/**
 * All offsets are required here, so that the sliders have a number to show. The label is left out
 * because saving takes it from the preset.
 */
type Draft = Required<Omit<BodyTypeAdjustments, 'label'>> & { readonly preset: BodyType }

/** Undefined when the user cancels. */
export function askForBodyType(question: BodyTypeQuestion): Promise<BodyTypeAnswer | undefined> {
  let draft = draftOf(question.adjustments)
  return showModal<BodyTypeAnswer>({
    layer: 'cp-dialog-overlay',
    content: modal => {
      // The draft is replaced before the redraw, since `content` reads the variable again when it
      // runs. The other way round, the dialog would show the previous values.
      const change = (changed: Partial<Draft>) => {
        draft = { ...draft, ...changed }
        modal.redraw()
      }
      return view(question, draft, change, modal)
    },
  })
}

type Change = (change: Partial<Draft>) => void

function view(
  { title, subtitle, note }: BodyTypeQuestion,
  draft: Draft,
  change: Change,
  modal: Modal<BodyTypeAnswer>,
): TemplateResult {
  // Clearing answers with null adjustments, which the caller stores. Cancelling closes without an
  // answer, which the caller takes as no change.
  const clear = () => modal.close({ adjustments: null, done: i18n.t('cp.cameras.bodyCleared') })
  const save = () => modal.close({ adjustments: adjustmentsOf(draft), done: i18n.t('cp.cameras.bodySaved') })
  return html`
    <div class="cp-dialog" tabindex="-1">
      <header>
        <div class="cp-dialog-title">${title}</div>
        ${subtitle ? html`<div class="cp-dialog-subtitle">${subtitle}</div>` : nothing}
      </header>
      <p>${withEmphasis(note)}</p>
      <div class="field">
        <span>${i18n.t('cp.cameras.bodyPreset')}</span>
        <div class="cp-body-presets">${bodyTypes.map(type => presetButton(type, draft, change))}</div>
        <span class="field-hint">${i18n.t('cp.cameras.bodyFineTune')}</span>
      </div>
      <div class="cp-dialog-values">${sliders.map(each => offsetSlider(each, draft, change))}</div>
      <div class="cp-dialog-buttons">
        <button class="cp-dialog-btn btn-ghost cp-dialog-clear" type="button" @click=${clear}>${i18n.t('cp.cameras.bodyClear')}</button>
        <button class="cp-dialog-btn cancel" type="button" @click=${() => modal.close()}>${i18n.t('dialog.cancel')}</button>
        <button class="cp-dialog-btn primary" type="button" @click=${save}>${i18n.t('dialog.save')}</button>
      </div>
    </div>
  `
}

const bodyTypes = Object.keys(BODY_TYPE_PRESETS) as BodyType[]

/** Height of each figure in pixels. */
const figureHeights: Readonly<Record<BodyType, number>> = { youth: 54, adult: 62, teen: 46, child: 36, chibi: 30 }

function presetButton(type: BodyType, draft: Draft, change: Change): TemplateResult {
  // Without the two names, what remains is the four offsets. As a preset has all four, choosing
  // one overwrites every slider: `chibi` sets size -20 and height 5, and puts a shifted x or
  // rotation back to 0.
  const { label, labelEn, ...offsets } = BODY_TYPE_PRESETS[type]
  const isChosen = type === draft.preset
  // The set drops the second name if the user's language gives the same text as the English label.
  const names = new Set([inUserLanguage(label), labelEn])
  return html`
    <button class=${isChosen ? 'active' : ''} type="button" aria-pressed=${isChosen}
      @click=${() => change({ preset: type, ...offsets })}>
      <span class="cp-body-figure"><img src="assets/camera-guide-model.svg" alt="" height=${figureHeights[type]} /></span>
      ${[...names].map(name => html`<span>${name}</span>`)}
    </button>
  `
}

/**
 * `member` must be the name of an offset in the draft: it selects the value shown, the value
 * changed and the id of the slider. `limit` applies in both directions, so 50 means -50 to 50.
 */
const sliders = [
  { member: 'sizeOffset', label: 'cp.cameras.bodySize', limit: 50 },
  { member: 'yOffset', label: 'cp.cameras.bodyUpDown', limit: 50 },
  { member: 'xOffset', label: 'cp.cameras.bodyLeftRight', limit: 50 },
  { member: 'rotationOffset', label: 'cp.cameras.bodyRotation', limit: 90 },
] as const

function offsetSlider(
  { member, label, limit }: (typeof sliders)[number],
  draft: Draft,
  change: Change,
): TemplateResult {
  return valueSlider({
    id: `cp-body-${member}`,
    label: i18n.t(label),
    min: -limit,
    max: limit,
    value: draft[member],
    fromMiddle: true,
    // Only the moved offset changes. The preset stays chosen, so its button remains highlighted
    // after fine-tuning.
    onInput: value => change({ [member]: value }),
    ...(member === 'rotationOffset' ? { unit: '°' } : {}),
  })
}

function draftOf(adjustments: BodyTypeAdjustments | null): Draft {
  // Stored adjustments may lack members, and null has none at all. Each missing offset counts as
  // 0.
  const { preset, sizeOffset = 0, yOffset = 0, xOffset = 0, rotationOffset = 0 } = adjustments ?? {}
  // A stored preset is any text. One that is not among the known builds falls back to `youth`, but
  // the stored offsets are kept.
  return { preset: bodyTypes.find(type => type === preset) ?? 'youth', sizeOffset, yOffset, xOffset, rotationOffset }
}

/** Null when all sliders are at 0. A camera without adjustments of its own uses the global ones. */
function adjustmentsOf(draft: Draft): BodyTypeAdjustments | null {
  // The preset doesn't count here. Saving `youth` untouched gives null, and so does `chibi` once
  // its size and height are moved back to 0.
  if (sliders.every(({ member }) => draft[member] === 0)) return null
  return { ...draft, label: BODY_TYPE_PRESETS[draft.preset].label }
}
