import { closeSync, openSync, readdirSync, readFileSync, readSync } from 'node:fs'
import path from 'node:path'

// The least work that a scan needs: reads only what the models' cards show. Plain JavaScript, so that Node loads
// nothing else.

const [, , vtsFolder, modelsFolder] = process.argv
const head = Buffer.alloc(16 * 1024)
for (const name of readdirSync(vtsFolder).filter(name => name.endsWith('.dat'))) {
  const file = openSync(path.join(vtsFolder, name), 'r')
  readSync(file, head)
  closeSync(file)
}
for (const folder of readdirSync(modelsFolder)) {
  const names = readdirSync(path.join(modelsFolder, folder))
  const shown = names.filter(name => name.endsWith('.vtube.json') || name === 'icon.png')
  for (const name of shown) readFileSync(path.join(modelsFolder, folder, name))
}
