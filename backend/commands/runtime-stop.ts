import type { AnyAnswer } from '../../shared/results.ts'
import { type Text, textMembers } from '../../shared/text.ts'
import type { Command, CommandContext } from '../command.ts'
import { findModelFiles, findNamedModels } from '../models/encrypted-models.ts'
import { describeDamaged, throwDamaged } from '../runtime/damaged-models.ts'
import { resultOf } from '../runtime/failures.ts'
import { cleanHotkeys, resetAllModels, resetOneModel } from '../runtime/reset.ts'
import { restorePreviousModels } from '../runtime/restore-previous.ts'
import { type StopRequest, stopRuntime } from '../runtime/stop.ts'

export const stop: Command = context => stopRuntime(requestOf(context))

export const reset: Command = context =>
  afterStop(context, '重置中...', async ({ args, log }) => {
    const result = await resetAllModels()
    if (!args.flag('clean_vtube_hotkeys')) return result
    return { ...result, vtube_hotkeys_cleaned: await cleanHotkeys(args.vtsFolder, log) }
  })

export const resetModel: Command = context => resultOf(() => resetNamed(context))

async function resetNamed(context: CommandContext): Promise<AnyAnswer> {
  const { vtsFolder } = context.args
  const model = context.args.text('model').trim()
  const named = await findNamedModels(vtsFolder, model)
  // A file name selects that model alone, even if others have the same name in VTube Studio
  const names = named.includes(model) ? [model] : named
  if (names.length > 0) return afterStop(context, '正在重置模型缓存...', () => resetOneModel(vtsFolder, names))
  // A file that another program has locked may be this model: its name can't be read
  throwDamaged((await findModelFiles(vtsFolder)).map(describeDamaged).filter(({ refusedFile }) => refusedFile !== null))
  return { success: false, ...textMembers('error', notFound) }
}

const notFound: Text = {
  zh: '未找到该加密模型',
  en: 'This encrypted model was not found',
  ja: 'この暗号化モデルは見つかりませんでした',
}

/** Reports no progress: the page already names what it is waiting for. */
export const restorePrevious: Command = context =>
  stopRuntime(requestOf(context), () => restorePreviousModels(context.args.vtsFolder, context.args.text('backup')))

/** Stops the runtime, which saves the user's changes, then runs `change`. That way the backup holds them, too. */
function afterStop(
  context: CommandContext,
  message: string,
  change: (context: CommandContext) => Promise<AnyAnswer>,
): Promise<AnyAnswer> {
  context.progress({ key: 'progress.resettingModel', message, percent: 10 })
  return stopRuntime(requestOf(context), async () => {
    const result = await change(context)
    if (result.success) context.progress({ key: 'progress.resetComplete', message: '重置完成！', percent: 100 })
    return result
  })
}

function requestOf({ args, log }: CommandContext): StopRequest {
  return { vtsFolder: args.vtsFolder, letter: args.driveLetter, keepVts: args.flag('skip_vts'), log }
}
