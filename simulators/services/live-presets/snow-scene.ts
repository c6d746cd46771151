/*
 * Writes a web page with falling snow and an item scene that refers to it into an installation.
 * The scene's name, its file name and the returned key must agree.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Installation } from '../../../backend/vts/installation.ts'
import { sceneVersion } from '../../../backend/vts/item-scene-template.ts'
import { itemLayerTemplate } from '../../vts/item-layer.ts'

/** Saves an item scene with snow, which is a web page, and a hot drink. Returns the scene's key. */
export function writeSnowScene({ items, itemScenes }: Installation): string {
  const page = path.join(items, 'Snowfall', 'snowfall.html')
  mkdirSync(path.dirname(page), { recursive: true })
  writeFileSync(page, snowfall)
  // The address is absolute, so the scene fits only the folder in which it was written.
  const web = { IsWeb: true, WebItemURL: pathToFileURL(page).href, WebItemMuted: true, WebItemInteractable: false }
  const layers = [
    { ItemName: 'Snowfall', ...web, Size: 23, Order: 30 },
    { ItemName: 'mug.png', ItemFileName: 'mug.png', Position: { x: 40, y: -36, z: 0 }, Order: 3 },
  ]
  // Members of a layer replace those of the template as a whole, so `Position` needs x, y and z.
  const scene = {
    FileMetadata: { LastSavedVTubeStudioVersion: sceneVersion },
    SceneName: 'Snowfall',
    Items: layers.map(layer => ({ ...itemLayerTemplate, ...layer })),
  }
  writeFileSync(path.join(itemScenes, 'Snowfall.itemscene.json'), JSON.stringify(scene))
  return 'Snowfall'
}

/**
 * The 40 flakes stand 2.5vw apart. Negative delays start them in mid-fall: flake 1 is 1.75 s
 * ahead, flake 6 only 0.5 s. Without random numbers, the page has the same layout each time.
 */
const snowfall = `<!doctype html>
<meta charset="utf-8">
<title>Snowfall</title>
<style>
  body { margin: 0; height: 100vh; overflow: hidden }
  i { position: absolute; width: 8px; height: 8px; background: #fff; border-radius: 50%; animation: fall 9s linear infinite }
  @keyframes fall { from { translate: 0 -10vh } to { translate: 4vw 110vh } }
</style>
<script>
  for (let flake = 0; flake < 40; flake++) {
    const element = document.body.appendChild(document.createElement('i'))
    element.style = 'left: ' + flake * 2.5 + 'vw; animation-delay: -' + ((flake * 7) % 40) / 4 + 's'
  }
</script>
`
