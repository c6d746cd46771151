import path from 'node:path'
import { userDataFolder } from '../../platform/folders.ts'
import { searchVts } from '../../platform/vts-search.ts'
import type { Edition } from './build-page.ts'
import { runMainProcess } from './run-main.ts'
import { startDemo } from './start-demo.ts'

/** Starts the launcher from the source tree: `npm start`, or `npm start -- --edition=cn`. */
const items = process.argv.slice(2)
const edition: Edition = items.includes('--edition=cn') ? 'cn' : 'global'

if (process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
  console.log('There is no display here: the launcher runs without a visible window. Ctrl+C ends it.')
}

const demo = (await searchVts()) ? null : await startDemo()
// The page is built with some of these variables. Variables that are already set take precedence
for (const [name, value] of Object.entries(demo?.environment ?? {})) process.env[name] ??= value
const launcher = await runMainProcess({
  edition,
  items: [...items, ...(demo ? [`--vts=${demo.vtsFolder}`] : [])],
  environment: process.env,
  stdio: ['ignore', 'ignore', 'inherit'],
})
console.log(`The launcher is starting. Its log: ${path.join(userDataFolder(), 'launcher-debug.log')}`)

for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => launcher.kill(signal))
launcher.once('exit', async code => {
  await demo?.stop()
  process.exit(code ?? 0)
})
