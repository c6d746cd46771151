import { navDefinitions, type PageId } from './page-definitions.ts'

/** The place of a page in the window. The places of all pages are made when the first one is asked for. */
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
