/*
 * Answers the page's requests for finding VTube Studio, listing models, and starting or stopping
 * the model runtime. Actions that can start the runtime go through the watchdog in runtimeAction,
 * and launches also wait for the live bridge's exclusive turn. Actions that stop it go through
 * stopAction, which tells the watchdog before and after. Nearly all of them first make the
 * requested folder the current one, which later commands share. Errors from the backend become
 * failure records through orFailure, except for the catalog, which throws.
 */
import path from 'node:path'
import type { CommandName } from '../../backend/commands/index.ts'
import { existsIfReadable, lstatIfReadable } from '../../platform/file-lookup.ts'
import { SingleFlight } from '../../shared/async/single-flight.ts'
import { textOf, type UnknownRecord } from '../../shared/records.ts'
import { type AnyAnswer, failure } from '../../shared/results.ts'
import { reasonIn, textMembers } from '../../shared/text.ts'
import { registerHandlers } from '../bridge/host.ts'
import { type ModelCatalogEntry, modelRequests } from '../bridge/models.ts'
import { type Switches, switches } from '../lib/backend-process.ts'
import { openDokanAppsSettings, repairMissingDokan } from '../lib/dokan-repair.ts'
import { withImageAddresses } from '../lib/image-addresses.ts'
import { pageLanguage } from '../lib/page-language.ts'
import { type BackendArguments, callPython, withVtsArg } from '../lib/python-bridge.ts'
import { Registry } from '../lib/registry.ts'
import { waitForRuntimeStop } from '../lib/runtime-stop-coordinator.ts'
import { type ActionContext, locationOf, runtimeStopBackendArgs, runtimeWatchdog } from '../lib/runtime-watchdog.ts'
import { log, state } from '../lib/shared.ts'
import { checkVtsRunning } from '../lib/vts-check.ts'
import { changeVtsFolder } from '../lib/vts-folder.ts'
import { vtsLiveBridge } from '../lib/vts-live-bridge.ts'
import { confirmOldModelsAndRetry } from './old-models.ts'

/**
 * Lives at module level because requests can only share a launch if they meet in the same
 * instance.
 */
const launchAllFlow = new SingleFlight<AnyAnswer>()

/** Calls the backend, except during an update: the installer is replacing the programs, so no runtime may start. */
const callUnlessUpdating: typeof callPython = async (...call) => (state.isUpdating ? beingUpdated : callPython(...call))

/**
 * callUnlessUpdating reads this when it is called, not when it is defined, so the declaration may
 * stand below it.
 */
const beingUpdated = {
  success: false,
  code: 'LAUNCHER_UPDATING',
  ...textMembers('error', {
    zh: '启动器正在更新',
    en: 'The launcher is being updated',
    ja: 'ランチャーを更新しています',
  }),
}

export function register(): void {
  registerHandlers(modelRequests, {
    detectVts: () => orFailure(detectVts()),
    scanModelCatalog,
    checkVtsRunning: vtsRoot => orFailure(checkVtsRunning(vtsRoot)),
    // The extra members give the page a complete status, with slow mode off and no models, when
    // the call fails.
    checkSlowModeStatus: () => orFailure(callPython('check-slow-mode'), { enabled: false, active_models: [] }),
    encryptedRuntimeStatus: vtsRoot => orFailure(callInFolder(vtsRoot, 'encrypted-runtime-status')),
    repairCorruptedModel(datPath, vtsRoot, globalEdition) {
      const args = { dat: String(datPath ?? ''), ...switches({ global_edition: globalEdition }) }
      // The code is added only if the call throws. A failure that the backend itself reports
      // passes through unchanged.
      return orFailure(callInFolder(vtsRoot, 'repair-model', args), { code: 'REPAIR_BACKEND_FAILED' })
    },

    // The edition sent to the backend is read from the watchdog's context, which runtimeAction has
    // reduced to a real boolean.
    ensureVtsReady: (vtsRoot, useSteam, globalEdition, keepsOpen) =>
      runtimeAction(vtsRoot, globalEdition, { probeRuntimeOnSuccess: true }, context =>
        callUnlessUpdating('ensure-vts-ready', {
          ...locationOf(context),
          ...switches({ use_steam: useSteam }),
          ...editionOf(context),
          ...switches({ keep_vts_open: keepsOpen }),
        }),
      ),
    async prepareEncryptedRuntime(vtsRoot, globalEdition, useSteam, useSlowMode) {
      const modes = { use_steam: useSteam, use_slow_mode: useSlowMode }
      const result = await runtimeAction(vtsRoot, globalEdition, { probeRuntimeOnSuccess: true }, context =>
        startRuntime('prepare-encrypted-runtime', context, modes, { resume: false }),
      )
      // Marks the answer only after a success, so a failed start doesn't claim slow mode.
      return useSlowMode && result.success ? { ...result, slow_mode: true } : result
    },
    // The flight encloses the watchdog as well, so a shared launch is watched once and not per
    // request.
    launchAllModels: (vtsRoot, globalEdition, useSteam, useSlowMode, restartsVts) =>
      launchAllFlow.run(() =>
        runtimeAction(vtsRoot, globalEdition, {}, context =>
          startRuntime(
            'launch-all',
            context,
            { use_steam: useSteam, use_slow_mode: useSlowMode, restart_vts: restartsVts },
            {},
          ),
        ),
      ),
    loadModelViaApi: (productName, vtsRoot, globalEdition) =>
      runtimeAction(vtsRoot, globalEdition, {}, context =>
        askExclusively('load-model', { ...locationOf(context), product: productName, ...editionOf(context) }),
      ),
    launchModel: (datPath, vtsRoot, globalEdition) =>
      runtimeAction(vtsRoot, globalEdition, {}, context =>
        askExclusively('launch', { ...locationOf(context), dat: datPath, ...editionOf(context), ...textureSwitch() }),
      ),

    stopModel: (vtsRoot, globalEdition) => stopAction('stop', vtsRoot, globalEdition),
    resetAll: (vtsRoot, cleanVtubeHotkeys, globalEdition) =>
      stopAction('reset', vtsRoot, globalEdition, switches({ clean_vtube_hotkeys: cleanVtubeHotkeys })),
    // Without a chosen backup the argument is left out entirely, and the backend gets no backup
    // name.
    restorePreviousModels: (vtsRoot, globalEdition, resetBackup) =>
      stopAction('restore-previous', vtsRoot, globalEdition, resetBackup ? { backup: resetBackup } : {}),
    resetModel: (modelName, vtsRoot, globalEdition) =>
      stopAction('reset-model', vtsRoot, globalEdition, { model: modelName }),

    checkV1LauncherExists: vtsRoot => orFailure(findV1Launcher(vtsRoot), { exists: false }),
    repairMissingDokan,
    openDokanAppsSettings,
  })
}

/**
 * Goes from the cheapest source to the dearest: the folder already in use, the saved one if the
 * program is found in it, then a search by the backend.
 */
async function detectVts(): Promise<AnyAnswer> {
  if (state.currentVtsRoot) return { success: true, vts_root: state.currentVtsRoot, method: 'command_line' }
  const saved = Registry.getVtsPath()
  if (saved && existsIfReadable(path.join(saved, 'VTube Studio.exe'))) {
    changeVtsFolder(saved)
    return { success: true, vts_root: saved, method: 'registry' }
  }
  const result = await callPython('detect')
  // A failed search leaves the current folder as it was.
  if (result.success) changeVtsFolder(textOf(result.vts_root))
  return result
}

/**
 * Lists the models. Throws with a reason in the user's language, since an empty list would mean that there are none.
 */
async function scanModelCatalog(vtsRoot: string, globalEdition: boolean): Promise<readonly ModelCatalogEntry[]> {
  // With orFailure, a thrown error and a reported failure take the same way out below, with a log
  // entry and a translated reason.
  const result = await orFailure(callInFolder(vtsRoot, 'scan-catalog', switches({ global_edition: globalEdition })))
  // The backend may send the bare list or a record with the list under data.
  const list = Array.isArray(result) ? result : result.data
  // Compares with false because a bare list has no success member; a test for a truthy value would
  // reject it.
  if (result.success !== false) return Array.isArray(list) ? withImageAddresses(list) : []
  log().error('[scan-catalog]', result.error)
  throw new Error(reasonIn(result)[pageLanguage(globalEdition)])
}

/** Runs a command in the folder that the request names. Later commands get this folder, too. */
function callInFolder(vtsRoot: string, command: CommandName, args?: BackendArguments): Promise<AnyAnswer> {
  // Has to happen before withVtsArg(), which gets no folder as an argument and must find it in the
  // shared state.
  changeVtsFolder(vtsRoot)
  return callPython(command, { ...withVtsArg(), ...args })
}

/** Runs an action that can create or change the runtime. */
function runtimeAction(
  vtsRoot: string,
  globalEdition: boolean,
  watchdog: { readonly probeRuntimeOnSuccess?: boolean },
  run: (context: ActionContext) => Promise<AnyAnswer>,
): Promise<AnyAnswer> {
  changeVtsFolder(vtsRoot)
  // Only true itself selects the global edition. orFailure is outermost, so the watchdog sees an
  // error before it becomes a record.
  return orFailure(runtimeWatchdog.withRuntimeWatchdog(vtsRoot, globalEdition === true, watchdog, run))
}

/** Runs an action that stops the runtime. Records the runtime before it waits for anything. */
async function stopAction(
  command: 'stop' | 'reset' | 'restore-previous' | 'reset-model',
  vtsRoot: string,
  globalEdition: boolean,
  extra: BackendArguments = {},
): Promise<AnyAnswer> {
  changeVtsFolder(vtsRoot)
  const stop = runtimeWatchdog.beginRuntimeStopAction(vtsRoot, globalEdition === true)
  // Built from the stop record, so the command concerns the runtime noted at the start even if it
  // has to wait for its turn.
  const args = runtimeStopBackendArgs(stop, extra)
  // A plain stop goes through the stop coordinator; the other three commands call the backend
  // directly.
  const run = () => (command === 'stop' ? waitForRuntimeStop(args) : callPython(command, args))
  const answer = vtsLiveBridge.runExclusiveOneShot(run, { resume: false })
  // Turns a rejection into a record. Otherwise an error would skip the two watchdog steps below,
  // and the stop begun above would never be finished.
  const result = await orFailure(answer)
  runtimeWatchdog.finishRuntimeStopAction(result)
  // Gets both the result and the record from the beginning, since after a failed stop the runtime
  // may still need watching.
  await runtimeWatchdog.recoverRuntimeWatchdogAfterFailedStop(result, stop)
  return result
}

function startRuntime(
  command: 'launch-all' | 'prepare-encrypted-runtime',
  context: ActionContext,
  modes: Switches,
  gate: { readonly resume?: boolean },
): Promise<AnyAnswer> {
  // Collected before the wait for the exclusive turn, so a retry after confirmation uses the same
  // settings as the first attempt.
  const args = { ...locationOf(context), ...editionOf(context), ...switches(modes), ...textureSwitch() }
  // The question about old models and the retry both take place within one exclusive turn.
  // callUnlessUpdating checks again for each attempt, so an update that began while the user was
  // deciding still stops the second one.
  return vtsLiveBridge.runExclusiveOneShot(
    () =>
      confirmOldModelsAndRetry(context.globalEdition, confirmed =>
        callUnlessUpdating(command, { ...args, ...switches({ confirm_cleanup: confirmed }) }),
      ),
    gate,
  )
}

/** Runs a command that loads a model while no other command uses VTube Studio. */
function askExclusively(command: 'load-model' | 'launch', args: BackendArguments): Promise<AnyAnswer> {
  // The update check sits inside the callback and so runs when the turn comes. Checked earlier, a
  // launch that was waiting when an update began would still start.
  return vtsLiveBridge.runExclusiveOneShot(() => callUnlessUpdating(command, args))
}

async function orFailure(answer: Promise<AnyAnswer>, more: UnknownRecord = {}): Promise<AnyAnswer> {
  try {
    // The await is needed: returning the bare promise would let its rejection bypass the catch.
    return await answer
  } catch (error) {
    // The extra members come last and override those of the failure.
    return { ...failure(error), ...more }
  }
}

function editionOf(context: ActionContext): BackendArguments {
  return switches({ global_edition: context.globalEdition })
}

function textureSwitch(): BackendArguments {
  // The setting says what is wanted, the switch what to turn off, hence the negation.
  return switches({ disable_plain_textures: !state.launcherSettings.plainTextureFiles })
}

async function findV1Launcher(vtsRoot: string): Promise<AnyAnswer> {
  // Without a folder nothing can be looked up, so success is false; a folder without the program
  // gives success with exists: false.
  if (!vtsRoot) return { success: false, exists: false }
  for (const name of ['Kestrow.exe', 'launcher.exe']) {
    const file = path.resolve(vtsRoot, name)
    const found = await lstatIfReadable(file)
    // Demands a regular file, so a folder that happens to have the name doesn't count.
    if (found?.isFile()) return { success: true, exists: true, path: file }
  }
  return { success: true, exists: false }
}
