import { isVtsFolder } from '../../platform/vts-search.ts'
import type { Answer } from '../../shared/results.ts'
import type { Command, CommandContext } from '../command.ts'
import { anyFailureOf, failed, folderUnknown } from '../failures.ts'
import { checkVtsFolderExists } from '../models/vts-folder.ts'
import { type Installation, installationAt } from '../vts/installation.ts'

/**
 * Turns a function into a control panel command. If VTube Studio or the disk refuses something, the answer has a text
 * for the user.
 */
export function panelCommand<Members extends object>(
  run: (context: CommandContext) => Promise<Answer<Members>>,
): Command {
  return async context => {
    try {
      const answer: Answer = await run(context)
      return answer
    } catch (error) {
      return anyFailureOf(error)
    }
  }
}

/**
 * Like `panelCommand`, but for commands that need the VTube Studio folder. Fails when the folder doesn't exist, and
 * never creates it.
 */
export function folderCommand<Members extends object>(
  run: (installation: Installation, context: CommandContext) => Promise<Answer<Members>>,
): Command {
  return panelCommand(async context => {
    const folder = context.args.vtsFolder
    if (folder !== '') checkVtsFolderExists(folder)
    return isVtsFolder(folder) ? run(installationAt(folder), context) : failed(folderUnknown)
  })
}
