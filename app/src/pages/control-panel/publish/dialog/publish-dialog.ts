import { html, type TemplateResult } from 'lit-html'
import { showMessageBox } from '../../../../components/message-box.ts'
import { type Modal, showModal } from '../../../../components/modal.ts'
import { apiService } from '../../../../services/api-service.ts'
import { i18n } from '../../../../services/i18n.ts'
import { firstOf } from '../../share/outcome.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import type { LivePresetPublishOptions } from '../options.ts'
import type { PublishHost } from '../publisher.ts'
import { formView } from './form-view.ts'
import { openForm } from './open-form.ts'
import { OrderHands } from './order-hands.ts'
import type { PublishForm } from './publish-form.ts'
import '../../share/share.css'

/** Lets the creator decide what goes into the package. Null when he backs out. */
export async function showLivePresetPublishDialog(
  host: PublishHost,
  primary: WorkflowScript,
  scripts: readonly WorkflowScript[],
): Promise<LivePresetPublishOptions | null> {
  const form = openForm(host, primary, scripts.length > 0 ? scripts : [primary])
  let redraw = () => {}
  const hands = new OrderHands(form, () => redraw())
  const options = showModal<LivePresetPublishOptions>({
    layer: 'cp-dialog-overlay',
    // Much is typed here: nothing but a button ends it
    closedBy: 'none',
    content: dialog => {
      redraw = () => dialog.redraw()
      return box(form, hands, dialog)
    },
  })
  void readOfficialList(form).then(() => redraw())
  return (await options) ?? null
}

function box(form: PublishForm, hands: OrderHands, dialog: Modal<LivePresetPublishOptions>): TemplateResult {
  const isEmpty = form.ticked.length === 0
  return html`
    <div class="cp-dialog publish-dialog" tabindex="-1">
      <div class="cp-dialog-title">${i18n.t('publish.title')}</div>
      ${formView({ form, hands, redraw: () => dialog.redraw() })}
      <div class="cp-dialog-buttons">
        <button class="cp-dialog-btn cancel" type="button" @click=${() => dialog.close()}>${i18n.t('publish.cancel')}</button>
        <button class="cp-dialog-btn primary" type="button" ?disabled=${isEmpty}
          title=${isEmpty ? i18n.t('publish.chooseWorkflow') : ''} @click=${() => finish(form, dialog)}>
          ${i18n.t('publish.export')}
        </button>
      </div>
    </div>
  `
}

/** Streamers keep what they have, unless the creator says that it is to go. */
async function finish(form: PublishForm, dialog: Modal<LivePresetPublishOptions>): Promise<void> {
  const lost = form.lostPresets()
  const question = {
    text: i18n.t('publish.losesPresets', { names: firstOf(lost) }),
    confirmText: i18n.t('publish.export'),
    cancelText: i18n.t('publish.cancel'),
  }
  if (lost.length === 0 || (await showMessageBox(question))) dialog.close(form.options())
}

/** The creator need not wait for it. */
async function readOfficialList(form: PublishForm): Promise<void> {
  const answer = await apiService.officialLivePresetList()
  if (answer.success) form.takeOfficialList({ ...answer })
  else console.warn('[WorkflowShare] official asset rule lookup failed:', answer.error)
}
