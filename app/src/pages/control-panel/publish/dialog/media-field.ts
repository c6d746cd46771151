/*
 * Renders a field for choosing a file by click or by drop, and reports the file's path to its
 * owner. Both ways end in the same hidden file input: a click opens its chooser, a drop fills its
 * file list. From there the main process is asked for the path, which goes to onPath, and the
 * owner has to redraw with it.
 */
import { html, type TemplateResult } from 'lit-html'
import { errorText } from '../../../../../../shared/results.ts'
import { apiService } from '../../../../services/api-service.ts'
import { i18n } from '../../../../services/i18n.ts'
import { showWarning } from '../../../../utils/toast.ts'

export interface MediaField {
  /** Unique within the dialog. */
  readonly key: string
  readonly label: string
  /** File types that the file dialog offers. */
  readonly accept: string
  /**
   * Shown in the read-only input, and kept if the path of a newly chosen file can't be determined.
   */
  readonly path: string
  readonly onPath: (path: string) => void
}

export const mediaTypes = {
  cover: 'image/jpeg,image/png,image/webp,.jpg,.jpeg,.png,.webp',
  preview: 'video/mp4,video/webm,image/gif,.mp4,.webm,.gif',
  noteImage: 'image/*,.jpg,.jpeg,.png,.webp,.gif',
}

/** A field for a file that the user chooses or drops. */
export function mediaField({ key, label, accept, path, onPath }: MediaField): TemplateResult {
  // The main process finds the input by this id, so two fields with the same key would get each
  // other's files. The key 'coverPath' gives 'publish-file-coverPath'.
  const id = `publish-file-${key}`
  // Calls onPath even if nothing new was found: with the former path after a failure, with '' if
  // the input has no file.
  const applyFile = async (input: HTMLInputElement) => onPath(await pathOfFileIn(input, path))
  return html`
    <div class="field"><span>${label}</span>
      <div class="publish-drop" @dragover=${handleDragOver} @dragleave=${handleDragLeave} @drop=${(event: DragEvent) => handleDrop(event, applyFile)}>
        <input class="input" readonly .value=${path} placeholder=${i18n.t('publish.chooseOrDrop')} aria-label=${label}
          title=${path} @click=${openChooser} />
        <input type="file" hidden id=${id} accept=${accept}
          @change=${(event: Event) => applyFile(event.currentTarget as HTMLInputElement)} />
        <button class="btn btn-sm" type="button" @click=${openChooser}>${i18n.t('publish.choose')}</button>
      </div>
    </div>
  `
}

/**
 * Works from any element within the drop zone and from the zone itself, since closest() starts at
 * the element.
 */
function chooserOf(event: Event): HTMLInputElement | null {
  const zone = (event.currentTarget as HTMLElement).closest('.publish-drop')
  return zone?.querySelector<HTMLInputElement>('input[type=file]') ?? null
}

function openChooser(event: Event): void {
  chooserOf(event)?.click()
}

function handleDragOver(event: DragEvent): void {
  // Dragged text or links are ignored, so the zone neither lights up nor accepts them.
  if (!event.dataTransfer?.types.includes('Files')) return
  // Without this the browser wouldn't regard the zone as a drop target and no drop event would
  // follow.
  event.preventDefault()
  ;(event.currentTarget as HTMLElement).classList.add('is-over')
}

function handleDragLeave(event: DragEvent): void {
  const zone = event.currentTarget as HTMLElement
  // The event also fires when the pointer moves onto a child of the zone. Only leaving the zone
  // itself, or the window (null), removes the mark.
  if (!zone.contains(event.relatedTarget as Node | null)) zone.classList.remove('is-over')
}

/** Passes a dropped file to the file input, since only from there can the main process read its path. */
function handleDrop(event: DragEvent, applyFile: (input: HTMLInputElement) => unknown): void {
  const input = chooserOf(event)
  const files = event.dataTransfer?.files
  ;(event.currentTarget as HTMLElement).classList.remove('is-over')
  if (!input || !files?.length) return
  // Keeps the browser from opening the dropped file in place of the page.
  event.preventDefault()
  // Setting files from a script fires no change event, hence the direct call of applyFile().
  input.files = files
  applyFile(input)
}

/** Asks the main process for the file's path, since pages get only its name. */
async function pathOfFileIn(input: HTMLInputElement, before: string): Promise<string> {
  if (!input.files?.length) return ''
  // A rejected call and an empty answer are treated alike: a warning, and the former path remains.
  const path = await apiService.chosenFilePath(`#${CSS.escape(input.id)}`).catch(error => {
    console.warn('[Publish] no path:', errorText(error))
    return ''
  })
  if (!path) showWarning(i18n.t('publish.noPath'))
  return path || before
}
