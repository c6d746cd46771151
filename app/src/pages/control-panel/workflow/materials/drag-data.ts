import { html, render } from 'lit-html'
import type { CPResource } from '../../resource.ts'
import { CPResourceProtocol } from '../../resource-protocol.ts'
import { moduleIcon } from '../editor/step-display.ts'
import { stepStyleOf } from '../step-types.ts'

const resourceType = 'application/x-workflow-resource'
const plainType = 'application/json'

export function writeDragData(dataTransfer: DataTransfer, resource: CPResource): void {
  const text = JSON.stringify(resource)
  dataTransfer.effectAllowed = 'copyMove'
  dataTransfer.setData(resourceType, text)
  dataTransfer.setData(plainType, text)
  dataTransfer.setData('text/plain', resource.name || resource.id || 'workflow-resource')
  showAtPointer(dataTransfer, resource)
}

/** Reads the resource from a drag. Null when something else is dragged. */
export function workflowReadDropPayload({ dataTransfer }: Pick<DragEvent, 'dataTransfer'>): CPResource | null {
  const text = dataTransfer?.getData(resourceType) || dataTransfer?.getData(plainType)
  try {
    const resource = text ? CPResourceProtocol.normalize(JSON.parse(text)) : null
    return resource?.id && resource.moduleId ? resource : null
  } catch {
    return null
  }
}

/**
 * Shows the resource's name beside the pointer. The browser copies the element at once, so it is removed right after.
 */
function showAtPointer(dataTransfer: DataTransfer, { moduleId, type, name, id }: CPResource): void {
  const ghost = document.createElement('div')
  ghost.className = 'cp-wf-drag-ghost'
  render(html`${moduleIcon(moduleId, stepStyleOf(type).icon)}${name || id}`, ghost)
  document.body.append(ghost)
  dataTransfer.setDragImage(ghost, 16, 16)
  setTimeout(() => ghost.remove())
}
