import type { Command } from '../command.ts'
import { catalogueText } from '../models/catalogue.ts'
import { writeText } from '../output.ts'
import { projectedFolders } from '../runtime/record.ts'

/** Writes its result itself: the list is there as text already. */
export const scanCatalog: Command = async ({ args }) => {
  const list = catalogueText(args.vtsFolder, await projectedFolders(args.vtsFolder))
  writeText(Buffer.concat([Buffer.from('{"success": true, "data": '), list, Buffer.from('}\n')]))
  return null
}
