import { html, type TemplateResult } from 'lit-html'
import type { BackgroundEntry, ItemRecord } from '../../../../../bridge/control-panel.ts'
import { costOf } from '../../backgrounds/find-background.ts'
import { videoPicture } from '../../items/video-picture.ts'
import type { Panel } from '../../panel.ts'
import { cpUserData } from '../../user-data.ts'
import type { FileSource } from './effect-desk.ts'

/** A file that an effect can show. */
export interface FileChoice {
  readonly fileName: string
  readonly label: string
  /** Under which an effect may name it too. */
  readonly otherName?: string
  readonly picture: TemplateResult | string
  readonly itemType?: string
  /** It must be set up in the backgrounds tab before VTube Studio can show it. */
  readonly isUnready: boolean
}

/** What the other tabs have, read anew. Null when VTube Studio did not give it. */
export const choicesFrom: Readonly<Record<FileSource, (cp: Panel) => Promise<readonly FileChoice[] | null>>> = {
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
  const still = address ? picture(address) : 'BG'
  return {
    fileName: fileName || nameNoExt,
    otherName: nameNoExt,
    label: cpUserData.getAlias('backgrounds', nameNoExt) || nameNoExt || fileName,
    picture: isVideo && filePath ? videoPicture(filePath) : still,
    isUnready: costOf(background) !== 'nothing',
  }
}

function itemChoice({ fileName, type, thumbnailFileUrl }: ItemRecord): FileChoice {
  const still = thumbnailFileUrl ? picture(thumbnailFileUrl) : type.slice(0, 3) || '?'
  return { fileName, label: fileName, picture: still, itemType: type, isUnready: false }
}

function picture(address: string): TemplateResult {
  return html`<img src=${address} alt="" loading="lazy" decoding="async" />`
}
