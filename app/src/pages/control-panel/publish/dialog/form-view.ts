/*
 * Renders the whole publish form from the state in PublishForm, from title and workflow list down
 * to the advanced fields. Events write straight into that mutable form object. Nothing observes
 * it, so a handler whose change must show up elsewhere calls redraw() itself, while plain text
 * fields skip this because the input already shows what was typed.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { i18n } from '../../../../services/i18n.ts'
import { assetList } from './asset-list.ts'
import { checkbox, textArea, textInput } from './fields.ts'
import type { FormText } from './initial-content.ts'
import { mediaField, mediaTypes } from './media-field.ts'
import { presetSection } from './preset-section.ts'
import type { PublishForm } from './publish-form.ts'
import { type FormViewProps, workflowList } from './workflow-list.ts'
import './publish.css'

export function formView(props: FormViewProps): TemplateResult {
  const { form } = props
  const { authorNote, folderName } = form.texts
  // A submit would otherwise make the browser navigate and so discard the page with the dialog.
  return html`
    <form class="publish-form" @submit=${(event: Event) => event.preventDefault()}>
      ${titleFields(props)}
      ${workflowList(props)}
      ${textArea({
        label: i18n.t('publish.authorNote'),
        example: i18n.t('publish.authorNoteExample'),
        rows: 4,
        value: authorNote,
        onInput: into(form, 'authorNote'),
      })}
      ${textInput({
        label: i18n.t('publish.folder'),
        example: i18n.t('publish.folderExample'),
        value: folderName,
        onInput: into(form, 'folderName'),
      })}
      ${mediaFields(props)}
      ${presetSections(props)}
      ${checkboxes(props)}
      ${assetList(form)}
      ${advancedFields(form)}
    </form>
  `
}

/**
 * Returns a handler that stores the text without a redraw. That is enough only for fields on which
 * no other visible part depends; the title therefore has a handler of its own.
 */
function into(form: PublishForm, field: FormText): (text: string) => void {
  return text => {
    form.texts[field] = text
  }
}

function titleFields({ form, redraw }: FormViewProps): TemplateResult {
  const { title, version } = form.texts
  // Goes through setTitle() instead of writing to form.texts, and redraws at once, so that
  // whatever else the form changes along with the title becomes visible.
  const onTitle = (text: string) => {
    form.setTitle(text)
    redraw()
  }
  return html`
    <div class="publish-pair is-title">
      ${textInput({ label: i18n.t('publish.packageTitle'), value: title, onInput: onTitle })}
      ${textInput({ label: i18n.t('publish.version'), value: version, onInput: into(form, 'version') })}
      <span class="field-hint">${i18n.t('publish.versionHint')}</span>
    </div>
  `
}

function mediaFields({ form, redraw }: FormViewProps): TemplateResult {
  // The name serves both as the key in form.texts and as the key of the media field, which must be
  // unique in the dialog. Preset sections append a script id to the same names for that reason.
  const field = (name: 'coverPath' | 'previewPath' | 'noteImagePath', label: string, accept: string) =>
    mediaField({
      key: name,
      label,
      accept,
      path: form.texts[name],
      // The path arrives asynchronously and its text input is read-only, so only a redraw makes it
      // appear.
      onPath: path => {
        form.texts[name] = path
        redraw()
      },
    })
  return html`
    <div class="publish-block is-wide">
      ${field('coverPath', i18n.t('publish.cover'), mediaTypes.cover)}
      ${field('previewPath', i18n.t('publish.preview'), mediaTypes.preview)}
      ${field('noteImagePath', i18n.t('publish.noteImage'), mediaTypes.noteImage)}
    </div>
  `
}

function presetSections(props: FormViewProps): TemplateResult {
  const { ticked } = props.form
  // The sections are keyed by script id. When ticking or sorting changes the list, each section's
  // DOM, with its focus and chosen files, stays with its preset instead of passing to a neighbour.
  return html`
    <details class="publish-more">
      <summary>${i18n.t('publish.presets')}</summary>
      <div>
        ${ticked.length === 0 ? html`<p class="field-hint">${i18n.t('publish.noPresets')}</p>` : nothing}
        ${repeat(
          ticked,
          ({ id }) => id,
          script => presetSection(script, props),
        )}
      </div>
    </details>
  `
}

function checkboxes({ form, redraw }: FormViewProps): TemplateResult {
  // One checkbox for each model that encryptedModels() returns, computed anew at each render. The
  // two checkboxes below set a plain property and need no redraw, as nothing else in this view
  // reads it.
  const models = form.encryptedModels().map(model =>
    checkbox(i18n.t('cp.share.includeEncryptedModels', { names: model.title }), form.isIncluded(model), isTicked => {
      form.includeModel(model, isTicked)
      redraw()
    }),
  )
  return html`
    <div class="publish-block is-wide">
      ${checkbox(i18n.t('publish.needsCameras'), form.requiresCameraBinding, isTicked => {
        form.requiresCameraBinding = isTicked
      })}
      ${checkbox(i18n.t('publish.needsRestart'), form.requiresVtsRestartForNewBackground, isTicked => {
        form.requiresVtsRestartForNewBackground = isTicked
      })}
      ${models}
    </div>
  `
}

function advancedFields(form: PublishForm): TemplateResult {
  // The preset id can be edited only while singleTicked yields a workflow. The handler keeps the
  // workflow of this render, so typed text goes to the one whose id is shown.
  const { singleTicked: alone } = form
  const { packageId, authorName } = form.texts
  return html`
    <details class="publish-more">
      <summary>${i18n.t('publish.advanced')}</summary>
      <div>
        ${textInput({ label: i18n.t('publish.packageId'), value: packageId, onInput: into(form, 'packageId') })}
        ${
          alone &&
          textInput({
            label: i18n.t('publish.livePresetId'),
            value: form.presetId(alone),
            onInput: id => form.setPresetId(alone, id),
          })
        }
        ${textInput({ label: i18n.t('publish.authorName'), value: authorName, onInput: into(form, 'authorName') })}
      </div>
    </details>
  `
}
