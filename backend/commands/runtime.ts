import path from 'node:path'
import { isVtsFolder } from '../../platform/vts-search.ts'
import type { AnyAnswer } from '../../shared/results.ts'
import type { Command, CommandContext, Progress } from '../command.ts'
import { failureWithCode } from '../failures.ts'
import { stemOf } from '../models/encrypted-models.ts'
import { checkVtsFolderExists } from '../models/vts-folder.ts'
import { throwDamaged } from '../runtime/damaged-models.ts'
import { resultOf } from '../runtime/failures.ts'
import { type Prepared, prepareRuntime } from '../runtime/prepare.ts'
import { showModels, type VtsStartOptions } from '../runtime/vts-stage.ts'
import { consumeWantedModel } from '../runtime/wanted-model.ts'

/**
 * Makes the encrypted models available. Neither starts nor restarts VTube Studio: the caller asks the user first. The
 * caller shows one progress bar for several steps, so this step reports no percentages.
 */
export const prepareEncryptedRuntime: Command = ({ progress, ...rest }) =>
  resultOf(async () =>
    describe(await prepare({ ...rest, progress: ({ percent: _, ...step }: Progress) => progress(step) })),
  )

/** Makes the encrypted models available and starts VTube Studio with them. */
export const launch: Command = context =>
  resultOf(async () => {
    const prepared = await prepare(context)
    const message = prepared.runtime ? '启动VTube Studio...' : '未检测到加密模型，正在直接启动 VTube Studio...'
    context.progress({ key: 'progress.startingVts', message })
    const shown = await showModels(context.args.vtsFolder, prepared.runtime, stageOptions(context))
    if (!shown.success) return shown
    return describe(prepared)
  })

/** Prepares all models. A damaged model only causes a failure if it is the one that the user is starting. */
async function prepare({ args, progress }: CommandContext): Promise<Prepared> {
  const { vtsFolder } = args
  if (vtsFolder !== '') checkVtsFolderExists(vtsFolder)
  if (!isVtsFolder(vtsFolder)) throw notAnInstallation
  const prepared = await prepareRuntime({
    vtsFolder,
    letter: args.driveLetter,
    slowMode: args.flag('use_slow_mode'),
    plainTextures: !args.flag('disable_plain_textures'),
    resident: false,
    confirmCleanup: args.flag('confirm_cleanup'),
    progress,
  })
  const wanted = args.has('dat') ? stemOf(path.basename(args.text('dat'))) : await consumeWantedModel(vtsFolder)
  throwDamaged(prepared.damaged.filter(({ name }) => name === wanted))
  return prepared
}

const notAnInstallation = failureWithCode('VTS_FOLDER_INVALID', {
  zh: '所选文件夹不是 VTube Studio',
  en: 'This folder does not hold VTube Studio',
  ja: 'このフォルダーには VTube Studio がありません',
})

function describe({ runtime, damaged, lockedFile }: Prepared): AnyAnswer {
  return {
    success: true,
    slow_mode: runtime?.mode === 'slow',
    models: runtime?.models.map(({ name }) => name) ?? [],
    ...(damaged.length > 0 && { corrupted_files: damaged.map(model => model.path) }),
    ...(lockedFile && { warning_code: 'PROJECTION_FILE_IN_USE_RECOVERED', projection_file_in_use: true }),
  }
}

function stageOptions({ args, progress, log }: CommandContext): VtsStartOptions {
  return {
    throughSteam: args.flag('use_steam'),
    mustRestart: args.flag('restart_vts'),
    progress,
    log,
  }
}
