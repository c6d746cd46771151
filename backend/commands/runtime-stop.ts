import type { CommandArguments } from '../arguments.ts'
import type { Command, CommandContext, CommandResult } from '../command.ts'
import { findNamedModels } from '../models/encrypted-models.ts'
import { resultOf } from '../runtime/failures.ts'
import { cleanHotkeys, resetAllModels, resetOneModel, restorePreviousModels } from '../runtime/reset.ts'
import { stopRuntime } from '../runtime/stop.ts'

export const stop: Command = ({ args, log }) => stopAsAsked(args, log)

export const reset: Command = context =>
  afterStop(context, '重置中...', async ({ args, log }) => {
    const result = await resetAllModels(args.vtsFolder)
    if (!args.flag('clean_vtube_hotkeys')) return result
    return { ...result, vtube_hotkeys_cleaned: await cleanHotkeys(args.vtsFolder, log) }
  })

export const resetModel: Command = context =>
  afterStop(context, '正在重置模型缓存...', async ({ args }) => {
    const names = await findNamedModels(args.vtsFolder, args.text('model'))
    if (names.length > 0) return resetOneModel(args.vtsFolder, names)
    return { success: false, error: '未找到该加密模型', error_en: 'This encrypted model was not found' }
  })

export const restorePrevious: Command = context =>
  afterStop(context, '重置中...', ({ args }) => restorePreviousModels(args.vtsFolder))

/** Nothing may use the cache while it is changed, and what the user has just changed belongs into the backup. */
function afterStop(
  context: CommandContext,
  message: string,
  change: (context: CommandContext) => Promise<CommandResult>,
): Promise<CommandResult> {
  return resultOf(async () => {
    context.progress({ message, percent: 10 })
    const stopped = await stopAsAsked(context.args, context.log)
    if (!stopped.success) return stopped
    const result = await change(context)
    if (result.success) context.progress({ message: '重置完成！', percent: 100 })
    return result
  })
}

function stopAsAsked(args: CommandArguments, log: (text: string) => void): Promise<CommandResult> {
  return stopRuntime({ vtsFolder: args.vtsFolder, letter: args.driveLetter, keepVts: args.flag('skip_vts'), log })
}
