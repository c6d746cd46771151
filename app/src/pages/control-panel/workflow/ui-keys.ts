/** Keys of the workflow tab among the panel's stored view settings. */
export const WORKFLOW_UI_STATE_KEY = 'workflowLayout'
export const WORKFLOW_ACTIVE_MODULE_KEY = 'workflowActiveModule'
export const WORKFLOW_VIEW_MODE_KEY = 'workflowViewMode'

export const WORKFLOW_TIMELINE_DEFAULT_PX_PER_MS = 0.12
