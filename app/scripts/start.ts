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
const { LAUNCHER_BROWSER_FLAGS: demoFlags, ...demoVariables } = demo?.environment ?? {}
for (const [name, value] of Object.entries(demoVariables)) process.env[name] ??= value
// The demo's flag makes the browser accept the certificate of the filing page
const browserFlags = [demoFlags, process.env.LAUNCHER_BROWSER_FLAGS].filter(Boolean)
if (browserFlags.length > 0) process.env.LAUNCHER_BROWSER_FLAGS = browserFlags.join(' ')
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
