/*
 * Routes clicks in the workflow tab to their actions. Three tables of selectors, one of them
 * imported, are merged into one, and callClickHandler looks upwards from the clicked element for
 * the first entry that fits. That entry gets the tab, the data attributes of the matching element
 * and the event. Short actions stand in the tables themselves, while the folder and workflow
 * functions below ask the user where needed, change the store, and then draw the tab again or open
 * a script.
 */
import { i18n } from '../../../../services/i18n.ts'
import { runHandler } from '../../cards/card-clicks.ts'
import * as cpUtils from '../../cp-utils.ts'
import type { ClickMeta } from '../../tab-base.ts'
import { importTimelineAudio } from '../audio/audio-service.ts'
import { CPPlaybackCleanup } from '../cleanup/playback-cleanup.ts'
import { removeClips } from '../clips/actions.ts'
import { insertSpecialStep, isSpecial } from '../clips/add-steps.ts'
import { clipKey } from '../clips/clip.ts'
import { setSelected, toggleStep } from '../clips/selection.ts'
import { moveStepBy } from '../editor/step-drag.ts'
import { applyMove, moveBy, ordersOf } from '../list/list-moves.ts'
import { nameOf } from '../list/script-list.ts'
import { askForShortcut } from '../script-shortcuts.ts'
import { shareClicks } from '../share-buttons.ts'
import { addLane, deleteLane } from '../timeline/lanes.ts'
import type { CPWorkflowTab } from '../workflow-tab.ts'

/**
 * `data` holds the `data-*` attributes of the element that matched the selector, not of the one
 * clicked, so ids must be on the control itself. A missing attribute arrives as undefined, so
 * handlers that need a string set a default.
 */
type ClickHandler = (tab: CPWorkflowTab, data: DOMStringMap, event: MouseEvent) => unknown

/** Click handlers by selector. The first selector that matches handles the click. */
type ClickHandlers = Readonly<Record<string, ClickHandler>>

/**
 * Order matters, because the search for a match also finds ancestors. The entries for a whole
 * script row and a folder head come last: placed earlier, they would take the clicks on delete or
 * rename buttons inside them.
 */
const listClicks: ClickHandlers = {
  '.cp-wf-sidebar-toggle, .cp-wf-sidebar-rail': tab => tab._toggleSidebar(),
  '.cp-wf-new-script': tab => tab._openScript(tab.store.createScript().id),
  '.cp-wf-new-folder': tab => createFolder(tab),
  '.cp-wf-folder-toggle': (tab, { folderId }) => toggleFolder(tab, folderId),
  '.cp-wf-folder-rename': (tab, { folderId }) => renameFolder(tab, folderId),
  '.cp-wf-folder-move': (tab, { folderId = '', direction }) => moveFolder(tab, folderId, direction === 'up' ? -1 : 1),
  '.cp-wf-folder-delete': (tab, { folderId }) => deleteFolder(tab, folderId),
  '.cp-wf-script-unfolder': (tab, { scriptId = '' }) =>
    tab.store.moveScriptToFolder(scriptId) && tab._renderWithScroll(),
  '.cp-wf-script-delete': (tab, { scriptId }) => deleteScript(tab, scriptId),
  '.cp-wf-script-rename': (tab, { scriptId }) => renameScript(tab, scriptId),
  '.cp-wf-script-item': (tab, { scriptId = '' }) => tab._openScript(scriptId),
  '.cp-wf-folder-head': (tab, { folderId }) => toggleFolder(tab, folderId),
}

/**
 * The entry for clips and step rows stands last, so that buttons inside them win over selecting.
 * For Run, `detail` is the click count: with no run going, a count of 1 passes and 2 is dropped,
 * while during a run every count passes. A view mode other than 'vertical' counts as the timeline.
 */
const stepClicks: ClickHandlers = {
  '.cp-wf-shortcut-config': tab => askForShortcut(tab, tab._ensureActiveScript()),
  '.cp-wf-loop-toggle': tab => tab._toggleWorkflowLoop(),
  '.cp-wf-module-tab': (tab, { moduleId = '' }) => tab._showModule(moduleId),
  '.cp-wf-view-mode': (tab, { viewMode }) => tab._showAs(viewMode === 'vertical' ? 'vertical' : 'timeline'),
  '.cp-wf-audio-import': tab => importTimelineAudio(tab),
  '.cp-wf-insert-wait': tab => insertSpecialStep(tab, 'wait'),
  '.cp-wf-insert-manual': tab => insertSpecialStep(tab, 'manual'),
  '.cp-wf-chip': (tab, { stepType }) => isSpecial(stepType) && insertSpecialStep(tab, stepType),
  '.cp-wf-track-add-bottom': tab => addLane(tab),
  '.cp-wf-track-delete': (tab, { laneId = '' }) => deleteLane(tab, laneId),
  '.cp-wf-step-config': (tab, { stepId = null }) => tab._openEditor(stepId),
  '.cp-wf-step-delete': (tab, { stepId }) => removeClips(tab, new Set([clipKey('step', stepId)])),
  '.cp-wf-audio-delete': (tab, { audioId }) => removeClips(tab, new Set([clipKey('audio', audioId)])),
  '.cp-wf-step-up': (tab, { stepId = '' }) => moveStepBy(tab, stepId, -1),
  '.cp-wf-step-down': (tab, { stepId = '' }) => moveStepBy(tab, stepId, 1),
  // Repeated quick clicks on Stop must not start the workflow again
  '.cp-wf-run': (tab, _data, { detail }) => (tab._run || detail < 2) && tab._toggleRun(),
  '[data-action="playback-cleanup-run"]': () => CPPlaybackCleanup.run(),
  '[data-action="playback-cleanup-settings"]': () => CPPlaybackCleanup.openSettingsDialog(),
  '.cp-wf-reload': tab => tab._runOneClickReload(),
  '.cp-wf-edit-cancel': tab => tab._closeEditor(),
  '.cp-wf-timeline-clip[data-clip-kind], .cp-wf-step-row': (tab, data, event) => select(tab, data, event),
}

/**
 * Keys keep the order in which they are first inserted, so list entries are tried before share and
 * step entries. A selector repeated in a later table would replace the handler but keep the
 * earlier place.
 */
const clicks: ClickHandlers = { ...listClicks, ...shareClicks, ...stepClicks }

/** Calls the handler of the clicked control without waiting for it. False when there is none. */
export function callClickHandler(tab: CPWorkflowTab, event: MouseEvent, { doubleClick = false }: ClickMeta): boolean {
  const target = event.target as HTMLElement
  // The first click of the double click has been handled already
  if (doubleClick) return false
  for (const [selector, handle] of Object.entries(clicks)) {
    const element = target.closest<HTMLElement>(selector)
    if (!element) continue
    void runHandler(() => handle(tab, element.dataset, event))
    // True means that a control was found, not that its action succeeded or has finished.
    return true
  }
  return false
}

function select(tab: CPWorkflowTab, { clipKind, audioId, stepId }: DOMStringMap, event: MouseEvent): void {
  // Whatever is not marked as audio counts as a step, including step rows that carry no clip kind.
  const key = clipKind === 'audio' ? clipKey('audio', audioId) : clipKey('step', stepId)
  // Ctrl, or Cmd on a Mac, changes this one entry and leaves the others selected. A plain click
  // makes it the whole selection.
  if (event.ctrlKey || event.metaKey) toggleStep(tab, key)
  else setSelected(tab, [key])
}

// Folders

async function createFolder(tab: CPWorkflowTab): Promise<void> {
  const [title, message] = [i18n.t('workflow.newFolderTitle'), i18n.t('workflow.newFolderPrompt')]
  const name = await cpUtils.showInputDialog(tab, title, message, i18n.t('workflow.newFolderDefault'))
  // An empty name creates nothing and leaves the tab as it is.
  if (!name) return
  tab.store.createFolder(name)
  tab._renderWithScroll()
}

async function renameFolder(tab: CPWorkflowTab, folderId = ''): Promise<void> {
  const folder = tab.store.getFolder(folderId)
  if (!folder) return
  const [title, message] = [i18n.t('workflow.renameFolderTitle'), i18n.t('workflow.renameFolderPrompt')]
  const name = await cpUtils.showInputDialog(tab, title, message, folder.name)
  // Draws again only after a real change: an empty name, the old name or a refusal by the store
  // ends here.
  if (name && name !== folder.name && tab.store.renameFolder(folderId, name)) tab._renderWithScroll()
}

function toggleFolder(tab: CPWorkflowTab, folderId = ''): void {
  const folder = tab.store.getFolder(folderId)
  // An unknown id changes nothing in the store, but the tab is drawn all the same.
  if (folder) tab.store.setFolderCollapsed(folderId, !folder.collapsed)
  tab._renderWithScroll()
}

function moveFolder(tab: CPWorkflowTab, id: string, by: -1 | 1): void {
  const folder = { type: 'folder', id } as const
  // `by` is -1 for up and 1 for down. Without a possible move, or if the store does not apply it,
  // nothing is drawn.
  const move = moveBy(folder, by, ordersOf(tab.store))
  if (move && applyMove(tab.store, folder, move)) tab._renderWithScroll()
}

async function deleteFolder(tab: CPWorkflowTab, folderId = ''): Promise<void> {
  const [title, question] = [i18n.t('workflow.deleteFolderTitle'), i18n.t('workflow.deleteFolderConfirm')]
  if (!(await cpUtils.showConfirmDialog(tab, title, question, i18n.t('cp.delete'), 'destroys'))) return
  if (tab.store.deleteFolder(folderId)) tab._renderWithScroll()
}

// Workflows

async function renameScript(tab: CPWorkflowTab, scriptId = ''): Promise<void> {
  const script = tab.store.getScript(scriptId)
  if (!script) return
  const [title, message] = [i18n.t('workflow.renameWorkflowTitle'), i18n.t('workflow.renameWorkflowPrompt')]
  const name = await cpUtils.showInputDialog(tab, title, message, nameOf(script))
  // Compared with the name that the dialog was filled with, so confirming it unchanged does not
  // touch the store.
  if (!name || name === nameOf(script)) return
  tab.store.updateScript(scriptId, { name })
  tab._renderWithScroll()
}

async function deleteScript(tab: CPWorkflowTab, scriptId = ''): Promise<void> {
  const script = tab.store.getScript(scriptId)
  if (!script) return
  const title = `${i18n.t('workflow.deleteScript')} · ${nameOf(script)}`
  const question = i18n.t('workflow.deleteScriptConfirm')
  if (!(await cpUtils.showConfirmDialog(tab, title, question, i18n.t('cp.delete'), 'destroys'))) return
  // Checked after the dialog, since a run can start or end while it is open. The run has to stop
  // before its script leaves the store.
  if (tab._run?.script.id === scriptId) tab._stopRun()
  // The active id is read after the deletion, so the tab opens the script that the store now names
  // as active.
  if (tab.store.deleteScript(scriptId)) tab._openScript(tab.store.getActiveScriptId())
}
