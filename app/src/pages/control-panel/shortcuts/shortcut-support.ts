import { openDialog } from './shortcut-dialog.ts'
import * as rules from './shortcut-rules.ts'

/** The key combinations that the launcher itself listens for: of cards, workflows and live presets. */
export const WorkflowShortcutSupport = { ...rules, openDialog }

Object.assign(globalThis, { WorkflowShortcutSupport })
