/*
 * Answers with the model catalog, scanned from the VTube Studio folder with regard to the folders
 * that the runtime projects.
 */
import type { Command } from '../command.ts'
import { scanModels } from '../models/scan-models.ts'
import { resultOf } from '../runtime/failures.ts'
import { projectedFolders } from '../runtime/record.ts'

export const scanCatalog: Command = ({ args }) =>
  resultOf(async () => {
    const data = scanModels(args.vtsFolder, await projectedFolders(args.vtsFolder))
    return { success: true, data }
  })
