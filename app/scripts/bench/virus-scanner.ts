import path from 'node:path'
import { startLauncher, startSimulatedVts, withoutGuide } from '../../../e2e/launcher.ts'
import { makeSampleModels } from '../../../simulators/models/index.ts'
import { type Comparison, measureInTurns } from './comparison.ts'
import { launch } from './launch.ts'

const scanner = path.join(import.meta.dirname, 'hold-new-files.mjs')

/**
 * Measures the first start of an encrypted model where a virus scanner holds each new file for 0.3 s, compared with the
 * same start without a scanner.
 */
export async function measureVirusScanner(): Promise<readonly Comparison[]> {
  const times = await measureInTurns(
    3,
    () => firstLaunch(300),
    () => firstLaunch(0),
  )
  return [{ what: 'first start of a model, files held for 0.3 s', unit: 'ms', ...times, aim: { more: 1000 } }]
}

async function firstLaunch(heldForMs: number): Promise<number> {
  const vts = await startSimulatedVts({ running: false, settings: { modelLoadPause: 0, modelLoadTime: 20 } })
  await makeSampleModels(vts.folder)
  const env = { NODE_OPTIONS: `--require=${scanner}`, HOLD_NEW_FILES_MS: String(heldForMs) }
  const launcher = await startLauncher({ vtsRoot: vts.folder, env })
  await launcher.evaluate(`configService.setAutoEnterControlPanelAfterLaunch(false)`)
  await launcher.evaluate(withoutGuide)
  const { time } = await launch(vts, launcher, 'Mochi.dat')
  await launcher.close()
  await vts.stop()
  return time
}
