/*
 * Answers the panel's requests about single assets: it reads an item's frames, copies items and
 * effect presets, writes a web page for a video, and deletes presets and backgrounds. The names
 * arrive as text in the arguments and become paths only through `existing`, `presetFile` or the
 * list of backgrounds. Both copy commands call `refuseProtected` before they copy, and hold the
 * lock of the destination folder from the check for a free name until the new entry is in place.
 * Expected failures are either returned with `failed` or thrown as an `ActionFailure`.
 */
import { cp, readdir, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { readIfThere, statOnConnectedDisk } from '../../platform/file-lookup.ts'
import { insideFolder, removeWithRetry, renameWithRetry } from '../../platform/files.ts'
import { isTooLargeToShow } from '../../platform/image-size.ts'
import { readEach } from '../../platform/read-each.ts'
import { withFileLock } from '../../platform/shared-file.ts'
import { isVideo } from '../../shared/media-files.ts'
import { textOf } from '../../shared/records.ts'
import { withStaging } from '../assets/staging.ts'
import { ActionFailure, failed, type Text } from '../failures.ts'
import type { ProtectedDomain } from '../protected/assets.ts'
import { isDecryptedCopy } from '../protected/projection.ts'
import { readBackgrounds } from '../vts/background-files.ts'
import { dataUrl } from '../vts/card-image.ts'
import {
  presetExtension,
  presetFile,
  presetNames,
  readPreset,
  renamedPreset,
  savePreset,
} from '../vts/effect-presets.ts'
import type { Installation } from '../vts/installation.ts'
import { framesOf } from '../vts/item-assets.ts'
import { folderCommand } from './control-panel.ts'

export interface ItemFrames {
  /** Addresses of the frames' image files. */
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

/** Returns the frames of an animated item in playing order. A GIF is a single frame, since the browser animates it. */
export const getItemAnimFrames = folderCommand<ItemFrames>(async ({ items }, { args }) => {
  const item = await existing(items, args.text('item_file_name'))
  const isFolder = (await stat(item)).isDirectory()
  // An item is either a folder of frames or one file. `framesOf` picks the frames from the
  // folder's names, and a single file becomes a list of one.
  const all = isFolder ? framesOf(await readdir(item)).map(name => path.join(item, name)) : [item]
  const { found, refused } = await readEach(all, async file => {
    return { file, size: (await stat(file)).size, isTooLarge: await isTooLargeToShow(file) }
  })
  // An animation without one of its frames is better than none
  if (found.length === 0 && refused[0]) throw refused[0].error
  // Frames that are too large are left out without an error, so the answer can be a success with
  // an empty list.
  const shown = found.filter(({ isTooLarge }) => !isTooLarge)
  // Up to 16 MiB (16,777,216 bytes) in total, the frames are embedded in the answer; above that,
  // it only carries file addresses. 40 frames of 300 KiB make 12,288,000 bytes and are embedded,
  // 60 make 18,432,000 and are not. Frames left out above don't count.
  const isSmall = shown.reduce((total, { size }) => total + size, 0) <= 16 * 1024 ** 2
  const frames = shown.map(({ file }) => (isSmall ? dataUrl(file) : pathToFileURL(file).href))
  return { success: true, frames: await Promise.all(frames) }
})

/** Copies an item's file. VTube Studio can load the copy beside the original, with its own settings. */
export const copyItemAsset = folderCommand<CopiedItem>(async (installation, { args }) => {
  const { items } = installation
  const item = await existing(items, args.text('item_file_name'))
  await refuseProtected(installation, 'items', path.basename(item))
  const isFolder = (await stat(item)).isDirectory()
  // A folder has no extension, so a dot in its name, as in "cat.v2", stays part of the stem.
  const extension = isFolder ? '' : path.extname(item)
  // A copy of a copy continues the numbering: "cat_copy_1.png" has the stem "cat" and becomes
  // "cat_copy_2.png", not "cat_copy_1_copy_1.png".
  const stem = path.basename(item, extension).replace(/_copy_\d+$/i, '')
  return withStaging(installation, async staging => {
    const copy = path.join(staging, 'copy')
    // Copying can take long, so it happens before the lock is taken. The items folder gets the
    // copy only once it is complete.
    await cp(item, copy, { recursive: true })
    return withFileLock(items, async () => {
      // Names are compared in lower case, because Windows treats names that differ only in case as
      // the same.
      const present = new Set((await readdir(items)).map(name => name.toLowerCase()))
      let number = 1
      // Takes the lowest free number: with copies 1 and 3 present, the new one is number 2. The
      // listing and the move must stay under one lock, or two requests could choose the same
      // number.
      while (present.has(`${stem}_copy_${number}${extension}`.toLowerCase())) number += 1
      const newFileName = `${stem}_copy_${number}${extension}`
      await renameWithRetry(copy, path.join(items, newFileName))
      return { success: true, newFileName }
    })
  })
})

/** Writes an HTML page that plays a video, since VTube Studio can't load videos as items. */
export const generateVideoHtml = folderCommand<VideoPage>(async ({ items }, { args }) => {
  const video = await existing(items, textOf(args.record.sourceFileName))
  const name = path.basename(video)
  if (!isVideo(name)) return failed({ zh: '该文件不是视频', en: 'This is not a video', ja: 'これは動画ではありません' })
  // The page replaces the video's extension, so "clip.mp4" and "clip.webm" both lead to
  // "clip.html". The second of them meets the page of the first and fails below.
  const htmlFileName = `${path.parse(name).name}.html`
  const file = path.join(items, htmlFileName)
  const page = videoPage(name)
  const present = await readIfThere(file)
  // A page with exactly this text counts as done, so repeating the request succeeds without
  // writing. The flag "wx" makes the write fail if the file has appeared since it was read,
  // instead of overwriting it.
  if (present === null) await writeFile(file, page, { flag: 'wx' })
  else if (present !== page) {
    return failed(
      {
        zh: '已存在同名的网页挂件',
        en: 'There is another web item of this name',
        ja: 'この名前の Web アイテムはすでにあります',
      },
      { code: 'VIDEO_HTML_TARGET_EXISTS' },
    )
  }
  return { success: true, htmlFileName }
})

export const deletePostProcessingPreset = folderCommand(async ({ effects }, { args }) => {
  const name = args.text('pp_preset_name')
  const file = presetFile(effects, name)
  // The name must also be in the list of presets, with the same case, before anything is removed.
  if (!file || !(await presetNames(effects)).includes(name)) return failed(noPreset)
  await removeWithRetry(file)
  return { success: true }
})

export const copyPostProcessingPreset = folderCommand<CopiedPreset>(async (installation, { args }) => {
  const { effects } = installation
  const [from, to] = [args.text('pp_preset_name'), args.text('pp_new_name')]
  // Here `presetFile` only serves to check the new name; its path isn't used.
  if (!presetFile(effects, to))
    return failed({ zh: '新名称无效', en: 'The new name is not allowed', ja: '新しい名前は使用できません' })
  await refuseProtected(installation, 'effects', from + presetExtension)
  return withFileLock(effects, async () => {
    // A name that differs only in case is taken too: "glow" can't be created beside "Glow".
    const present = (await presetNames(effects)).map(name => name.toLowerCase())
    const preset = await readPreset(effects, from)
    if (preset === null) return failed(noPreset)
    if (present.includes(to.toLowerCase()))
      return failed({
        zh: '已存在同名预设',
        en: 'There is a preset of this name already',
        ja: 'この名前のプリセットはすでにあります',
      })
    await savePreset(effects, to, renamedPreset(preset, from, to))
    return { success: true, fileName: to + presetExtension }
  })
})

/** Deletes a background's file. The next synchronisation of the model file removes its hotkeys. */
export const deleteBackgroundAsset = folderCommand(async ({ backgrounds }, { args }) => {
  // Backgrounds are matched by `name`, not by `fileName`, so several files can match one request.
  const files = (await readBackgrounds(backgrounds)).filter(({ name }) => name === args.text('bg_name'))
  const [file, ...others] = files
  if (!file) return failed({ zh: '找不到该背景', en: 'There is no such background', ja: 'その背景はありません' })
  // With several matches nothing is deleted, since the request doesn't tell which file is meant.
  if (others.length > 0) {
    return failed({
      zh: `有多个同名背景，请在文件夹中手动删除: ${files.map(({ fileName }) => fileName).join(', ')}`,
      en: 'Several files have this name; delete one of them in the folder',
      ja: 'この名前のファイルが複数あります。フォルダーで一つを削除してください',
    })
  }
  // VTube Studio may hold the file for a moment while it switches to another background
  await removeWithRetry(file.path)
  return { success: true }
})

/**
 * Returns the path of an entry that exists inside the folder. A name that `insideFolder` turns
 * down and a missing file give the same failure, so callers can use the result without further
 * checks.
 */
async function existing(folder: string, name: string): Promise<string> {
  const file = insideFolder(folder, name)
  if (file && (await statOnConnectedDisk(file))) return file
  throw new ActionFailure({
    zh: '找不到该挂件文件',
    en: 'There is no such item file',
    ja: 'そのアイテムファイルはありません',
  })
}

/** Throws for a decrypted copy of a protected asset: a second copy would pass for the user's own file when shared. */
async function refuseProtected({ folder }: Installation, domain: ProtectedDomain, fileName: string): Promise<void> {
  if (!(await isDecryptedCopy(folder, domain, fileName))) return
  throw new ActionFailure({
    zh: '该素材受保护，无法复制',
    en: 'This asset is protected and cannot be copied',
    ja: 'この素材は保護されているため、コピーできません',
  })
}

const noPreset: Text = {
  zh: '找不到该特效预设',
  en: 'There is no such effect preset',
  ja: 'そのエフェクトプリセットはありません',
}

/** The page plays the video with sound; if VTube Studio's browser refuses that, without. */
function videoPage(fileName: string): string {
  // Replaces characters that have a meaning in HTML by their codes: "a&b.mp4" is shown through
  // "a&#38;b.mp4".
  const title = fileName.replace(/[&<>"']/g, character => `&#${character.charCodeAt(0)};`)
  // The address is relative, so the page must lie in the same folder as the video. Encoding keeps
  // characters such as "#" part of the name: "a#1.mp4" becomes "a%231.mp4". `encodeURIComponent`
  // leaves apostrophes alone, hence the extra replacement.
  const address = encodeURIComponent(fileName).replaceAll("'", '%27')
  // `generateVideoHtml` compares this text with the page on disk. After any change to the
  // template, pages written before it no longer match and are reported as another item of that
  // name.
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
