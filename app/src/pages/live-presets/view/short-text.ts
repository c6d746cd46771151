/** Says by dots that something was cut off. */
export function shortText(text: string, most: number): string {
  return text.length > most ? `${text.slice(0, most)}...` : text
}
