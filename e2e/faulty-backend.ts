import { existsSync, readFileSync } from 'node:fs'

/** The real backend program, with a virtual drive that fails for the reason in the file `DRIVE_FAULT_FILE`. */
const file = process.env.DRIVE_FAULT_FILE ?? ''
process.env.QUOREL_DRIVE_FAULT = existsSync(file) ? readFileSync(file, 'utf8') : ''
await import('../backend/main.ts')
