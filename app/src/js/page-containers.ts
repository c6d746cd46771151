import { navDefinitions, type PageId } from './page-definitions.ts'

/** Returns a page's container in the window. The first call creates the containers of all pages. */
export function pageContainer(id: PageId): HTMLElement {
  return (document.getElementById(`page-${id}`) ?? createContainers().get(id)) as HTMLElement
}

function createContainers(): ReadonlyMap<PageId, HTMLElement> {
  const containers = new Map(navDefinitions.map(({ id }) => [id, createContainer(id)]))
  document.querySelector('.page-content')?.append(...containers.values())
  return containers
}

function createContainer(id: PageId): HTMLElement {
  const container = document.createElement('section')
  container.id = `page-${id}`
  container.className = id === 'models' ? 'page active' : 'page'
  return container
}
