import { html, type TemplateResult } from 'lit-html'
import type { BackgroundEntry, ItemRecord } from '../../../../../bridge/control-panel.ts'
import { costOf } from '../../backgrounds/find-background.ts'
import { videoPreview } from '../../items/video-preview.ts'
import type { Panel } from '../../panel.ts'
import { cpUserData } from '../../user-data.ts'
import type { FileSource } from './effect-draft.ts'

/** A file that an effect can show. */
export interface FileChoice {
  readonly fileName: string
  readonly label: string
  /** Another name that an effect's setting may contain for the file. */
  readonly otherName?: string
  readonly image: TemplateResult | string
  readonly itemType?: string
  /** Whether the file must be set up in the backgrounds tab before VTube Studio can show it. */
  readonly needsSetup: boolean
}

/** Reads the files of the items or backgrounds tab. Null if VTube Studio doesn't answer. */
export const readChoices: Readonly<Record<FileSource, (cp: Panel) => Promise<readonly FileChoice[] | null>>> = {
  async backgrounds(cp) {
    const tab = cp.getTab('backgrounds')
    await tab?._fetchBackgrounds({ silent: true })
    return tab?._hasFetched ? tab._backgrounds.map(backgroundChoice) : null
  },
  async items(cp) {
    const tab = cp.getTab('items')
    await tab?._fetchItems({ silent: true })
    return tab?._hasFetched ? tab._items.map(itemChoice) : null
  },
}

function backgroundChoice(background: BackgroundEntry): FileChoice {
  const { fileName, nameNoExt, filePath, isVideo, thumbnailBase64, thumbnailFileUrl } = background
  const address = thumbnailBase64 || thumbnailFileUrl
  const still = address ? image(address) : 'BG'
  return {
    fileName: fileName || nameNoExt,
    otherName: nameNoExt,
    label: cpUserData.getAlias('backgrounds', nameNoExt) || nameNoExt || fileName,
    image: isVideo && filePath ? videoPreview(filePath) : still,
    needsSetup: costOf(background) !== 'nothing',
  }
}

function itemChoice({ fileName, type, thumbnailFileUrl }: ItemRecord): FileChoice {
  const still = thumbnailFileUrl ? image(thumbnailFileUrl) : type.slice(0, 3) || '?'
  return { fileName, label: fileName, image: still, itemType: type, needsSetup: false }
}

function image(address: string): TemplateResult {
  return html`<img src=${address} alt="" loading="lazy" decoding="async" />`
}
