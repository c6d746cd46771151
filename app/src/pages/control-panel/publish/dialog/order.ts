import type { PublishGroup } from '../layout.ts'

/** What the creator moves: a preset within its folder, or a folder. */
export type Movable =
  | { readonly kind: 'script'; readonly id: string; readonly groupKey: string }
  | { readonly kind: 'group'; readonly id: string }

export type Side = 'before' | 'after'

/** The groups with the moved one beside the target. The same groups where it does not belong there. */
export function withMoved(
  groups: readonly PublishGroup[],
  moved: Movable,
  target: Movable,
  side: Side,
): readonly PublishGroup[] {
  if (moved.kind === 'group') {
    const id = target.kind === 'group' ? target.id : target.groupKey
    return beside(groups, ({ key }) => key, moved.id, id, side)
  }
  if (target.kind !== 'script' || target.groupKey !== moved.groupKey) return groups
  return groups.map(group => {
    if (group.key !== moved.groupKey) return group
    return { ...group, scripts: beside(group.scripts, ({ id }) => id, moved.id, target.id, side) }
  })
}

function beside<Item>(
  items: readonly Item[],
  idOf: (item: Item) => string,
  movedId: string,
  targetId: string,
  side: Side,
): readonly Item[] {
  const moved = items.find(item => idOf(item) === movedId)
  const others = items.filter(item => item !== moved)
  const place = others.findIndex(item => idOf(item) === targetId)
  if (!moved || place < 0) return items
  return others.toSpliced(side === 'after' ? place + 1 : place, 0, moved)
}
