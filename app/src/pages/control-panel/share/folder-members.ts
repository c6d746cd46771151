/*
 * Expands a selection of resources so that folders bring their members along. A map keeps the
 * first resource of each key in the order of insertion, so a member that was already listed stays
 * at its earlier place.
 */
import type { TabResource } from '../resource.ts'

/** Inserts each folder's members after it, without duplicates. Folders within folders are not opened. */
export function withFolderMembers(
  resources: readonly TabResource[],
  membersOf: (folder: TabResource) => readonly TabResource[],
): readonly TabResource[] {
  const found = new Map<string, TabResource>()
  const add = (resource: TabResource) => {
    // The id alone isn't enough, since resources of different modules or types may share one.
    const key = [resource.moduleId ?? '', resource.type ?? '', resource.id ?? ''].join(':')
    if (!found.has(key)) found.set(key, resource)
  }
  for (const resource of resources) {
    add(resource)
    if (isFolder(resource)) for (const member of membersOf(resource)) add(member)
  }
  return [...found.values()]
}

function isFolder({ resourceKind, type }: TabResource): boolean {
  return resourceKind === 'folder' || String(type).endsWith('Folder')
}
