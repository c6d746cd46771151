import { isVtsFolder } from '../../platform/vts-search.ts'
import { type Answer, failure } from '../../shared/results.ts'
import type { Command, CommandContext } from '../command.ts'
import { diskFailureOf } from '../disk-faults.ts'
import { failed, failureOf, stackOf, texts } from '../vts/errors.ts'
import { type Installation, installationAt } from '../vts/installation.ts'

/** Makes a command of the control panel: what VTube Studio or the disk refuses becomes a result with a text for the user. */
export function panelCommand<Members extends object>(
  run: (context: CommandContext) => Promise<Answer<Members>>,
): Command {
  return async context => {
    try {
      const answer: Answer = await run(context)
      return answer
    } catch (error) {
      const known = failureOf(error) ?? diskFailureOf(error)
      if (!known) context.log(stackOf(error))
      return known ?? failure(error)
    }
  }
}

/** As `panelCommand`, for work in the VTube Studio folder that the caller names. One that has moved is not made anew. */
export function folderCommand<Members extends object>(
  run: (installation: Installation, context: CommandContext) => Promise<Answer<Members>>,
): Command {
  return panelCommand(async context => {
    const folder = context.args.vtsFolder
    return isVtsFolder(folder) ? run(installationAt(folder), context) : failed(texts.folderUnknown)
  })
}
