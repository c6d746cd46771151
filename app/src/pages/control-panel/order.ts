/** The list with one entry in the place that another one had before, or null when one is missing or both are the same. */
export function moved<Id>(ids: readonly Id[], movedId: Id, targetId: Id): Id[] | null {
  const target = ids.indexOf(targetId)
  if (movedId === targetId || target < 0 || !ids.includes(movedId)) return null
  return ids.filter(id => id !== movedId).toSpliced(target, 0, movedId)
}

export interface CardRank {
  readonly isFavorite: boolean
  /** Place in the user's own order. */
  readonly position: number | undefined
  readonly isBuiltin: boolean
}

/**
 * Favourites first, then what the user has put into order, then the rest, and what comes with VTube Studio last. A
 * favourite or ordered card that comes with VTube Studio stays where the user wants it.
 */
export function inDisplayOrder<Card>(
  cards: readonly Card[],
  rankOf: (card: Card) => CardRank,
  lastPosition: number,
): Card[] {
  const ranked = cards.map(card => {
    const rank = rankOf(card)
    return { card, bucket: bucketOf(rank), position: bucketOf(rank) < 2 ? (rank.position ?? lastPosition) : 0 }
  })
  return ranked.sort((a, b) => a.bucket - b.bucket || a.position - b.position).map(({ card }) => card)
}

function bucketOf({ isFavorite, position, isBuiltin }: CardRank): number {
  if (isFavorite) return 0
  if (position !== undefined) return 1
  return isBuiltin ? 3 : 2
}
