import { spawn } from 'node:child_process'
import path from 'node:path'
import { root, setUp } from './setup.mjs'

const node = setUp()
const script = path.join(root, 'app', 'scripts', 'start.ts')
const child = spawn(node, [script, ...process.argv.slice(2)], { cwd: root, stdio: 'inherit' })

// Pass the signal on: the launcher closes its window and ends by itself.
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => child.kill(signal))
child.on('exit', code => process.exit(code ?? 1))
