import type { Command } from '../command.ts'
import { scanCatalogue } from '../models/catalogue.ts'
import { resultOf } from '../runtime/failures.ts'
import { projectedFolders } from '../runtime/record.ts'

export const scanCatalog: Command = ({ args }) =>
  resultOf(async () => {
    const data = scanCatalogue(args.vtsFolder, await projectedFolders(args.vtsFolder))
    return { success: true, data }
  })
