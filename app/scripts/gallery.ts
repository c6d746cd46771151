import { copyFile, cp } from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { build } from 'esbuild'

/** Writes the page that shows every component in every state, for developers. */
const root = path.join(import.meta.dirname, '../..')
const gallery = path.join(root, 'app/src/gallery')
const folder = path.join(root, 'build/gallery')

await build({
  entryPoints: [path.join(gallery, 'gallery.ts'), path.join(gallery, 'gallery.css')],
  outdir: folder,
  bundle: true,
  format: 'iife',
  charset: 'utf8',
  external: ['data:*'],
  logLevel: 'warning',
})
await copyFile(path.join(gallery, 'index.html'), path.join(folder, 'index.html'))
await cp(path.join(root, 'simulators/models/art'), path.join(folder, 'art'), { recursive: true })
console.log(`Open ${pathToFileURL(path.join(folder, 'index.html'))}`)
