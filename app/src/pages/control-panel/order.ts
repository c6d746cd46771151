/**
 * Returns the list with one entry moved to the position of another. Null if an entry is missing or both are the same.
 */
export function withMoved<Id>(ids: readonly Id[], movedId: Id, targetId: Id): Id[] | null {
  const target = ids.indexOf(targetId)
  if (movedId === targetId || target < 0 || !ids.includes(movedId)) return null
  return ids.filter(id => id !== movedId).toSpliced(target, 0, movedId)
}

export interface CardRank {
  readonly isFavorite: boolean
  /** Position in the user's own order. */
  readonly position: number | undefined
  readonly isBuiltin: boolean
}

/**
 * Sorts cards: favourites, those that the user has ordered, other cards, and VTube Studio's built-in assets last.
 * Built-in assets that are favourites or ordered stay where the user wants them.
 */
export function inDisplayOrder<Card>(
  cards: readonly Card[],
  rankOf: (card: Card) => CardRank,
  lastPosition: number,
): Card[] {
  const ranked = cards.map(card => {
    const rank = rankOf(card)
    return { card, group: groupOf(rank), position: groupOf(rank) < 2 ? (rank.position ?? lastPosition) : 0 }
  })
  return ranked.sort((a, b) => a.group - b.group || a.position - b.position).map(({ card }) => card)
}

function groupOf({ isFavorite, position, isBuiltin }: CardRank): number {
  if (isFavorite) return 0
  if (position !== undefined) return 1
  return isBuiltin ? 3 : 2
}
