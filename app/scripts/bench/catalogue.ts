/*
 * Times the backend's scan of 1,000 models with and without the data of an earlier scan. Both are
 * compared with a separate Node process that only reads files, for which this module starts itself
 * as a program. That way both sides include the start of Node.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { makeManyModels } from '../../../simulators/models/index.ts'
import { startSimulatedVts } from '../../../simulators/vts/index.ts'
import { assetFolders } from '../../../simulators/vts/vts-folder.ts'
import { type Comparison, takeTurns } from './comparison.ts'
import { backend, timeOfNode } from './node-process.ts'

const thisFile = fileURLToPath(import.meta.url)

export async function measureCatalogue(): Promise<readonly Comparison[]> {
  const vts = await startSimulatedVts({ running: false })
  await makeManyModels(vts.folder, 1000)
  const APPDATA = path.join(vts.folder, 'AppData')
  const scan = () => timeOfNode([backend, 'scan-catalog', '--vts', vts.folder], { APPDATA })
  const firstScan = async () => {
    // Removes what earlier scans stored, without which the next scan would be a later one.
    await rm(APPDATA, { recursive: true, force: true })
    return scan()
  }
  const readFiles = () => timeOfNode([thisFile, vts.folder])
  const first = await takeTurns(7, firstScan, readFiles)
  // Has to follow the first scans, since it relies on the AppData folder that the last of them
  // left.
  const later = await takeTurns(7, scan, readFiles)
  await vts.stop()
  // If reading takes 500 ms, a first scan may take 1,000 ms but a later one only 100 ms, too
  // little to read all the files again.
  return [
    { what: 'catalogue of 1,000 models, first scan', unit: 'ms', ...first, aim: { times: 2 } },
    { what: 'catalogue of 1,000 models, later scan', unit: 'ms', ...later, aim: { times: 0.2 } },
  ]
}

/** Started as a program, this file is the floor: it reads every file that a first scan needs, and does nothing more. */
if (process.argv[1] === thisFile) {
  // The first two arguments are Node and this file, and the third is the folder that readFiles
  // passes.
  const [, , vtsFolder = ''] = process.argv
  const { models } = assetFolders(vtsFolder)
  const encrypted = readdirSync(vtsFolder).filter(name => name.endsWith('.dat'))
  for (const name of encrypted) readFileSync(path.join(vtsFolder, name))
  for (const folder of readdirSync(models)) {
    const names = readdirSync(path.join(models, folder))
    const needed = names.filter(name => name.endsWith('.vtube.json') || name === 'icon.png')
    for (const name of needed) readFileSync(path.join(models, folder, name))
  }
}
