import type { Command } from '../command.ts'
import { scanCatalogue } from '../models/catalogue.ts'
import { projectedFolders } from '../runtime/record.ts'

export const scanCatalog: Command = async ({ args }) => ({
  success: true,
  data: scanCatalogue(args.vtsFolder, await projectedFolders(args.vtsFolder)),
})
