/**
 * Highlights a clicked card before VTube Studio answers. `key` is the name of the data attribute with the card's id.
 * The card may be drawn in several sections.
 */
export function flashCards(container: HTMLElement | null, key: string, id: string, milliseconds: number): void {
  const cards = [...(container?.querySelectorAll<HTMLElement>('.cp-card') ?? [])].filter(
    ({ dataset }) => dataset[key] === id,
  )
  for (const { classList } of cards) classList.add('is-triggering')
  setTimeout(() => {
    for (const { classList } of cards) classList.remove('is-triggering')
  }, milliseconds)
}
