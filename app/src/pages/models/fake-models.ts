import type { ModelCatalogEntry } from '../../../bridge/models.ts'

export function modelEntry(name: string, members: Partial<ModelCatalogEntry> = {}): ModelCatalogEntry {
  const path = `D:\\VTS\\${name}`
  return {
    path,
    id: path,
    name,
    product_name: name,
    model_name: name,
    author: '',
    size: 0,
    source_type: 'plain',
    ...members,
  }
}
