import { existsSync, readFileSync } from 'node:fs'

/** The real backend program, on a computer whose virtual drive fails as the file `DRIVE_FAULT_FILE` says at this moment. */
const file = process.env.DRIVE_FAULT_FILE ?? ''
process.env.QUOREL_DRIVE_FAULT = existsSync(file) ? readFileSync(file, 'utf8') : ''
await import('../backend/main.ts')
