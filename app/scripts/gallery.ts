/*
 * Bundles the gallery's script and styles in memory, passes them through `withIcons`, so that the
 * style sheet gets its icons in the same way as the real page, and writes the results to
 * `build/gallery`. The page and the art are copied beside them. All of this runs on import, from
 * top to bottom.
 */
import { copyFile, cp, mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { build } from 'esbuild'
import { withIcons } from './build-page.ts'

/** Builds the gallery, a page for developers that shows every component in every state. */
const root = path.join(import.meta.dirname, '../..')
const gallery = path.join(root, 'app/src/gallery')
const folder = path.join(root, 'build/gallery')

/**
 * `write: false` keeps the outputs in memory, since the icons still have to be added.
 */
const { outputFiles } = await build({
  entryPoints: [path.join(gallery, 'gallery.ts')],
  outdir: folder,
  bundle: true,
  format: 'iife',
  charset: 'utf8',
  external: ['data:*'],
  write: false,
  logLevel: 'warning',
})
await mkdir(folder, { recursive: true })
for (const file of await withIcons(outputFiles)) await writeFile(file.path, file.contents)
await copyFile(path.join(gallery, 'index.html'), path.join(folder, 'index.html'))
await cp(path.join(root, 'simulators/models/art'), path.join(folder, 'art'), { recursive: true })
console.log(`Open ${pathToFileURL(path.join(folder, 'index.html'))}`)
