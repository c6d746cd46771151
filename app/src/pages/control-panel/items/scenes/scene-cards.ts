import { html, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import type { ItemSceneRecord } from '../../../../../bridge/control-panel.ts'
import { emptyState } from '../../../../components/empty-state.ts'
import { showWarning } from '../../../../utils/toast.ts'
import { INTERACTIVE_SELECTOR } from '../../cards/card-clicks.ts'
import { heading } from '../../cards/sections.ts'
import type { CPWorkflowItemsTab } from '../workflow-items-tab.ts'
import { openItemSceneEditor } from './saved-scene-editor.ts'
import { sceneCard } from './scene-card.ts'
import type { ScenePlayer } from './scene-player.ts'
import { SceneRuns } from './scene-runs.ts'

/** The cards of saved scenes, and what a click on them does. */
export class SceneCards {
  readonly #tab: CPWorkflowItemsTab
  readonly #runs: SceneRuns
  /** The scene whose editor is about to open. */
  #editedId: string | null = null

  constructor(tab: CPWorkflowItemsTab, player: ScenePlayer) {
    this.#tab = tab
    this.#runs = new SceneRuns({
      player,
      refresh: () => tab.refreshWorkflowItemScenes(),
      resolve: id => tab.resolveWorkflowResource(id, 'itemScene'),
      onChange: () => tab.redraw(),
    })
  }

  /** Settles when the scene that is on its way has come, whoever wants it; null if none is. */
  get coming(): Promise<unknown> | null {
    return this.#runs.coming
  }

  /** All by themselves, by name. */
  grid(scenes: readonly ItemSceneRecord[]): TemplateResult {
    if (scenes.length === 0) return emptyState({ icon: 'shapes', message: this.#tab.t('cp.items.noItemScenes') })
    return this.#cards(scenes.toSorted((one, other) => byName.compare(one.name, other.name)))
  }

  /** Below the items. */
  section(scenes: readonly ItemSceneRecord[]): TemplateResult {
    return html`
      <div class="cp-grid-divider"></div>
      <section class="cp-grid-section">
        ${heading({ title: this.#tab.t('cp.items.itemScenes'), count: scenes.length })}
        ${this.#cards(scenes)}
      </section>
    `
  }

  #cards(scenes: readonly ItemSceneRecord[]): TemplateResult {
    const card = (scene: ItemSceneRecord) =>
      sceneCard(scene, {
        isLoading: scene.sceneKey === this.#runs.sceneId,
        isOpening: scene.sceneKey === this.#editedId,
      })
    return html`<div class="cp-grid-cards">${repeat(scenes, ({ sceneKey }) => sceneKey, card)}</div>`
  }

  /** Null for a click that is for nobody here. */
  workOfClick(target: HTMLElement): (() => unknown) | null {
    const card = target.closest<HTMLElement>('.cp-item-scene-card')
    const id = card?.dataset.itemSceneId
    if (!id) return null
    if (target.closest('[data-cp-action="edit-item-scene"]')) return () => this.#edit(id)
    if (target.closest(INTERACTIVE_SELECTOR)) return null
    const isInvalid = card.classList.contains('is-invalid')
    return isInvalid ? () => showWarning(card.ariaLabel ?? '') : () => this.#runs.run(id)
  }

  /** Of several clicks the last one counts. */
  async #edit(id: string): Promise<void> {
    const tab = this.#tab
    this.#turnTo(id)
    try {
      await openItemSceneEditor(tab, id, () => this.#editedId === id && tab.isShown() && tab.cp.isActive())
    } finally {
      if (this.#editedId === id) this.#turnTo(null)
    }
  }

  #turnTo(editedId: string | null): void {
    this.#editedId = editedId
    this.#tab.redraw()
  }
}

const byName = new Intl.Collator(undefined, { sensitivity: 'base', numeric: true })
