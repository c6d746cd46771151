/*
 * Merges the action tables of the sibling modules into one flat object, whose keys are the names
 * that can be called. The effect and position tables are built here for the given session; the
 * others are spread in as they are.
 */
import type { LiveSession } from '../session.ts'
import { backgroundActions } from './backgrounds.ts'
import { effectActions } from './effects.ts'
import { hotkeyActions } from './hotkeys.ts'
import { itemSceneActions } from './item-scenes.ts'
import { itemActions } from './items.ts'
import { modelActions } from './models.ts'
import { overlayActions } from './overlay.ts'
import { positionActions } from './position.ts'
import { reloadStatusActions } from './reload-status.ts'
import { windActions } from './wind.ts'

export type LiveActions = ReturnType<typeof createActions>

/** Returns all actions of the live bridge's `call`, by name. */
export function createActions(session: LiveSession) {
  // A name in two tables would silently go to the later one.
  return {
    ...modelActions,
    ...hotkeyActions,
    ...itemActions,
    ...itemSceneActions,
    ...effectActions(session),
    ...overlayActions,
    ...backgroundActions,
    ...positionActions(session),
    ...windActions,
    ...reloadStatusActions,
  }
}
