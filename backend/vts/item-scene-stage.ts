import { rm } from 'node:fs/promises'
import { readIfThere } from '../../platform/file-lookup.ts'
import { replaceFile } from '../../platform/files.ts'
import { errorText } from '../../shared/results.ts'
import { sceneSlot } from '../../shared/scene-slot.ts'
import { fireHotkey } from './actions/hotkeys.ts'
import { ConnectionLost } from './errors.ts'
import { listItems, unloadItems } from './items-on-stage.ts'
import type { Session } from './session.ts'

export interface SlotChange {
  /** The file of the launcher's own item scene. */
  readonly file: string
  readonly scene: object
  readonly expected: number
  readonly hotkeyID: string
  /** Milliseconds until all items must be loaded. */
  readonly milliseconds: number
}

export interface SlotOutcome {
  readonly code: 'ITEM_SCENE_TRIGGER_FAILED' | 'ITEM_SCENE_ASSET_LOAD_FAILED' | 'ITEM_SCENE_LOAD_UNCONFIRMED' | null
  readonly seen: number
}

/** Replaces the launcher's item scene. If the new one doesn't load completely, the previous one is restored. */
export async function changeSlot(
  session: Session,
  change: SlotChange,
  log: (text: string) => void,
): Promise<SlotOutcome> {
  const before = await readIfThere(change.file)
  const wasShown = (await shownItems(session)).length > 0
  const outcome = await show(session, change).catch((error): SlotOutcome => {
    log(`The item scene was not loaded: ${errorText(error)}`)
    return { code: 'ITEM_SCENE_TRIGGER_FAILED', seen: 0 }
  })
  if (outcome.code === null) return outcome
  try {
    // Restore the file first: the rest fails when VTube Studio has closed
    if (before !== null) await replaceFile(change.file, before)
    else await rm(change.file, { force: true })
    await emptySlot(session)
    if (before !== null && wasShown) await fireHotkey(session, change.hotkeyID)
  } catch (error) {
    log(`The item scene before it was not put back: ${errorText(error)}`)
  }
  return outcome
}

async function show(session: Session, change: SlotChange): Promise<SlotOutcome> {
  const deadline = Date.now() + change.milliseconds
  await emptySlot(session)
  await replaceFile(change.file, JSON.stringify(change.scene, null, 4))
  // When all layers belong to another model, the scene is empty and counts as loaded
  if (change.expected === 0) return { code: null, seen: 0 }
  try {
    await fireHotkey(session, change.hotkeyID)
  } catch (error) {
    // The hotkey may have worked all the same: `watch` sees the items then
    if (!(error instanceof ConnectionLost)) throw error
  }
  return watch(session, change.expected, deadline)
}

/**
 * Unloads all items of the scene, and waits until they are gone. While an item is left, even one that is fading out,
 * the hotkey would remove the scene instead of loading it.
 */
async function emptySlot(session: Session): Promise<void> {
  const deadline = Date.now() + 12_000
  for (;;) {
    const items = await shownItems(session)
    if (items.length === 0) return
    if (Date.now() > deadline) throw new Error('The items of the scene before do not go')
    const removed = session.waitFor('ItemEvent', event => event.itemEventType === 'Removed', 300)
    await unloadItems(session, { instanceIDs: items.map(item => item.instanceID) }, deadline - Date.now())
    await removed
  }
}

async function watch(session: Session, expected: number, deadline: number): Promise<SlotOutcome> {
  let seen = 0
  let quietSince = Date.now()
  while (Date.now() < deadline) {
    const added = session.waitFor('ItemEvent', () => true, 300)
    const askedAt = Date.now()
    const now = (await shownItems(session).catch(() => null))?.length ?? seen
    if (now >= expected) return { code: null, seen: now }
    // The time until the answer doesn't count: VTube Studio is silent while it loads big items
    quietSince = now === seen ? quietSince + Date.now() - askedAt : Date.now()
    seen = now
    if (seen > 0 && Date.now() - quietSince > 3000) break
    await added
  }
  return { code: seen > 0 ? 'ITEM_SCENE_ASSET_LOAD_FAILED' : 'ITEM_SCENE_LOAD_UNCONFIRMED', seen }
}

async function shownItems(session: Session) {
  const { itemInstancesInScene } = await listItems(session, { includeItemInstancesInScene: true })
  return itemInstancesInScene.filter(item => item.sceneName === sceneSlot.name)
}
