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

/** Draws the cards of saved scenes, and handles clicks on them. */
export class SceneCards {
  readonly #tab: CPWorkflowItemsTab
  readonly #runs: SceneRuns
  /** Id of the scene whose editor is being opened. */
  #editedId: string | null = null

  constructor(tab: CPWorkflowItemsTab, player: ScenePlayer) {
    this.#tab = tab
    this.#runs = new SceneRuns({
      player,
      refresh: () => tab.refreshWorkflowItemScenes(),
      resolve: id => tab.resolveWorkflowResource(id, 'itemScene'),
      layersOnStage: id => tab.layersOfScene(id),
      isOutdated: id => tab.isSceneOutdated(id),
      noteRemoved: layers => tab.noteLayersRemoved(layers),
      onChange: () => tab.redraw(),
    })
  }

  /** Settles when the scene that is loading has finished, whoever loads it. Null if none is loading. */
  get loading(): Promise<unknown> | null {
    return this.#runs.loading
  }

  /** Returns the scenes as the tab's only content, sorted by name. */
  grid(scenes: readonly ItemSceneRecord[]): TemplateResult {
    if (scenes.length === 0) return emptyState({ icon: 'shapes', message: this.#tab.t('cp.items.noItemScenes') })
    return this.#cards(scenes.toSorted((one, other) => byName.compare(one.name, other.name)))
  }

  /** Returns the scenes as a section below the items. */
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
        isOnStage: this.#tab.layersOfScene(scene.sceneKey).length > 0,
        isLoading: scene.sceneKey === this.#runs.sceneId,
        isOpening: scene.sceneKey === this.#editedId,
      })
    return html`<div class="cp-grid-cards">${repeat(scenes, ({ sceneKey }) => sceneKey, card)}</div>`
  }

  /** Returns the handler of a click. Null if the click isn't on a scene. */
  workOfClick(target: HTMLElement): (() => unknown) | null {
    const card = target.closest<HTMLElement>('.cp-item-scene-card')
    const id = card?.dataset.itemSceneId
    if (!id) return null
    if (target.closest('[data-cp-action="edit-item-scene"]')) return () => this.#edit(id)
    if (target.closest(INTERACTIVE_SELECTOR)) return null
    const isInvalid = card.classList.contains('is-invalid')
    return isInvalid ? () => showWarning(card.ariaLabel ?? '') : () => this.#runs.run(id)
  }

  /** Opens the editor of a scene. After several clicks, only the last scene's editor opens. */
  async #edit(id: string): Promise<void> {
    const tab = this.#tab
    this.#setEdited(id)
    try {
      await openItemSceneEditor(tab, id, () => this.#editedId === id && tab.isShown() && tab.cp.isActive())
    } finally {
      if (this.#editedId === id) this.#setEdited(null)
    }
  }

  #setEdited(editedId: string | null): void {
    this.#editedId = editedId
    this.#tab.redraw()
  }
}

const byName = new Intl.Collator(undefined, { sensitivity: 'base', numeric: true })
