/**
 * Answers a click before VTube Studio does. `key` and `id` name the card as its data attributes do; it may stand in
 * several places.
 */
export function flashCards(place: HTMLElement | null, key: string, id: string, milliseconds: number): void {
  const cards = [...(place?.querySelectorAll<HTMLElement>('.cp-card') ?? [])].filter(
    ({ dataset }) => dataset[key] === id,
  )
  for (const { classList } of cards) classList.add('is-triggering')
  setTimeout(() => {
    for (const { classList } of cards) classList.remove('is-triggering')
  }, milliseconds)
}
