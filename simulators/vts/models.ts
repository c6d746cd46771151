/*
 * Keeps track of the model folders and of the one model that is loaded, and answers the requests
 * about them. Scanning yields the entries that can be loaded; `load` unloads the current model,
 * waits for the configured time and then opens the new one from its file. From then on the copy in
 * memory counts: changes and saves start from it and overwrite the file. Other parts follow along
 * through the three callbacks and the emitted events. Unloading may leave a save waiting, so
 * `finishSaving` has to run before the program ends.
 */
import { copyFileSync, existsSync, statSync } from 'node:fs'
import path from 'node:path'
import { delay } from '../../shared/async/time-limit.ts'
import type { Events } from './events.ts'
import { type Expression, expressionsOf } from './expressions.ts'
import { entriesOf, type Live2dModel, readLive2dModel, subfolders } from './live2d-files.ts'
import { asLoaded, isID, type ModelFile, modelFileTemplate, newID } from './model-file.ts'
import type { Movement } from './movement.ts'
import type { PhysicsOverride } from './physics.ts'
import { movementFromFile, placementForFile } from './position.ts'
import type { ProgramConfig } from './program-config.ts'
import { ApiError, type RequestTable, textIn } from './request.ts'
import type { Settings } from './settings.ts'
import type { Tint } from './tints.ts'
import { shaped } from './unity-json.ts'
import type { VtsFolder } from './vts-folder.ts'

export interface ModelEntry {
  readonly folder: string
  /** Name of the model's `.vtube.json` file. */
  readonly fileName: string
  /**
   * Id from the model's file, compared without regard to case by `find`.
   */
  readonly id: string
  readonly name: string
  readonly icon: string
}

/** The loaded model with all state that is lost when it is unloaded. */
export interface LoadedModel {
  /**
   * A copy made while opening, with name and icon from the file as it was then; they can differ
   * from those of the last scan.
   */
  readonly entry: ModelEntry
  /** Content of the model's file in the program's memory. */
  file: ModelFile
  readonly live2d: Live2dModel
  readonly movement: Movement
  readonly expressions: Map<string, Expression>
  readonly tints: Map<string, Tint>
  physicsOverrides: readonly PhysicsOverride[]
  /**
   * Milliseconds on the clock of `performance.now()`, not a date.
   */
  readonly loadedAt: number
  readonly loadTime: number
}

interface ModelsParts {
  readonly folder: VtsFolder
  readonly config: ProgramConfig
  readonly settings: Settings
  readonly events: Events
}

export class Models {
  readonly #parts: ModelsParts
  /**
   * Result of the last scan, which may be older than the folders on disk. `settings.newModels`
   * decides when it is renewed.
   */
  #known: readonly ModelEntry[]
  #current: LoadedModel | null = null
  #loading = false
  /**
   * Saves of unloaded models that have not run yet. A save removes itself when it runs.
   */
  readonly #waitingSaves = new Set<() => void>()
  /**
   * Minus infinity makes the time since the last request infinite, so the first load never falls
   * into the pause.
   */
  #lastRequest = Number.NEGATIVE_INFINITY
  windowOpen = false
  /** Called after a model was loaded; `onLeaving` before it is unloaded. */
  onArrival: (model: LoadedModel) => void = () => {}
  onLeaving: (model: LoadedModel) => void = () => {}
  /**
   * Called when the wait begins, with the configured time and not the measured one.
   */
  onLoading: (milliseconds: number) => void = () => {}

  constructor(parts: ModelsParts) {
    this.#parts = parts
    // Needs `#parts`, so it must come second. The scan can also write files, for models without a
    // valid id.
    this.#known = this.#scan()
  }

  get current(): LoadedModel | null {
    return this.#current
  }

  get loading(): boolean {
    return this.#loading
  }

  get known(): readonly ModelEntry[] {
    // With "at once", each access scans the folders again. With other values, a new model appears
    // here only after `#list` has scanned.
    if (this.#parts.settings.newModels === 'at once') this.#known = this.#scan()
    return this.#known
  }

  readonly requests: RequestTable = {
    CurrentModelRequest: () => this.#describeCurrent(),
    AvailableModelsRequest: () => this.#list(),
    ModelLoadRequest: async data => {
      if (typeof data.modelID !== 'string') throw new ApiError(150, 'The model ID is missing.')
      const id = textIn(data, 'modelID')
      // An empty id means that the current model is only unloaded.
      const entry = id === '' ? null : this.find(id)
      this.#checkLoadIsAllowed(entry)
      // Set after the checks, so a refused request does not prolong the pause.
      this.#lastRequest = performance.now()
      const { settings } = this.#parts
      // Asking for the loaded model succeeds without reloading it, yet it still starts the pause.
      if (entry && entry.id === this.#current?.entry.id && !settings.reloadsLoadedModel) return { modelID: id }
      // The old model is gone once this call returns, whichever way the answer is timed. If nobody
      // waits for the load, its error has to be caught here, or it would become an unhandled
      // rejection.
      const loaded = this.load(entry)
      if (settings.modelLoadAnswer === 'after loading') await loaded
      else loaded.catch(() => {})
      return { modelID: id }
    },
  }

  /**
   * Throws instead of returning null: 151 for a text that is no id, 152 for an id that no known
   * model has.
   */
  find(id: string): ModelEntry {
    if (!isID(id)) throw new ApiError(151, 'The model ID is malformed.')
    const entry = this.known.find(candidate => candidate.id.toLowerCase() === id.toLowerCase())
    if (!entry) throw new ApiError(152, 'There is no model with this ID.')
    return entry
  }

  /** Loads a model in place of the current one; null only unloads it. */
  async load(entry: ModelEntry | null): Promise<void> {
    // Comes before the wait, so no model is loaded while the new one is on its way.
    this.unload()
    if (!entry) return
    this.#loading = true
    const began = performance.now()
    this.onLoading(this.#parts.settings.modelLoadTime)
    await delay(this.#parts.settings.modelLoadTime)
    // Reset before opening: if the file cannot be read, later loads are not blocked.
    this.#loading = false
    this.#open(entry, performance.now() - began)
  }

  /** Loads the last session's model, before the API starts. */
  loadLast(): void {
    const { config, folder } = this.#parts
    // `lastModel` is relative to the models folder, as `#open` has stored it. A model that was
    // moved or deleted is not found, and the program then starts without one.
    const entry = this.#known.find(
      candidate =>
        path.join(candidate.folder, candidate.fileName) === path.join(folder.folders.models, config.lastModel),
    )
    // Nothing is waited for here, so the configured time is reported as the load time.
    if (config.lastModel && entry) this.#open(entry, this.#parts.settings.modelLoadTime)
  }

  unload(): void {
    const model = this.#current
    if (!model) return
    // Called while the model is still the current one, so listeners can still reach it. The event
    // follows once `current` is null.
    this.onLeaving(model)
    if (this.#parts.settings.savesModelOnUnload) this.#saveLater(model)
    this.#current = null
    this.#announce(model.entry, false)
  }

  /** Saves what still waits to be saved, before the program ends. */
  finishSaving(): void {
    // Runs over a copy, because each save removes itself from the set.
    for (const save of [...this.#waitingSaves]) save()
  }

  #saveLater(model: LoadedModel): void {
    const { modelSaveDelay } = this.#parts.settings
    const save = () => {
      // The timer and `finishSaving` may both call this; whichever is first removes the entry and
      // saves, and the other does nothing.
      if (!this.#waitingSaves.delete(save)) return
      try {
        this.save(model)
      } catch {
        // The user has deleted the model meanwhile
      }
    }
    this.#waitingSaves.add(save)
    // Without a delay the file is written before `unload` returns, thus before a following load
    // reads it.
    if (modelSaveDelay === 0) save()
    else setTimeout(save, modelSaveDelay)
  }

  save(model: LoadedModel): void {
    const { folder, settings } = this.#parts
    const now = new Date()
    // An absent member or any value other than true counts as off; the saved list is then empty,
    // even if expressions are active.
    const keepsExpressions = model.file.GeneralSettings.EnableExpressionSaving === true
    const active = [...model.expressions.values()].filter(expression => expression.active)
    // Replaces the file in memory too, so that the save count goes on from there: 0 becomes 1,
    // then 2.
    model.file = {
      ...model.file,
      ModelSaveMetadata: {
        LastSavedVTubeStudioVersion: settings.version,
        LastSavedPlatform: 'Steam',
        LastSavedDateUTC: now.toUTCString(),
        LastSavedDateLocalTime: now.toString(),
        LastSavedDateUnixMillisecondTimestamp: String(now.getTime()),
        TotalSaveCount: model.file.ModelSaveMetadata.TotalSaveCount + 1,
      },
      SavedModelPosition: placementForFile(model.movement.now),
      SavedActiveExpressions: keepsExpressions ? active.map(expression => expression.file) : [],
    }
    folder.save(path.join(model.entry.folder, model.entry.fileName), model.file)
  }

  /** Changes the model's settings like the user. VTube Studio then saves the whole file from memory. */
  changeFile(change: Partial<ModelFile>): void {
    const model = this.#current
    if (!model) throw new Error('No model is loaded.')
    // Merges only the top level: a given `Hotkeys` replaces the whole list, and a given settings
    // object replaces the old one with all its members.
    const changed = { ...model.file, ...change }
    model.file = { ...changed, Hotkeys: asLoaded(changed.Hotkeys) }
    this.save(model)
    this.#parts.events.emit('ModelConfigChangedEvent', {
      modelID: model.entry.id,
      modelName: model.entry.name,
      hotkeyConfigChanged: change.Hotkeys !== undefined,
    })
  }

  /** Copies the loaded model's file to the backups if it is newer than the last copy. */
  backUp(): void {
    if (!this.#current) return
    const { folder, fileName } = this.#current.entry
    const copy = path.join(this.#parts.folder.folders.backup, fileName)
    const file = path.join(folder, fileName)
    // The check for existence comes first, since `statSync` throws for a missing file. Equal times
    // cause no copy.
    if (!existsSync(copy) || statSync(copy).mtimeMs < statSync(file).mtimeMs) copyFileSync(file, copy)
  }

  #list() {
    // Listing renews the known models unless the setting demands a restart, so a plugin can make
    // new folders loadable by asking for the list.
    if (this.#parts.settings.newModels !== 'after a restart') this.#known = this.#scan()
    return {
      numberOfModels: this.#known.length,
      availableModels: this.#known.map(entry => ({
        modelLoaded: entry.id === this.#current?.entry.id,
        modelName: entry.name,
        modelID: entry.id,
        vtsModelName: entry.fileName,
        vtsModelIconName: entry.icon,
      })),
    }
  }

  #describeCurrent() {
    const model = this.#current
    const textureSize = 512
    return {
      modelLoaded: model !== null,
      modelName: model?.entry.name ?? '',
      modelID: model?.entry.id ?? '',
      vtsModelName: model?.entry.fileName ?? '',
      vtsModelIconName: model?.entry.icon ?? '',
      live2DModelName: model?.file.FileReferences.Model ?? '',
      modelLoadTime: Math.round(model?.loadTime ?? 0),
      timeSinceModelLoaded: model ? Math.round(performance.now() - model.loadedAt) : 0,
      numberOfLive2DParameters: model?.file.ParameterSettings.length ?? 0,
      numberOfLive2DArtmeshes: model?.live2d.artMeshes.length ?? 0,
      hasPhysicsFile: (model?.live2d.physicsGroups.length ?? 0) > 0,
      numberOfTextures: model?.live2d.textures.length ?? 0,
      textureResolution: model ? textureSize : 0,
      modelPosition: model?.movement.now ?? { positionX: 0, positionY: 0, rotation: 0, size: 0 },
    }
  }

  #scan(): ModelEntry[] {
    const { models } = this.#parts.folder.folders
    // A folder without a usable model yields null, which becomes an empty list and drops out of
    // the result.
    return subfolders(models).flatMap(name => this.#readEntry(path.join(models, name)) ?? [])
  }

  /**
   * Reads one folder and, if its model has no valid id, gives it one and writes that to the file.
   * A folder without a `.model3.json` is no model.
   */
  #readEntry(folder: string): ModelEntry | null {
    const files = entriesOf(folder)
    const live2dFile = files.find(file => file.endsWith('.model3.json'))
    if (!live2dFile) return null
    const name = live2dFile.replace('.model3.json', '')
    // Without a settings file the name is derived: `Inky.model3.json` leads to `Inky.vtube.json`.
    const fileName = files.find(file => file.endsWith('.vtube.json')) ?? `${name}.vtube.json`
    const file = this.#parts.folder.read(path.join(folder, fileName), modelFileTemplate)
    if (file && isID(file.ModelID)) {
      return { folder, fileName, id: file.ModelID, name: file.Name, icon: file.FileReferences.Icon }
    }
    // The file exists but could not be read. It is skipped, as going on would overwrite it with
    // defaults.
    if (!file && files.includes(fileName)) return null
    const completed = file ?? { ...shaped({}, modelFileTemplate), Name: name }
    const references = { ...completed.FileReferences, Model: live2dFile }
    const id = newID()
    // Saved at once, so that the next scan finds the same id instead of making another one.
    this.#parts.folder.save(path.join(folder, fileName), { ...completed, ModelID: id, FileReferences: references })
    return { folder, fileName, id, name: completed.Name, icon: references.Icon }
  }

  #checkLoadIsAllowed(entry: ModelEntry | null): void {
    const { settings } = this.#parts
    // Checked first, so a request within the pause gets 153 even while a model is loading.
    if (performance.now() - this.#lastRequest < settings.modelLoadPause) {
      throw new ApiError(153, 'Models can be loaded only every 2 seconds.')
    }
    // Applies to loading only; a request to unload passes even when no model is loaded.
    const refused = settings.refusesLoadWithoutModel && !this.#current && entry !== null
    if (this.#loading || this.windowOpen || refused) throw new ApiError(154, 'The model cannot be changed right now.')
  }

  #open(entry: ModelEntry, loadTime: number): void {
    // Reads the file anew, since it may have changed after the scan. If that fails, nothing has
    // been assigned yet and no model is current.
    const file = this.#parts.folder.read(path.join(entry.folder, entry.fileName), modelFileTemplate)
    if (!file) throw new ApiError(0, `The file of the model "${entry.name}" cannot be read.`)
    const live2d = readLive2dModel(entry.folder, file.FileReferences.Model)
    // Expressions are restored only if the model's own settings ask for it, the same condition as
    // in `save`.
    const wasActive = file.GeneralSettings.EnableExpressionSaving === true ? file.SavedActiveExpressions : []
    const model: LoadedModel = {
      entry: { ...entry, name: file.Name, icon: file.FileReferences.Icon },
      file: { ...file, Hotkeys: asLoaded(file.Hotkeys) },
      live2d,
      movement: movementFromFile(file.SavedModelPosition),
      expressions: expressionsOf(live2d, wasActive),
      tints: new Map(),
      physicsOverrides: [],
      loadedAt: performance.now(),
      loadTime,
    }
    // Set before `onArrival` and the event, so that whoever reacts to them already finds the new
    // model.
    this.#current = model
    this.#parts.config.lastModel = path.relative(
      this.#parts.folder.folders.models,
      path.join(entry.folder, entry.fileName),
    )
    this.onArrival(model)
    this.#announce(model.entry, true)
  }

  #announce(entry: ModelEntry, modelLoaded: boolean): void {
    this.#parts.events.emit('ModelLoadedEvent', { modelLoaded, modelName: entry.name, modelID: entry.id })
  }
}
