import { cp, readdir, readFile, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { insideFolder, removePatiently, renamePatiently } from '../../platform/files.ts'
import { whileClaimed } from '../../platform/shared-file.ts'
import { isVideo } from '../../shared/media-files.ts'
import { textOf } from '../../shared/records.ts'
import { withStaging } from '../assets/staging.ts'
import { dataAddress } from '../vts/asset-pictures.ts'
import { readBackgrounds } from '../vts/background-files.ts'
import { presetEnding, presetFile, presetNames, readPreset, renamedPreset, savePreset } from '../vts/effect-presets.ts'
import { ActionFailure, failed, type Text } from '../vts/errors.ts'
import { framesOf } from '../vts/item-assets.ts'
import { folderCommand } from './control-panel.ts'

export interface ItemFrames {
  /** Addresses of pictures. */
  readonly frames: readonly string[]
}

export interface CopiedItem {
  readonly newFileName: string
}

export interface VideoPage {
  readonly htmlFileName: string
}

export interface CopiedPreset {
  readonly fileName: string
}

/** The pictures of an animated item in the order in which they play; a GIF moves by itself. */
export const getItemAnimFrames = folderCommand<ItemFrames>(async ({ items }, { args }) => {
  const item = await existing(items, args.text('item_file_name'))
  const isFolder = (await stat(item)).isDirectory()
  const files = isFolder ? framesOf(await readdir(item)).map(name => path.join(item, name)) : [item]
  const sizes = await Promise.all(files.map(async file => (await stat(file)).size))
  const isSmall = sizes.reduce((total, size) => total + size, 0) <= 16 * 1024 ** 2
  const frames = isSmall ? await Promise.all(files.map(dataAddress)) : files.map(file => pathToFileURL(file).href)
  return { success: true, frames }
})

/** A copy can be loaded beside its original, with settings of its own. */
export const copyItemAsset = folderCommand<CopiedItem>(async (installation, { args }) => {
  const { items } = installation
  const item = await existing(items, args.text('item_file_name'))
  const isFolder = (await stat(item)).isDirectory()
  const ending = isFolder ? '' : path.extname(item)
  const stem = path.basename(item, ending).replace(/_copy_\d+$/i, '')
  return withStaging(installation, async staging => {
    const copy = path.join(staging, 'copy')
    await cp(item, copy, { recursive: true })
    return whileClaimed(items, async () => {
      const present = new Set((await readdir(items)).map(name => name.toLowerCase()))
      let number = 1
      while (present.has(`${stem}_copy_${number}${ending}`.toLowerCase())) number += 1
      const newFileName = `${stem}_copy_${number}${ending}`
      await renamePatiently(copy, path.join(items, newFileName))
      return { success: true, newFileName }
    })
  })
})

/** VTube Studio shows no videos as items, but pages that show one. */
export const generateVideoHtml = folderCommand<VideoPage>(async ({ items }, { args }) => {
  const video = await existing(items, textOf(args.record.sourceFileName))
  const name = path.basename(video)
  if (!isVideo(name)) return failed({ zh: '该文件不是视频', en: 'This is not a video', ja: 'これは動画ではありません' })
  const htmlFileName = `${path.parse(name).name}.html`
  const file = path.join(items, htmlFileName)
  const page = videoPage(name)
  const present = await readFile(file, 'utf8').catch(() => null)
  if (present === null) await writeFile(file, page, { flag: 'wx' })
  else if (present !== page) {
    return failed(
      { zh: '已存在同名 HTML 文件', en: 'There is another page of this name', ja: 'この名前のページはすでにあります' },
      { code: 'VIDEO_HTML_TARGET_EXISTS' },
    )
  }
  return { success: true, htmlFileName }
})

export const deletePostProcessingPreset = folderCommand(async ({ effects }, { args }) => {
  const name = args.text('pp_preset_name')
  const file = presetFile(effects, name)
  if (!file || !(await presetNames(effects)).includes(name)) return failed(noPreset)
  await removePatiently(file)
  return { success: true }
})

export const copyPostProcessingPreset = folderCommand<CopiedPreset>(async ({ effects }, { args }) => {
  const [from, to] = [args.text('pp_preset_name'), args.text('pp_new_name')]
  const preset = await readPreset(effects, from)
  if (preset === null) return failed(noPreset)
  if (!presetFile(effects, to))
    return failed({ zh: '新名称无效', en: 'The new name is not allowed', ja: '新しい名前は使用できません' })
  return whileClaimed(effects, async () => {
    const present = (await presetNames(effects)).map(name => name.toLowerCase())
    if (present.includes(to.toLowerCase()))
      return failed({
        zh: '已存在同名预设',
        en: 'There is a preset of this name already',
        ja: 'この名前のプリセットはすでにあります',
      })
    await savePreset(effects, to, renamedPreset(preset, from, to))
    return { success: true, fileName: to + presetEnding }
  })
})

/** Its hotkeys go with the next synchronisation of the model's file. */
export const deleteBackgroundAsset = folderCommand(async ({ backgrounds }, { args }) => {
  const files = (await readBackgrounds(backgrounds)).filter(({ name }) => name === args.text('bg_name'))
  const [file, ...others] = files
  if (!file) return failed({ zh: '找不到该背景', en: 'There is no such background', ja: 'その背景はありません' })
  if (others.length > 0) {
    return failed({
      zh: `有多个同名背景，请在文件夹中手动删除: ${files.map(({ fileName }) => fileName).join(', ')}`,
      en: 'Several files have this name; delete one of them in the folder',
      ja: 'この名前のファイルが複数あります。フォルダーで一つを削除してください',
    })
  }
  // VTube Studio may just be changing to another one
  await removePatiently(file.path)
  return { success: true }
})

async function existing(folder: string, name: string): Promise<string> {
  const file = insideFolder(folder, name)
  if (file && (await stat(file).catch(() => null))) return file
  throw new ActionFailure({
    zh: '找不到该道具文件',
    en: 'There is no such item file',
    ja: 'そのアイテムファイルはありません',
  })
}

const noPreset: Text = {
  zh: '找不到该特效预设',
  en: 'There is no such effect preset',
  ja: 'そのエフェクトプリセットはありません',
}

/** Played with sound where VTube Studio lets it, else without. */
function videoPage(fileName: string): string {
  const title = fileName.replace(/[&<>"']/g, character => `&#${character.charCodeAt(0)};`)
  const address = encodeURIComponent(fileName).replaceAll("'", '%27')
  return `<!doctype html>
<html>
<head>
<meta charset="utf-8">
<title>${title}</title>
<style>
html, body { margin: 0; height: 100%; overflow: hidden; background: transparent; }
video { width: 100%; height: 100%; object-fit: contain; }
</style>
</head>
<body>
<video src="${address}" autoplay loop playsinline></video>
<script>
const video = document.querySelector('video')
video.play().catch(() => { video.muted = true; video.play() })
</script>
</body>
</html>
`
}
