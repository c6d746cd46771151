import { failure } from '../../shared/results.ts'
import type { Command, CommandContext, CommandResult } from '../command.ts'
import { failed, failureOf, stackOf, texts } from '../vts/errors.ts'
import { type Installation, installationAt } from '../vts/installation.ts'

/** Makes a command of the control panel: what VTube Studio or the disk refuses becomes a result with a text for the user. */
export function panelCommand(run: (context: CommandContext) => Promise<CommandResult>): Command {
  return async context => {
    try {
      return await run(context)
    } catch (error) {
      const known = failureOf(error)
      if (!known) context.log(stackOf(error))
      return known ?? failure(error)
    }
  }
}

/** As `panelCommand`, for work in the VTube Studio folder that the caller names. */
export function folderCommand(
  run: (installation: Installation, context: CommandContext) => Promise<CommandResult>,
): Command {
  return panelCommand(async context => {
    const folder = context.args.vtsFolder
    return folder === '' ? failed(texts.folderUnknown) : run(installationAt(folder), context)
  })
}
