import { existsSync } from 'node:fs'
import path from 'node:path'
import { userDataFolder } from '../../platform/folders.ts'
import { searchVts } from '../../platform/vts-search.ts'
import { makeSampleModels } from '../../simulators/models/index.ts'
import { type SimulatedVts, startSimulatedVts } from '../../simulators/vts/index.ts'
import type { Edition } from './build-page.ts'
import { runMainProcess } from './run-main.ts'

/** Opens the launcher from the source tree: `npm start`, or `npm start -- --edition=cn`. */
const items = process.argv.slice(2)
const edition: Edition = items.includes('--edition=cn') ? 'cn' : 'global'

if (process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
  console.log('There is no display here: the launcher runs without a visible window. Ctrl+C ends it.')
}

const demo = (await searchVts()) ? null : await startDemo()
const launcher = await runMainProcess({
  edition,
  items: [...items, ...(demo ? [`--vts=${demo.folder}`] : [])],
  environment: process.env,
  stdio: ['ignore', 'ignore', 'inherit'],
})
console.log(`The launcher is starting. Its log: ${path.join(userDataFolder(), 'launcher-debug.log')}`)

for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => launcher.kill(signal))
launcher.once('exit', async code => {
  await demo?.stop()
  process.exit(code ?? 0)
})

/** Without VTube Studio a simulated one stands in, with sample models. What the user changes in it stays. */
async function startDemo(): Promise<SimulatedVts> {
  const folder = path.join(import.meta.dirname, '..', '..', 'build', 'demo', 'VTube Studio')
  const isNew = !existsSync(folder)
  console.log(`VTube Studio is not installed here. A simulated one takes its place: ${folder}`)
  const vts = await startSimulatedVts({ folder })
  if (isNew) await makeSampleModels(folder)
  return vts
}
