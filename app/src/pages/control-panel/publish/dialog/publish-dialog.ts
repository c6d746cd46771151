import { html, type TemplateResult } from 'lit-html'
import { SingleFlight } from '../../../../../../shared/async/single-flight.ts'
import { showMessageBox } from '../../../../components/message-box.ts'
import { type Modal, showModal } from '../../../../components/modal.ts'
import { apiService } from '../../../../services/api-service.ts'
import { i18n } from '../../../../services/i18n.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import { showWarning } from '../../../../utils/toast.ts'
import { shortNameList } from '../../share/outcome.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import type { LivePresetPublishOptions } from '../options.ts'
import type { PublishHost } from '../publisher.ts'
import { formView } from './form-view.ts'
import { openForm } from './open-form.ts'
import { OrderDragHandler } from './order-drag.ts'
import type { PublishForm } from './publish-form.ts'
import '../../share/share.css'

/** Lets the creator choose what to publish. Null if they cancel. */
export async function showLivePresetPublishDialog(
  host: PublishHost,
  primary: WorkflowScript,
  scripts: readonly WorkflowScript[],
): Promise<LivePresetPublishOptions | null> {
  const form = openForm(host, primary, scripts.length > 0 ? scripts : [primary])
  let redraw = () => {}
  const drag = new OrderDragHandler(form, () => redraw())
  const list: InstalledList = { isPending: true, reading: readOfficialList(form) }
  const finishing = new SingleFlight<void>()
  const options = showModal<LivePresetPublishOptions>({
    layer: 'cp-dialog-overlay',
    // Only a button closes this dialog, since a lot of typed text would be lost
    closedBy: 'none',
    content: dialog => {
      redraw = () => dialog.redraw()
      return box(form, drag, dialog, () => finishing.run(() => finish(form, dialog, list)))
    },
  })
  void list.reading.then(() => {
    list.isPending = false
    redraw()
  })
  return (await options) ?? null
}

/** The installed packages, which are read while the dialog is already open. */
interface InstalledList {
  isPending: boolean
  /** Resolves to false if they can't be read. The creator has then been told. */
  readonly reading: Promise<boolean>
}

function box(
  form: PublishForm,
  drag: OrderDragHandler,
  dialog: Modal<LivePresetPublishOptions>,
  onExport: () => void,
): TemplateResult {
  const isEmpty = form.ticked.length === 0
  return html`
    <div class="cp-dialog publish-dialog" tabindex="-1">
      <div class="cp-dialog-title">${i18n.t('publish.title')}</div>
      ${formView({ form, drag, redraw: () => dialog.redraw() })}
      <div class="cp-dialog-buttons">
        <button class="cp-dialog-btn cancel" type="button" @click=${() => dialog.close()}>${i18n.t('publish.cancel')}</button>
        <button class="cp-dialog-btn primary" type="button" ?disabled=${isEmpty}
          title=${isEmpty ? i18n.t('publish.chooseWorkflow') : ''} @click=${onExport}>
          ${i18n.t('publish.export')}
        </button>
      </div>
    </div>
  `
}

/**
 * Closes the dialog. Asks first if streamers would lose presets that the last version had, so it waits for the
 * installed packages.
 */
async function finish(
  form: PublishForm,
  dialog: Modal<LivePresetPublishOptions>,
  { isPending, reading }: InstalledList,
): Promise<void> {
  const isRead = await reading
  // Let the creator first check what the new warning asks for
  if ((isPending && !isRead) || !dialog.isOpen) return
  const lostPresets = form.lostPresets()
  const question = {
    text: i18n.t('publish.losesPresets', { names: shortNameList(lostPresets) }),
    confirmText: i18n.t('publish.export'),
    cancelText: i18n.t('publish.cancel'),
  }
  if (lostPresets.length === 0 || (await showMessageBox(question))) dialog.close(form.options())
}

/**
 * Loads the installed packages while the dialog is already open. Tells the creator if they can't be read: the dialog
 * can't propose the next version then, nor warn of lost presets.
 */
async function readOfficialList(form: PublishForm): Promise<boolean> {
  const answer = await apiService.officialLivePresetList()
  if (answer.success) form.applyInstalledList({ ...answer })
  else showWarning(i18n.t('publish.installedUnread', { reason: reasonOf(answer) }))
  return answer.success
}
