import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { fileURLToPath } from 'node:url'

const folder = path.join(path.dirname(fileURLToPath(import.meta.resolve('lucide-static/package.json'))), 'icons')

/**
 * Returns a style sheet with a property `--i-name` for each Lucide icon that the page uses. Finds these names as
 * properties in style sheets, and as any quoted text in scripts. `-filled` after a name adds the filled icon.
 */
export async function iconSheet(scripts: string, styles: string): Promise<string> {
  const available = new Set((await readdir(folder)).map(name => path.basename(name, '.svg')))
  const named = [
    ...scripts.matchAll(/["'`]([a-z][a-z\d]*(?:-[a-z\d]+)*)["'`]/g),
    ...`${scripts}${styles}`.matchAll(/--i-([a-z\d-]+)/g),
  ].map(([, name = '']) => name)
  const icons = [...new Set(named)].sort().filter(name => available.has(outlineOf(name)))
  return `:root {\n${(await Promise.all(icons.map(propertyOf))).join('')}}\n`
}

async function propertyOf(name: string): Promise<string> {
  const svg = await readFile(path.join(folder, `${outlineOf(name)}.svg`), 'utf8')
  const drawing = svg.slice(svg.indexOf('>', svg.indexOf('<svg')) + 1, svg.lastIndexOf('</svg>'))
  const fill = outlineOf(name) === name ? 'none' : '#000'
  const image =
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" fill="${fill}" stroke="#000" ` +
    `stroke-width="2" stroke-linecap="round" stroke-linejoin="round">${drawing.replace(/\s+/g, ' ').trim()}</svg>`
  const address = image.replaceAll('"', "'").replace(/[%#<>]/g, character => encodeURIComponent(character))
  return `  --i-${name}: url("data:image/svg+xml,${address}");\n`
}

function outlineOf(name: string): string {
  return name === 'stop' ? 'square' : name.replace(/-filled$/, '')
}
