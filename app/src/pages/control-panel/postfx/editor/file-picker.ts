/*
 * Lets the user choose a file for an effect in a modal dialog. The dialog opens at once with a
 * loading placeholder, and the choices are read while it is already visible. The same content
 * function then draws a grid, an empty state or an error. Clicking a card closes the modal with
 * that card's file name, and this result is what the caller receives.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { emptyState } from '../../../../components/empty-state.ts'
import { Modal } from '../../../../components/modal.ts'
import { i18n } from '../../../../services/i18n.ts'
import { loadingList } from '../../cards/list-states.ts'
import { HoverPreview } from '../../items/hover-preview.ts'
import type { Panel } from '../../panel.ts'
import type { FileSource } from './effect-draft.ts'
import { type FileChoice, readChoices } from './file-choices.ts'

/** Asks for a file for an effect. Returns its name, or undefined if the user cancelled. `value`: the current file. */
export async function pickFile(cp: Panel, source: FileSource, value: string): Promise<string | undefined> {
  const preview = new HoverPreview()
  // The content function reads this variable when it runs, so a new value appears only after a
  // redraw.
  let content = loadingList(i18n.t('cp.ppLoadingFiles'))
  const modal = new Modal<string>({
    layer: 'cp-dialog-overlay',
    content: box => html`
      <div class="cp-dialog cp-dialog-scroll cp-pp-picker" tabindex="-1">
        <div class="cp-dialog-title">${i18n.t(texts[source].title)}</div>
        <div class="cp-pp-choices" @mouseover=${preview} @mouseout=${preview}>${content}</div>
        <div class="cp-dialog-buttons">
          <button class="cp-dialog-btn cancel" type="button" @click=${() => box.close()}>${i18n.t('dialog.cancel')}</button>
        </div>
      </div>
    `,
  })
  // Kept as a promise, not awaited yet: the user can cancel while the files are still being read.
  const picked = modal.open()
  const choices = await readChoices[source](cp)
  // An empty list is truthy and goes to `choiceGrid`, which shows the text for no files. Only a
  // missing list counts as a failure.
  content = choices ? choiceGrid(choices, source, value, modal) : failed()
  if (modal.isOpen) modal.redraw()
  return picked.finally(() => preview.stop())
}

const texts: Readonly<Record<FileSource, { readonly title: string; readonly none: string }>> = {
  backgrounds: { title: 'cp.ppPickBackgroundTitle', none: 'cp.ppNoBackgrounds' },
  items: { title: 'cp.ppPickItemTitle', none: 'cp.ppNoItems' },
}

function failed(): TemplateResult {
  return emptyState({ isError: true, message: i18n.t('cp.ppFilesFailed') })
}

function choiceGrid(
  choices: readonly FileChoice[],
  source: FileSource,
  value: string,
  modal: Pick<Modal<string>, 'close'>,
): TemplateResult {
  if (choices.length === 0) return emptyState({ message: i18n.t(texts[source].none) })
  return html`${choices.map(choice => choiceCard(choice, value, () => modal.close(choice.fileName)))}`
}

function choiceCard(choice: FileChoice, value: string, pick: () => void): TemplateResult {
  const { fileName, otherName, label, image, itemType, needsSetup: isUnready } = choice
  // Either name of a file marks its card. An empty `value` means that no file is set, so it must
  // not match a choice with an empty name.
  const isSelected = value !== '' && [fileName, otherName].includes(value)
  // A choice that needs setup is disabled, so `pick` can't run for it. `nothing` leaves out the
  // `data-item-type` attribute when there is no item type.
  return html`
    <button class="cp-pp-choice ${isSelected ? 'selected' : ''}" type="button" aria-pressed=${isSelected} ?disabled=${isUnready}
      title=${isUnready ? i18n.t('cp.ppApplyFirst', { name: fileName }) : label} data-file-name=${fileName}
      data-item-type=${itemType ?? nothing} @click=${pick}>
      <span class="cp-pp-choice-thumb">${image}${isUnready ? html`<b>!</b>` : nothing}</span>
      <span>${label}</span>
      ${isUnready ? html`<span class="cp-pp-choice-hint">${i18n.t('cp.ppApplyHint')}</span>` : nothing}
    </button>
  `
}
