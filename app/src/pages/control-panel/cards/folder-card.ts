/*
 * Draws the card of a folder from a plain view object, and its row of buttons. `folderCard` works
 * out once whether the folder can be triggered and passes that on, so that the icon, the trigger
 * button and the shortcut button agree. Nothing here handles clicks: the elements carry data
 * attributes and action names instead. Whether the folder is a favourite is read from the user
 * data at each draw, not from the view.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { classMap } from 'lit-html/directives/class-map.js'
import { i18n } from '../../../services/i18n.ts'
import type { Folder } from '../folder-store.ts'
import { shortcutButton } from '../shortcuts/shortcut-button.ts'
import type { CardKind } from '../tab-definitions.ts'
import { cpUserData } from '../user-data.ts'
import { cardButton, star } from './buttons.ts'
import { type CardRef, folderDataKey } from './card-kind.ts'
import type { FolderTexts } from './folder-texts.ts'

export interface FolderCard {
  readonly folder: Folder
  readonly texts: FolderTexts
  /** Lines below the name: the number of cards, and what a click does. */
  readonly lines: readonly string[]
  /** Tells users of a screen reader that the card is a folder. */
  readonly hint?: string
  /** False if the tab's folders can't be run. */
  readonly canRun: boolean
  /** Whether all cards in the folder are on or all are off, with a text that says so. Null when they differ. */
  readonly members?: { readonly areOn: boolean; readonly title: string } | null
  /** Whether the folder's cards are being run. */
  readonly isRunning?: boolean
}

export function folderCard(kind: CardKind, view: FolderCard): TemplateResult {
  const { folder, lines, canRun, members = null } = view
  // A folder without `triggerEnabled` counts as enabled, as only an explicit false turns it off.
  // If the tab can't run folders, `runs` is false too, but the glyph stays a folder: the archive
  // icon needs `canRun` to be true.
  const runs = canRun && folder.triggerEnabled !== false
  // Has three values: undefined, when the cards differ or the view has no `members`, sets neither
  // `all-active` nor `all-inactive`. That is why the states below compare with true and false.
  const areOn = members?.areOn
  const states = {
    active: areOn === true,
    'all-active': areOn === true,
    'all-inactive': areOn === false,
    restoring: view.isRunning === true,
  }
  return html`
    <article class="cp-card cp-folder-card ${classMap(states)}" tabindex="0" draggable="true" title=${folder.name}
      data-folder-id=${folder.id} data-wf-folder-id=${folder.id} data-wf-resource-type=${kind.folderType}>
      <span class="icon cp-card-glyph" aria-hidden="true" style="--icon: var(${canRun && !runs ? '--i-archive' : '--i-folder'})">📁</span>
      ${members ? html`<span class="cp-folder-state" role="img" title=${members.title} aria-label=${members.title}></span>` : nothing}
      <div class="cp-card-name">${folder.name}</div>
      ${lines.map(line => html`<div class="cp-card-file">${line}</div>`)}
      ${view.hint ? html`<span class="visually-hidden">${view.hint}</span>` : nothing}
      <div class="cp-card-actions">${folderButtons(kind, view, runs)}</div>
    </article>
  `
}

function folderButtons(kind: CardKind, { folder, texts, canRun }: FolderCard, runs: boolean): TemplateResult {
  const { id, name } = folder
  // Overrides the id key of the kind, so that the buttons refer to the folder by `folderId` and
  // not to a card of the tab.
  const card = { ...kind, idKey: 'folderId', id }
  // Favourites are looked up by the key from `folderDataKey`, not by the bare id. Whatever stores
  // them must use the same key.
  const isFavorite = cpUserData.isFavorite(kind.tabId, folderDataKey(id))
  const button = (action: string, title: string, iconName: readonly [string, string], className: string) =>
    cardButton(card, { action, title: i18n.t(title), icon: iconName, className })
  // The trigger button stays when the trigger is off, since it is the way to turn it on again. The
  // shortcut button needs a folder that runs.
  return html`
    ${star('toggle-folder-favorite', isFavorite, i18n.t(texts.favorite), { folderId: id })}
    ${canRun ? triggerButton(card, texts, runs) : nothing}
    ${runs ? shortcutButton({ tabId: kind.tabId, type: kind.folderType, id, name }) : nothing}
    ${button('rename-folder', texts.rename, ['pencil', '✏'], 'cp-folder-rename')}
    ${button('delete-folder', texts.delete, ['trash-2', '🗑'], 'cp-folder-delete')}
    ${cardButton(card, {
      action: 'open-folder',
      title: i18n.t(texts.open),
      label: i18n.t('cp.folder.openShort'),
      icon: ['folder-open', '📂'],
      className: 'cp-folder-open',
    })}
  `
}

/**
 * `isOn` is the present state, while the title names what a click will do: an enabled folder
 * offers to disable its trigger.
 */
function triggerButton(card: CardRef, texts: FolderTexts, isOn: boolean): TemplateResult {
  return cardButton(card, {
    action: 'toggle-folder-trigger',
    title: i18n.t(isOn ? texts.disableTrigger : texts.enableTrigger),
    icon: isOn ? ['zap', '⚡'] : ['zap-off', '🚫'],
    className: 'cp-folder-trigger-toggle',
    isOn,
  })
}
