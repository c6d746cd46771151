import path from 'node:path'
import { isThereSync } from '../../platform/file-lookup.ts'
import { makeSampleModels } from '../../simulators/models/index.ts'
import { startServices } from '../../simulators/services/index.ts'
import { welcomeWithShow } from '../../simulators/shows/first-show.ts'
import { startSimulatedVts } from '../../simulators/vts/index.ts'

export interface Demo {
  readonly vtsFolder: string
  /** Environment variables with the addresses of the simulated services. */
  readonly environment: Readonly<Record<string, string>>
  stop(): Promise<void>
}

/**
 * Starts a simulated VTube Studio with sample models, and simulated web services, when VTube Studio isn't installed.
 * Keeps the user's changes to them.
 */
export async function startDemo(): Promise<Demo> {
  const folder = path.join(import.meta.dirname, '..', '..', 'build', 'demo')
  const vtsFolder = path.join(folder, 'VTube Studio')
  const isNew = !isThereSync(vtsFolder)
  console.log(`VTube Studio is not installed here. A simulated one takes its place: ${vtsFolder}`)
  const vts = await startSimulatedVts({ folder: vtsFolder })
  if (isNew) await makeSampleModels(vtsFolder)
  welcomeWithShow(folder, vtsFolder)

  const services = await startServices({ folder })
  services.files.bytesPerSecond = 1_500_000
  services.accounts.areAllCreators = true
  console.log(`Your mails, payments and letters wait at ${services.origin}/desk`)
  return {
    vtsFolder,
    environment: services.environment,
    async stop() {
      await Promise.all([vts.stop(), services.stop()])
    },
  }
}
