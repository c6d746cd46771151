/*
 * Sets up the packaging tools and the project's Node, then runs the release script with that Node.
 */
import { spawnSync } from 'node:child_process'
import path from 'node:path'
import { root, setUp } from '../setup.mjs'

const node = setUp(['nsis', 'osslsigncode', 'ca-certificates'])
const script = path.join(root, 'app', 'scripts', 'release', 'main.ts')
// The status is null if the script was killed or didn't start, which counts as a failure.
process.exitCode = spawnSync(node, [script, ...process.argv.slice(2)], { cwd: root, stdio: 'inherit' }).status ?? 1
