/*
 * Renders the section in which one ticked preset gets its own files, note, folder and order
 * number. The values come from form.presetFields() at each render, and edits return through
 * form.setPresetField() under the same field name. Typed text is stored without a redraw, a chosen
 * file with one.
 */
import { html, type TemplateResult } from 'lit-html'
import { i18n } from '../../../../services/i18n.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import { numberInput, textArea, textInput } from './fields.ts'
import { mediaField, mediaTypes } from './media-field.ts'
import type { PresetField } from './publish-form.ts'
import type { FormViewProps } from './workflow-list.ts'

/** Fields of a single preset that replace those of the package. */
export function presetSection(script: WorkflowScript, { form, redraw }: FormViewProps): TemplateResult {
  // Whatever presetFields() returns besides the three named texts ends up in paths, and file()
  // accepts only those names. A further field that isn't a file must be taken out here as well.
  const { authorNote, folderName, displayOrder, ...paths } = form.presetFields(script)
  const into = (field: PresetField) => (text: string) => form.setPresetField(script, field, text)
  // The script id in the key keeps the file inputs of several presets apart, and apart from those
  // of the package, whose keys are the bare field names.
  const file = (field: keyof typeof paths, label: string, accept: string) =>
    mediaField({
      key: `${field}-${script.id}`,
      label,
      accept,
      path: paths[field],
      // Needed because the read-only path input shows a new path only after a render.
      onPath: path => {
        form.setPresetField(script, field, path)
        redraw()
      },
    })
  return html`
    <section class="publish-preset">
      <header>
        <strong>${script.name}</strong>
        <p class="field-hint">${i18n.t('publish.presetsHint')}</p>
      </header>
      ${file('coverPath', i18n.t('publish.presetCover'), mediaTypes.cover)}
      ${file('previewPath', i18n.t('publish.presetPreview'), mediaTypes.preview)}
      ${file('noteImagePath', i18n.t('publish.presetNoteImage'), mediaTypes.noteImage)}
      ${textArea({
        label: i18n.t('publish.presetNote'),
        example: i18n.t('publish.presetNoteExample'),
        rows: 2,
        value: authorNote,
        onInput: into('authorNote'),
      })}
      ${textInput({
        label: i18n.t('publish.folder'),
        example: i18n.t('publish.presetFolderExample'),
        value: folderName,
        onInput: into('folderName'),
      })}
      ${numberInput({ label: i18n.t('publish.order'), value: displayOrder, onInput: into('displayOrder') })}
    </section>
  `
}
