/*
 * Builds the simulated program from its parts and connects them. Parts receive the ones they
 * depend on through their constructors; where two depend on each other, a callback closes the
 * circle. The request handlers of all parts are merged into one table for `PluginApi`. Only when
 * everything is connected is the last model loaded. The returned object offers the API, the user's
 * actions, saving at the end, and a snapshot of the state for tests.
 */
import { Backgrounds } from './backgrounds.ts'
import { EffectPresets } from './effect-presets.ts'
import { Effects } from './effects.ts'
import { Events } from './events.ts'
import { expressionRequests } from './expressions.ts'
import type { Faults } from './faults.ts'
import { Hotkeys } from './hotkeys.ts'
import { ItemFiles } from './item-files.ts'
import { itemRequests } from './item-requests.ts'
import { type ItemInstance, Items } from './items.ts'
import type { Journal } from './journal.ts'
import { type LoadedModel, Models } from './models.ts'
import { Overlay } from './overlay.ts'
import { physicsRequests, presentOverrides } from './physics.ts'
import { PluginApi } from './plugin-api.ts'
import { positionRequests } from './position.ts'
import { ProgramConfig } from './program-config.ts'
import type { RequestTable, Session } from './request.ts'
import { Scenes } from './scenes.ts'
import type { Settings } from './settings.ts'
import { SignIn } from './sign-in.ts'
import { windowSize } from './stage.ts'
import { clearTintsOf, tintRequests } from './tints.ts'
import { User } from './user.ts'
import { VtsFolder } from './vts-folder.ts'

interface StudioOptions {
  readonly root: string
  readonly settings: Settings
  readonly faults: Faults
  readonly journal: Journal
  readonly startedWithSteam: boolean
}

/**
 * Both types are inferred from the code, so a member added to the returned object or to `state`
 * appears in them without further changes.
 */
export type Studio = ReturnType<typeof openStudio>
export type StudioState = ReturnType<Studio['state']>

/** Creates the parts of the simulated VTube Studio. */
export function openStudio({ root, settings, faults, journal, startedWithSteam }: StudioOptions) {
  const folder = new VtsFolder(root, journal)
  const config = new ProgramConfig(folder)
  const signIn = new SignIn({ folder, journal, settings })
  // `api` is declared further down and needs `events` itself, so it is reached through a function.
  // An event sent before `api` exists would throw.
  const events = new Events((session, event, data) => void api.sendEvent(session, event, data))
  const models = new Models({ folder, config, settings, events })
  const itemFiles = new ItemFiles(folder.folders.items, settings)
  const items = new Items({ folder, files: itemFiles, models, settings, events })
  const scenes = new Scenes({ folder, items, settings })
  const presets = new EffectPresets(folder, settings)
  const backgrounds = new Backgrounds(folder.folders.backgrounds, settings, events)
  const effects = new Effects({ presets, itemFiles, backgrounds, models, settings, events })
  // Reaches `api` late for the same reason as `events` does.
  const overlay = new Overlay(settings, milliseconds => api.beSilent(milliseconds))
  const hotkeys = new Hotkeys({ folder, models, items, scenes, effects, overlay, backgrounds, settings, events })

  // Where two parts define the same request, the later one in this list wins.
  const requests: RequestTable = {
    ...signIn.requests,
    ...events.requests,
    ...models.requests,
    ...positionRequests(models),
    ...hotkeys.requests,
    ...expressionRequests(models),
    ...itemRequests({ items, files: itemFiles, models, settings }),
    ...effects.requests,
    ...overlay.requests,
    ...tintRequests(models, settings),
    ...physicsRequests(models),
    // Reports a session without a plugin as not authenticated instead of refusing the request.
    APIStateRequest: (_data, session) => ({
      active: true,
      vTubeStudioVersion: settings.version,
      currentSessionAuthenticated: session.plugin !== null,
    }),
    // `performance.now()` counts from the start of the process, so the uptime is that of the
    // process in whole milliseconds. Only sessions that have signed in count as connected plugins,
    // while `allowedPlugins` also includes those that aren't connected.
    StatisticsRequest: () => ({
      uptime: Math.round(performance.now()),
      framerate: settings.framesPerSecond,
      vTubeStudioVersion: settings.version,
      allowedPlugins: signIn.allowedPlugins,
      connectedPlugins: api.sessions.filter(session => session.plugin).length,
      startedWithSteam,
      windowWidth: windowSize.width,
      windowHeight: windowSize.height,
      windowIsFullscreen: false,
    }),
    VTSFolderInfoRequest: () => ({
      models: 'Live2DModels',
      backgrounds: 'Backgrounds',
      items: 'Items',
      config: 'Config',
      logs: 'Logs',
      backup: 'Backup',
    }),
  }
  // Events, items and tints can belong to a session, so each of these parts learns of its end.
  // Tints are cleared on the current model only.
  const onSessionEnd = (session: Session) => {
    events.sessionEnded(session)
    items.sessionEnded(session)
    clearTintsOf(session, models.current)
  }
  const api: PluginApi = new PluginApi({ settings, config, journal, faults, signIn, requests, onSessionEnd })

  // `items` gets `models` in its constructor, so the opposite direction needs callbacks. They are
  // set before `loadLast`, so that they are in place for the first model too.
  models.onLeaving = model => items.leaveWith(model)
  models.onArrival = model => items.comeBackWith(model)
  models.onLoading = milliseconds => {
    // The setting is read at each load, and without it requests are still answered while a model
    // loads.
    if (settings.silentWhileLoading) api.beSilent(milliseconds)
  }
  // Comes last because loading can use the callbacks above and send events, which need `api`.
  models.loadLast()

  return {
    api,
    user: new User({ models, hotkeys, items, itemFiles, backgrounds, signIn, config, api }),
    backUpModel: () => models.backUp(),

    /** Saves what VTube Studio saves when it closes. */
    saveAll() {
      // The order matters: unloading can leave a save waiting, as `modelSaveDelay` allows time
      // between the two, and `finishSaving` deals with it before the config is written.
      models.unload()
      models.finishSaving()
      if (settings.savesConfigOnExit) config.save()
      else config.saveLastModelOnly()
    },

    /** What the user sees on the screen, as plain data. */
    state: () => ({
      model: models.current && describeModel(models.current),
      loadingModel: models.loading,
      items: items.all.map(describeItem),
      effects: effects.state,
      overlay: overlay.state,
      background: backgrounds.current,
      openQuestion: signIn.openQuestion,
      sessions: api.sessions.map(({ id, plugin, subscriptions }) => ({
        id,
        plugin: plugin?.name ?? '',
        events: [...subscriptions.keys()],
      })),
    }),
  }
}

/**
 * Turns the maps of a model into plain objects, which can be compared and sent as JSON. Position,
 * tints and expressions are those at the moment of the call.
 */
function describeModel(model: LoadedModel) {
  // Puts the colour and its mix side by side: the colour `{ r: 255, g: 0, b: 0 }` with a mix of 1
  // becomes `{ r: 255, g: 0, b: 0, mix: 1 }`.
  const tints = [...model.tints].map(
    ([id, tint]) => [id, { ...tint.color, mix: tint.mixWithSceneLightingColor }] as const,
  )
  return {
    id: model.entry.id,
    name: model.entry.name,
    position: model.movement.now,
    /** True for active expressions, by file name. */
    expressions: Object.fromEntries([...model.expressions.values()].map(({ file, active }) => [file, active])),
    tints: Object.fromEntries(tints),
    physicsOverrides: presentOverrides(model).map(({ kind, groupID, value }) => ({ kind, groupID, value })),
  }
}

/**
 * Takes out the members that refer to other objects and puts plain values in their place. The
 * current movement is spread after the item, so its values win where names coincide. `plugin` is
 * empty if no plugin loaded the item, or if its session isn't signed in.
 */
function describeItem({ movement, file, loadedBy, ...item }: ItemInstance) {
  return { ...item, ...movement.now, fileName: file.fileName, plugin: loadedBy?.session.plugin?.name ?? '' }
}
