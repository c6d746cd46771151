/*
 * Loads item scenes from their files and removes them again. `toggle` looks at the items that are
 * present to decide between the two, and first removes other scenes of the same group. `#load`
 * adds the items one by one with a pause before each, while `toggle` has already returned. One
 * `Generation` per scene name lets `#remove` stop a load that is still running.
 */
import path from 'node:path'
import { Generation } from '../../shared/async/generation.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { type ItemLayer, sceneFileTemplate } from './item-layer.ts'
import type { Items, SceneNames } from './items.ts'
import type { Hotkey } from './model-file.ts'
import type { Settings } from './settings.ts'
import type { VtsFolder } from './vts-folder.ts'

/** Maximum length of a scene's name. Longer names are cut. */
const NAME_LENGTH = 22

interface ScenesParts {
  readonly folder: VtsFolder
  readonly items: Items
  readonly settings: Settings
}

/** Saved item scenes, which hotkeys toggle. */
export class Scenes {
  readonly #parts: ScenesParts
  readonly #loads = new Map<string, Generation>()

  constructor(parts: ScenesParts) {
    this.#parts = parts
  }

  /**
   * Loads an item scene, or removes its items if any are in the scene, even fading ones. False when the file doesn't
   * exist.
   */
  toggle(hotkey: Hotkey): boolean {
    const { folder, items } = this.#parts
    const file = path.join(folder.folders.itemScenes, `${hotkey.File}.itemscene.json`)
    const scene = folder.read(file, sceneFileTemplate)
    if (!scene) return false
    // Items carry the cut names, so the names have to be cut before they are compared. Scenes that
    // agree in the first 22 characters count as the same one.
    const sceneName = scene.SceneName.slice(0, NAME_LENGTH)
    const groupName = scene.SceneGroupName.slice(0, NAME_LENGTH)
    if (items.all.some(item => item.sceneName === sceneName)) {
      this.#remove(sceneName)
      return true
    }
    // An empty group name means no group. Without that check, all scenes without a group would
    // replace each other.
    const replaced = items.all.filter(item => groupName !== '' && item.groupName === groupName)
    // Several items usually share a scene, and the `Set` makes sure that each scene is removed
    // once.
    for (const name of new Set(replaced.map(item => item.sceneName))) this.#remove(name)
    const layers = hotkey.OnlyLoadOneRandomItem ? scene.Items.slice(0, 1) : scene.Items
    void this.#load(layers, { sceneName, groupName })
    // The time counts from the hotkey, not from the moment the last item has appeared.
    if (hotkey.DeactivateAfterSeconds) {
      setTimeout(() => this.#remove(sceneName), hotkey.DeactivateAfterSecondsAmount * 1000)
    }
    return true
  }

  async #load(layers: readonly ItemLayer[], scene: SceneNames): Promise<void> {
    const run = this.#loadsOf(scene.sceneName).begin()
    for (const layer of layers) {
      await delay(this.#parts.settings.sceneItemTime)
      // The scene may have been removed during the pause. Without this check its remaining items
      // would still appear.
      if (!run.current) return
      this.#parts.items.addLayer(layer, scene)
    }
  }

  #remove(sceneName: string): void {
    // Cancels first, since items that aren't loaded yet can't be found in the list below.
    this.#loadsOf(sceneName).cancel()
    const { items } = this.#parts
    items.remove(items.all.filter(item => item.sceneName === sceneName))
  }

  #loadsOf(sceneName: string): Generation {
    const loads = this.#loads.get(sceneName) ?? new Generation()
    this.#loads.set(sceneName, loads)
    return loads
  }
}
