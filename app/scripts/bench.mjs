/*
 * Runs bench.ts with the Node that setUp returns, and takes over its exit status.
 */
import { spawnSync } from 'node:child_process'
import path from 'node:path'
import { root, setUp } from './setup.mjs'

const node = setUp()
const script = path.join(root, 'app', 'scripts', 'bench.ts')
process.exitCode = spawnSync(node, [script, ...process.argv.slice(2)], { cwd: root, stdio: 'inherit' }).status ?? 1
