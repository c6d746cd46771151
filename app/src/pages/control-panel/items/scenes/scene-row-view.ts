/*
 * Renders one layer of the scene editor and reports changes, without keeping any state itself. An
 * input, slider, checkbox or shortcut builds a new `SceneRow` from the rendered one and hands it
 * to `onChange`. The caller has to store that row and render again, because the handlers work from
 * the row they were rendered with.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { slider } from '../../../../components/slider.ts'
import { fillIn } from '../../../../services/i18n.ts'
import { isUsableNumber, type RowFlag, type RowNumber, type SceneRow, shortcuts } from './scene-rows.ts'

type Lookup = (key: string) => string
type Change = (row: SceneRow) => void

/** Returns the row of one layer, with all its fields. */
export function sceneRow(row: SceneRow, index: number, t: Lookup, onChange: Change): TemplateResult {
  const { item, numbers, flags } = row
  const { isWeb = false } = item
  // Copies the row instead of changing it, and passes numbers and flags in a single call. Two
  // calls in a row would both start from the same old row, and the second would undo the first.
  const setNumbers = (change: Partial<SceneRow['numbers']>, more: Partial<SceneRow['flags']> = {}) =>
    onChange({ ...row, numbers: { ...numbers, ...change }, flags: { ...flags, ...more } })
  // `live` compares with what the field holds now, not with the last rendered value, so a shortcut
  // also takes effect after typing. The text is passed on unparsed. `aria-invalid` follows
  // `isUsableNumber` rather than `limits`: a size of 150 exceeds the field's maximum of 100 but
  // isn't marked.
  const number = (name: RowNumber, label: string, limits: Limits) => html`
    <input class="input" type="number" aria-label=${label} min=${limits.min} max=${limits.max} step=${limits.step}
      aria-invalid=${isUsableNumber(name, Number(numbers[name])) ? 'false' : 'true'}
      .value=${live(numbers[name])}
      @input=${(event: Event) => setNumbers({ [name]: (event.currentTarget as HTMLInputElement).value })} />
  `
  const position = (name: 'positionX' | 'positionY', label: string) => html`
    <label class="field"><span>${label}</span>${number(name, label, { min: -1000, max: 1000, step: 0.01 })}</label>
  `
  // The slider shows the value clamped to its track, while the field beside it shows the real one.
  // A size of 60 puts the slider at 40 and stays 60 until the slider is moved. Text that isn't a
  // number counts as 0, which puts the size slider at 0.1.
  const slide = (name: 'size' | 'rotation' | 'order', key: string) => {
    const { track, field } = ranges[name]
    return html`
      <label class="cp-slide">
        <span>${t(key)}</span>
        ${slider({
          ...track,
          id: `cp-scene-${index}-${name}`,
          value: Math.min(track.max, Math.max(track.min, Number(numbers[name]) || 0)),
          fromMiddle: name !== 'size',
          onInput: value => setNumbers({ [name]: String(value) }),
        })}
        ${number(name, t(key), field)}
      </label>
    `
  }
  // Sets several numbers at once and, through `more`, flags too. Centering uses this to set
  // `unpinFromModel` together with position, size and rotation.
  const shortcut = (key: string, name: keyof typeof shortcuts, more: Partial<SceneRow['flags']> = {}) => html`
    <button class="btn btn-ghost btn-sm" type="button" @click=${() => setNumbers(shortcuts[name], more)}>${t(key)}</button>
  `
  // Passes no numbers, so only the named flag changes.
  const flag = (name: RowFlag, key: string) => html`
    <label class="checkbox">
      <input type="checkbox" .checked=${live(flags[name])}
        @change=${(event: Event) => setNumbers({}, { [name]: (event.currentTarget as HTMLInputElement).checked })} />${t(key)}
    </label>
  `
  // A layer without a name is numbered from 1, so index 0 of a web item reads "Web Item 1". The
  // controls for centering, sound and interaction appear only for web items, matching `editOf`,
  // which sends `muted` and `interactable` only for those.
  return html`
    <section class="cp-scene-row">
      <header>
        <span class="cp-scene-row-name">${item.name || `${isWeb ? 'Web Item' : 'Item'} ${index + 1}`}</span>
        <span class="cp-scene-row-kind">${t(isWeb ? 'cp.items.sceneEditorWeb' : 'cp.items.sceneEditorNative')}</span>
        ${isWeb ? shortcut('cp.items.sceneEditorCenterLarge', 'center', { unpinFromModel: true }) : nothing}
        ${shortcut('cp.items.sceneEditorFront', 'front')}${shortcut('cp.items.sceneEditorBack', 'back')}
        <span class="badge">${fillIn(t('cp.items.sceneEditorOrderValue'), { value: numbers.order })}</span>
      </header>
      ${position('positionX', 'X')}${position('positionY', 'Y')}
      ${slide('size', 'cp.items.size')}${slide('rotation', 'cp.items.rotation')}${slide('order', 'cp.items.layer')}
      <footer>
        ${flag('locked', 'cp.items.sceneEditorLocked')}${flag('unpinFromModel', 'cp.items.sceneEditorPreventPin')}
        ${isWeb ? html`${flag('muted', 'cp.items.sceneEditorMuted')}${flag('interactable', 'cp.items.sceneEditorInteractable')}` : nothing}
        ${item.pinned ? pinNote(row, t) : nothing}
      </footer>
    </section>
  `
}

/**
 * In a number field these guide the browser's arrows and validation, but typed values beyond them
 * still arrive through the input event.
 */
interface Limits {
  readonly min: number
  readonly max: number
  readonly step: number
}

/** Limits of the sliders, and of the number fields beside them, which accept more. */
const ranges: Readonly<Record<'size' | 'rotation' | 'order', { readonly track: Limits; readonly field: Limits }>> = {
  size: { track: { min: 0.1, max: 40, step: 0.1 }, field: { min: 0.001, max: 100, step: 0.1 } },
  rotation: { track: { min: -360, max: 360, step: 1 }, field: { min: -3600, max: 3600, step: 1 } },
  order: { track: { min: -30, max: 30, step: 1 }, field: { min: -30, max: 30, step: 1 } },
}

/**
 * Leaves out whichever part is missing: model "A" and mesh "B" give "A · B", the model alone gives
 * "A", and neither gives "-".
 */
function pinNote({ item: { pinnedModel, pinnedArtMesh } }: SceneRow, t: Lookup): TemplateResult {
  const detail = [pinnedModel, pinnedArtMesh].filter(Boolean).join(' · ') || '-'
  return html`<span class="field-hint">${fillIn(t('cp.items.sceneEditorPinned'), { detail })}</span>`
}
