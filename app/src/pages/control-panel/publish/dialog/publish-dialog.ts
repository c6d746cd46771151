import { html, type TemplateResult } from 'lit-html'
import { type Modal, showModal } from '../../../../components/modal.ts'
import { apiService } from '../../../../services/api-service.ts'
import { i18n } from '../../../../services/i18n.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import { livePresetAccountPackageDefaults } from '../ids/package-names.ts'
import { livePresetPublishLayout } from '../layout.ts'
import { loadAssetOwners, loadLivePresetAssetRuleMemory } from '../memory/asset-memory.ts'
import { loadLivePresetPublishMeta } from '../memory/publish-meta.ts'
import type { LivePresetPublishOptions } from '../options.ts'
import type { PublishHost } from '../publisher.ts'
import { formView } from './form-view.ts'
import { defaultPackageId } from './opening.ts'
import { OrderHands } from './order-hands.ts'
import { PublishForm } from './publish-form.ts'
import '../../share/share.css'

/** Lets the creator decide what goes into the package. Null when he backs out. */
export async function showLivePresetPublishDialog(
  host: PublishHost,
  primary: WorkflowScript,
  scripts: readonly WorkflowScript[],
): Promise<LivePresetPublishOptions | null> {
  const offered = scripts.length > 0 ? scripts : [primary]
  const account = livePresetAccountPackageDefaults()
  const form = new PublishForm({
    host,
    primary,
    offered,
    layout: livePresetPublishLayout(host, offered),
    account,
    meta: loadLivePresetPublishMeta(defaultPackageId(primary, account)),
    rememberedRules: loadLivePresetAssetRuleMemory(),
    owners: loadAssetOwners(),
  })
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
          title=${isEmpty ? i18n.t('publish.chooseWorkflow') : ''} @click=${() => dialog.close(form.options())}>
          ${i18n.t('publish.export')}
        </button>
      </div>
    </div>
  `
}

/** The creator need not wait for it. */
async function readOfficialList(form: PublishForm): Promise<void> {
  const answer = await apiService.officialLivePresetList()
  if (answer.success) form.takeOfficialList({ ...answer })
  else console.warn('[WorkflowShare] official asset rule lookup failed:', answer.error)
}
