import type { PublishGroup } from '../layout.ts'

/** An entry that can be dragged: a preset within its folder, or a folder. */
export type Movable =
  | { readonly kind: 'script'; readonly id: string; readonly groupKey: string }
  | { readonly kind: 'group'; readonly id: string }

export type Side = 'before' | 'after'

/** Returns the groups after a move. Unchanged if the entry can't be moved to the target. */
export function withMoved(
  groups: readonly PublishGroup[],
  moved: Movable,
  target: Movable,
  side: Side,
): readonly PublishGroup[] {
  if (moved.kind === 'group') {
    const id = target.kind === 'group' ? target.id : target.groupKey
    return moveBeside(groups, ({ key }) => key, moved.id, id, side)
  }
  if (target.kind !== 'script' || target.groupKey !== moved.groupKey) return groups
  return groups.map(group => {
    if (group.key !== moved.groupKey) return group
    return { ...group, scripts: moveBeside(group.scripts, ({ id }) => id, moved.id, target.id, side) }
  })
}

function moveBeside<Item>(
  items: readonly Item[],
  idOf: (item: Item) => string,
  movedId: string,
  targetId: string,
  side: Side,
): readonly Item[] {
  const moved = items.find(item => idOf(item) === movedId)
  const others = items.filter(item => item !== moved)
  const index = others.findIndex(item => idOf(item) === targetId)
  if (!moved || index < 0) return items
  return others.toSpliced(side === 'after' ? index + 1 : index, 0, moved)
}
