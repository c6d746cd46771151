/*
 * Builds the template of the workflow list from the store: root workflows and folders in their
 * order, with the shown and the playing workflow marked. Root entries are drawn through
 * `lazyBlocks`, and a folder draws its own members with the same row template. Nothing here
 * handles events; classes and data attributes tell the handlers which workflow or folder an
 * element stands for. Those names are also used by the drag handlers and by `drawKeepingRowFocus`,
 * so they have to change together.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { classMap } from 'lit-html/directives/class-map.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { icon } from '../../../../components/icon.ts'
import { lazyBlocks } from '../../../../components/lazy-list.ts'
import { i18n } from '../../../../services/i18n.ts'
import type { WorkflowHost } from '../host.ts'
import { WORKFLOW_DEFAULT_NAME } from '../normalize.ts'
import type { RootEntry } from '../script-store.ts'
import type { WorkflowScript } from '../workflow-records.ts'

/** Ids of the workflows that the list marks. Null when there is none. */
interface MarkedScripts {
  /** The workflow that the tab shows. */
  readonly activeId: string | null
  /** The workflow that viewers see. */
  readonly playingId: string | null
}

export function scriptList({ store, _run }: Pick<WorkflowHost, 'store' | '_run'>): TemplateResult {
  // Read once per call and shared by all rows, so a change of the active or playing workflow shows
  // only after `scriptList` is called again. A run that isn't playing marks nothing.
  const marked = { activeId: store.getActiveScriptId(), playingId: _run?.isPlaying ? _run.script.id : null }
  const entries = store.listRootEntries()
  if (entries.length === 0) return html`<p class="cp-wf-list-empty">${i18n.t('workflow.emptyList')}</p>`
  const blocks = lazyBlocks({
    entries,
    // The type is part of the key, so a workflow and a folder with the same id stay apart. The
    // rows carry the same text in `data-entry-key`.
    keyOf: ({ type, id }) => `${type}:${id}`,
    draw: (entry, isNear) =>
      entry.type === 'folder' ? folderView(entry, marked) : scriptRow(entry.script, null, marked, isNear),
    className: 'cp-wf-script-rows',
  })
  return html`${blocks}`
}

/**
 * Draws one workflow, at the root when `folderId` is null. The action buttons are left out while
 * the row isn't near, which keeps far rows small.
 */
function scriptRow(
  script: WorkflowScript,
  folderId: string | null,
  { activeId, playingId }: MarkedScripts,
  isNear: boolean,
): TemplateResult {
  const { id } = script
  const name = nameOf(script)
  // The first class has to stay `cp-wf-script-item`, because `drawKeepingRowFocus` finds the row
  // again by its first class and id. `data-entry-key` is set only at the root, `data-folder-id`
  // only inside a folder. `nothing` leaves an attribute out altogether.
  return html`
    <div class="cp-wf-script-item ${classMap({ active: id === activeId, 'is-running': id === playingId })}" draggable="true" tabindex="0"
      aria-current=${id === activeId ? 'true' : nothing} title=${`${name}\n${historyOf(script)}`}
      data-script-id=${id} data-entry-key=${folderId ? nothing : `script:${id}`} data-folder-id=${folderId ?? nothing}>
      <span class="cp-wf-script-name">${name}</span>
      <span class="cp-wf-script-meta">${i18n.t('workflow.stepCount', { count: script.steps.length })}</span>
      ${
        isNear
          ? html`<span class="cp-wf-row-actions">
        ${folderId ? button('script-unfolder', 'workflow.removeFromFolder', icon('corner-left-up', '↗'), { scriptId: id }) : nothing}
        ${button('script-rename', 'workflow.renameScript', icon('pencil', '✎'), { scriptId: id })}
        ${button('script-delete', 'workflow.deleteScript', icon('x', '×'), { scriptId: id })}
      </span>`
          : nothing
      }
    </div>
  `
}

function folderView(
  { id, folder, scripts }: Extract<RootEntry, { readonly type: 'folder' }>,
  marked: MarkedScripts,
): TemplateResult {
  const { name, collapsed } = folder
  // A collapsed folder shows the running mark on its own head when the playing workflow is among
  // its members. Once expanded, the member's row shows it instead.
  const hidesPlaying = collapsed && scripts.some(script => script.id === marked.playingId)
  const toggle = i18n.t(collapsed ? 'workflow.expandFolder' : 'workflow.collapseFolder')
  // Only the head is draggable and focusable, not the whole folder, so dragging a member doesn't
  // drag its folder. Members are always drawn as near and therefore always have their buttons.
  // `repeat` keys them by id, so a reorder moves their elements instead of rewriting them.
  return html`
    <div class="cp-wf-folder ${classMap({ 'is-collapsed': collapsed })}" data-folder-id=${id} data-entry-key=${`folder:${id}`}>
      <div class="cp-wf-folder-head ${classMap({ 'is-running': hidesPlaying })}" data-folder-id=${id} draggable="true" tabindex="0" title=${name}>
        <button class="cp-wf-folder-toggle" type="button" tabindex="-1" data-folder-id=${id} title=${toggle} aria-label=${toggle}
          aria-expanded=${!collapsed}>${collapsed ? '▸' : '▾'}</button>
        <span class="cp-wf-script-name">${name}</span>
        <span class="cp-wf-script-meta" title=${i18n.t('workflow.workflowCount', { count: scripts.length })}>${scripts.length}</span>
        <span class="cp-wf-row-actions">
          ${button('folder-move', 'workflow.moveFolderUp', icon('arrow-up', '↑'), { folderId: id, direction: 'up' })}
          ${button('folder-move', 'workflow.moveFolderDown', icon('arrow-down', '↓'), { folderId: id, direction: 'down' })}
          ${button('folder-rename', 'workflow.renameFolderTitle', icon('pencil', '✎'), { folderId: id })}
          ${button('folder-delete', 'workflow.deleteFolderTitle', icon('x', '×'), { folderId: id })}
        </span>
      </div>
      <div class="cp-wf-folder-body" data-folder-id=${id}>
        ${repeat(
          scripts,
          script => script.id,
          script => scriptRow(script, id, marked, true),
        )}
        ${scripts.length === 0 ? html`<p class="cp-wf-list-empty">${i18n.t('workflow.dropWorkflow')}</p>` : nothing}
      </div>
    </div>
  `
}

/**
 * What a button acts on, written to its data attributes. Fields that aren't given leave no
 * attribute.
 */
interface RowData {
  readonly scriptId?: string
  readonly folderId?: string
  readonly direction?: 'up' | 'down'
}

/**
 * `name` becomes the class `cp-wf-…` that tells the buttons apart, as in `cp-wf-script-delete`.
 * The glyph has no text of its own to rely on, so the title is also the accessible label.
 */
function button(name: string, titleKey: string, glyph: TemplateResult, data: RowData): TemplateResult {
  const title = i18n.t(titleKey)
  return html`
    <button class="cp-action-btn cp-wf-${name}" type="button" title=${title} aria-label=${title}
      data-script-id=${data.scriptId ?? nothing} data-folder-id=${data.folderId ?? nothing}
      data-direction=${data.direction ?? nothing}>${glyph}</button>
  `
}

/** Returns the workflow's name. The default name is stored in Chinese, and shown in the user's language. */
export function nameOf({ name }: Pick<WorkflowScript, 'name'>): string {
  return name === WORKFLOW_DEFAULT_NAME ? i18n.t('workflow.defaultName') : name
}

/**
 * Second line of the row's tooltip: the time of the last change in the user's language, followed
 * by a note after a dot if the workflow is a copy of a preset. A missing `meta.source` becomes the
 * text "undefined", which matches neither source.
 */
function historyOf({ updatedAt, meta }: WorkflowScript): string {
  const isCopy =
    Boolean(meta.importedFromLivePreset) || ['official_live_preset', 'official_package'].includes(String(meta.source))
  const changed = new Date(updatedAt).toLocaleString(i18n.getLanguage())
  return isCopy ? `${changed} · ${i18n.t('workflow.livePresetCopy')}` : changed
}
