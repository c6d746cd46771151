/*
 * Builds the effect editor from the editor's state: nothing while closed, a placeholder while
 * loading, a message after a failure, and the effects once a draft is open. Edits travel the other
 * way: listeners on the section receive the input and change events that bubble up from the
 * fields, and applyInput turns them into calls on the editor. No value is kept here, so what the
 * user sees follows the draft at the next render.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { classMap } from 'lit-html/directives/class-map.js'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import type { PostProcessingEffect } from '../../../../../bridge/control-panel.ts'
import { emptyState } from '../../../../components/empty-state.ts'
import { icon } from '../../../../components/icon.ts'
import { i18n } from '../../../../services/i18n.ts'
import { loadingList } from '../../cards/list-states.ts'
import { cpUserData } from '../../user-data.ts'
import { type EffectDraft, idOf, isLocked, strengthOf } from './effect-draft.ts'
import type { EffectEditor } from './effect-editor.ts'
import { effectName } from './effect-names.ts'
import { settingControl, settingRow } from './settings.ts'

/** Returns the editor below the presets: all effects side by side, and the settings of the selected effect. */
export function editorView(editor: EffectEditor): TemplateResult | typeof nothing {
  const { state, preset } = editor
  if (state.kind === 'closed') return nothing
  const title = i18n.t('cp.ppEditorTitle')
  // The user's alias wins over the preset's own name. A new preset has an empty name, and without
  // an alias the heading then shows the title alone.
  const name = cpUserData.getAlias('postfx', preset) || preset
  const handleInput = (event: Event) => applyInput(editor, event)
  return html`
    <section class="cp-pp-editor" aria-label=${title} @input=${handleInput} @change=${handleInput}>
      <header class="cp-pp-editor-head">
        ${icon('sliders-horizontal', '🎚')}
        <h2>${name ? `${title} — ${name}` : title}</h2>
        ${state.kind === 'open' ? saveButtons(preset !== '') : nothing}
        ${headButton('btn-live', 'close-postfx-editor', ['x', '✖'], 'cp.ppClose')}
      </header>
      ${state.kind === 'loading' ? loadingList(i18n.t('cp.ppLoadingEffects')) : nothing}
      ${state.kind === 'failed' ? emptyState({ isError: true, message: state.reason }) : nothing}
      ${state.kind === 'open' ? effectColumns(state.draft) : nothing}
    </section>
  `
}

/** Returns the save buttons. A new preset can only be saved under a new name. */
function saveButtons(isPreset: boolean): TemplateResult {
  // Exactly one button gets the primary style: overwriting for an existing preset, saving under a
  // new name otherwise.
  const disk = ['save', '💾'] as const
  return html`
    ${isPreset ? headButton('btn-primary', 'save-postfx-overwrite', disk, 'cp.ppSaveOverwrite') : nothing}
    ${headButton(isPreset ? '' : 'btn-primary', 'save-postfx-preset', disk, 'cp.ppSaveAsNew')}
  `
}

function headButton(className: string, action: string, iconName: readonly [string, string], key: string) {
  return html`
    <button class="btn ${className}" type="button" data-cp-action=${action} data-cp-interactive="1">${icon(...iconName)}${i18n.t(key)}</button>
  `
}

/**
 * Browsers fire both input and change for one choice of a radio button, so choose can be called
 * twice with the same id. Fields that are neither radio buttons nor carry a config id are ignored.
 */
function applyInput(editor: EffectEditor, { type, target }: Event): void {
  const input = target as HTMLInputElement
  const { configId } = input.dataset
  // Dragging a slider fires input again and again and passes 80; releasing it fires change, which
  // passes 120 like the other fields.
  const isMoving = type === 'input' && input.type === 'range'
  if (input.type === 'radio') editor.choose(input.value)
  else if (configId) editor.change(configId, textIn(input, editor.valueOf(configId)), isMoving ? 80 : 120)
}

/** Returns the new value of a field. Colour fields have no opacity, so its two digits are taken from the old value. */
function textIn({ type, checked, value }: HTMLInputElement, before: string): string {
  if (type === 'checkbox') return String(checked)
  // A colour field gives # and six digits, while the stored value has eight without the #. With
  // "FF8800CC" before, choosing "#12ab34" gives "12AB34" plus "CC", so "12AB34CC".
  return type === 'color' ? value.slice(1).toUpperCase() + before.slice(6) : value
}

function effectColumns(draft: EffectDraft): TemplateResult {
  // Effects are keyed by id, so a section keeps its elements, and with them the focus, when the
  // draft is replaced by a new one.
  return html`
    <div class="cp-pp-desk">
      <div class="cp-pp-mixer">
        <div class="cp-pp-effects">${repeat(draft.effects, idOf, effect => effectGroup(draft, effect))}</div>
      </div>
    </div>
  `
}

function effectGroup(draft: EffectDraft, effect: PostProcessingEffect): TemplateResult {
  const id = idOf(effect)
  const name = effectName(effect)
  const state = { values: draft.values, isLocked: isLocked(draft, effect) }
  // The strength setting is drawn apart from the other rows. An effect without one keeps all its
  // entries as rows.
  const strength = effect.configEntries.find(entry => idOf(entry) === strengthOf(effect))
  const rows = effect.configEntries.filter(entry => entry !== strength)
  // Compared as a number, so "0" and "0.0" both count as off. An effect without a strength setting
  // is never marked as off.
  const isOff = strength !== undefined && Number(draft.values.get(idOf(strength))) === 0
  // A click changes the radio button before lit-html knows of it. live compares with the element
  // itself, so the button returns to the draft's selection even if that did not change.
  return html`
    <section class="cp-pp-effect ${classMap({ active: effect.effectIsActive, 'is-locked': state.isLocked, 'is-off': isOff })}"
      data-effect-id=${id} data-restricted=${effect.effectIsRestricted}>
      <label class="cp-pp-effect-head">
        <input type="radio" name="cp-pp-effect" value=${id} .checked=${live(id === draft.selected)} />
        <span>${name}</span>
        ${effect.effectIsRestricted ? html`<span class="badge badge-warning">RESTRICTED</span>` : nothing}
      </label>
      ${strength ? html`<div class="cp-pp-strength">${settingControl(strength, state, 'visually-hidden')}</div>` : nothing}
      <div class="cp-pp-rows" role="group" aria-label=${name}>
        ${isOff ? html`<p class="field-hint">${i18n.t('cp.ppEffectOff')}</p>` : nothing}
        ${rows.map(entry => settingRow(effect, entry, state))}
      </div>
    </section>
  `
}
