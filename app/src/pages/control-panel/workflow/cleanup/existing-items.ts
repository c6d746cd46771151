import { html } from 'lit-html'
import { SingleFlight } from '../../../../../../shared/async/single-flight.ts'
import { delay } from '../../../../../../shared/async/time-limit.ts'
import type { ItemInstance } from '../../../../../bridge/control-panel.ts'
import { showModal } from '../../../../components/modal.ts'
import { apiService } from '../../../../services/api-service.ts'
import { i18n } from '../../../../services/i18n.ts'
import { areItemsFading } from '../../../../stage/clear.ts'
import { showWarning } from '../../../../utils/toast.ts'

/** `none`: the scene has no items. */
export type ExistingItemsAnswer = 'none' | 'keep' | 'clear' | 'cancel'

const question = new SingleFlight<ExistingItemsAnswer>()

/**
 * Asks the user whether to clear the items in the scene. Keeps the items without asking when VTube Studio doesn't list
 * them.
 */
export function chooseExistingItems(): Promise<ExistingItemsAnswer> {
  return question.run(async () => {
    const count = await countItems()
    if (count === null) {
      showWarning(i18n.t('cp.playbackCleanup.existingItemsCheckFailed'))
      return 'keep'
    }
    return count === 0 ? 'none' : ((await askAboutItems(count)) ?? 'cancel')
  })
}

/** Null when VTube Studio doesn't answer. */
async function countItems(): Promise<number | null> {
  const answer = await apiService.cpGetItems(false)
  if (!answer.success) return null
  const count = countOnStage(answer.items, answer.itemsInSceneCount)
  // Items that are only fading out need no question
  if (count === 0 || !areItemsFading()) return count
  await delay(100)
  return countItems()
}

interface ShownItem {
  readonly loadedCount?: number
  readonly instances?: readonly Partial<ItemInstance>[]
}

/**
 * Returns the number of items in the scene. VTube Studio's count and its list can differ, so the higher number is
 * taken.
 */
export function countOnStage(items: readonly ShownItem[] = [], itemsInSceneCount = 0): number {
  const instances = items.flatMap(item => item.instances ?? [])
  const ids = instances.map(({ instanceID }) => instanceID?.trim()).filter(Boolean)
  const unlisted = items.filter(item => !item.instances?.length).map(item => Math.floor(item.loadedCount ?? 0))
  const listed = new Set(ids).size + (instances.length - ids.length)
  return Math.max(
    unlisted.reduce((sum, count) => sum + Math.max(0, count), listed),
    Math.floor(itemsInSceneCount) || 0,
  )
}

function askAboutItems(count: number): Promise<ExistingItemsAnswer | undefined> {
  return showModal<ExistingItemsAnswer>({
    content: dialog => html`
      <div class="dialog" tabindex="-1" @focus=${focusPrimary}>
        <h2 class="dialog-title">${i18n.t('cp.playbackCleanup.existingItemsTitle')}</h2>
        <div class="dialog-content">
          <p class="dialog-message">${i18n.t('cp.playbackCleanup.existingItemsBody', { count })}</p>
        </div>
        <div class="dialog-buttons">
          <button class="btn btn-ghost" type="button" @click=${() => dialog.close('cancel')}>${i18n.t('dialog.cancel')}</button>
          <button class="btn btn-danger" type="button" @click=${() => dialog.close('clear')}>
            ${i18n.t('cp.playbackCleanup.clearExistingItems')}
          </button>
          <button class="btn btn-primary" type="button" @click=${() => dialog.close('keep')}>
            ${i18n.t('cp.playbackCleanup.keepExistingItems')}
          </button>
        </div>
      </div>
    `,
  })
}

function focusPrimary({ currentTarget }: FocusEvent): void {
  ;(currentTarget as HTMLElement).querySelector<HTMLElement>('.btn-primary')?.focus()
}
