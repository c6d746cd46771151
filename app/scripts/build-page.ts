import { mkdir, readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { build, type OutputFile } from 'esbuild'
import { replaceFile } from '../../platform/files.ts'
import { iconSheet } from './icons.ts'
import { products } from './release/products.ts'
import { collectTexts } from './texts.ts'

export type Edition = 'cn' | 'global'

const source = path.join(import.meta.dirname, '..')

/**
 * Builds the page of one edition into a folder. Files that have not changed are left alone, so that several launchers
 * can share one folder and start at the same time.
 */
export async function buildPage(edition: Edition, folder: string): Promise<void> {
  await mkdir(folder, { recursive: true })
  await Promise.all([bundle(edition, folder), writeTexts(folder), copyFiles(edition, folder)])
}

/** Each module brings its style sheets along; they become one, in the order of the imports. */
async function bundle(edition: Edition, folder: string): Promise<void> {
  const result = await build({
    entryPoints: {
      'before-paint': path.join(source, 'src/js/before-paint.ts'),
      bridge: path.join(source, 'bridge/page.ts'),
      main: path.join(source, 'src/js/main.ts'),
    },
    outdir: folder,
    bundle: true,
    // Half the way to the browser. Names stay, for whoever reads an error.
    minifyWhitespace: true,
    minifySyntax: true,
    format: 'iife',
    target: 'chrome120',
    charset: 'utf8',
    sourcemap: 'linked',
    define: { BUILD_EDITION: JSON.stringify(edition), BUILD_ADDRESSES: process.env.LAUNCHER_ADDRESSES || '{}' },
    external: ['data:*'],
    write: false,
    logLevel: 'warning',
  })
  await writeChanged(await withIcons(result.outputFiles))
}

interface BuiltFile {
  readonly path: string
  readonly contents: Uint8Array
}

/** Adds the icons that the page uses to its style sheet. */
export async function withIcons(files: readonly OutputFile[]): Promise<readonly BuiltFile[]> {
  const textOf = (ending: string) => files.flatMap(file => (file.path.endsWith(ending) ? [file.text] : [])).join('\n')
  const icons = await iconSheet(textOf('.js'), textOf('.css'))
  return files.map(file =>
    file.path.endsWith('.css') ? { path: file.path, contents: Buffer.from(`${icons}${file.text}`) } : file,
  )
}

/** One file for each language. A fault in a text must not keep a developer from the program; the tests refuse it. */
async function writeTexts(folder: string): Promise<void> {
  const { tables, faults } = await collectTexts(path.join(source, 'src'))
  for (const fault of faults) console.warn(`Text: ${fault}`)
  await writeChanged(
    Object.entries(tables).map(([language, table]) => ({
      path: path.join(folder, 'i18n', `${language}.json`),
      contents: Buffer.from(JSON.stringify(table)),
    })),
  )
}

async function copyFiles(edition: Edition, folder: string): Promise<void> {
  const assets = await readdir(path.join(source, 'src/assets'))
  const names = ['index.html', ...assets.map(name => path.join('assets', name))]
  await Promise.all(
    names.map(async name => {
      const contents = await readFile(path.join(source, 'src', name))
      const isPage = name === 'index.html'
      await writeChanged([{ path: path.join(folder, name), contents: isPage ? withName(contents, edition) : contents }])
    }),
  )
}

/** The window shows it before the texts are there. */
function withName(page: Buffer, edition: Edition): Buffer {
  return Buffer.from(String(page).replace('<title>Launcher', `<title>${products[edition].productName}`))
}

async function writeChanged(files: readonly BuiltFile[]): Promise<void> {
  await Promise.all(
    files.map(async file => {
      const present = await readFile(file.path).catch(() => null)
      if (!present || Buffer.compare(present, file.contents) !== 0) await replaceFile(file.path, file.contents)
    }),
  )
}
