import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'

// Loaded into the launcher's processes with `--require`: behaves like a virus scanner that reads each new file for
// HOLD_NEW_FILES_MS, in which Windows refuses to rename it. Leaves the simulated VTube Studio alone.

const heldFor = Number(process.env.HOLD_NEW_FILES_MS)

function refuseNewFile(file) {
  const { birthtimeMs } = fs.statSync(file)
  if (Date.now() - birthtimeMs >= heldFor) return
  throw Object.assign(new Error(`EPERM: operation not permitted, rename '${file}'`), {
    code: 'EPERM',
    syscall: 'rename',
    path: file,
  })
}

if (heldFor > 0 && !process.argv[1]?.endsWith('VTube Studio.exe')) {
  const { renameSync } = fs
  const { rename } = fs.promises
  fs.renameSync = (from, to) => {
    refuseNewFile(from)
    renameSync(from, to)
  }
  fs.promises.rename = async (from, to) => {
    refuseNewFile(from)
    await rename(from, to)
  }
  syncBuiltinESMExports()
}
