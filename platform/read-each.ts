/** What `readEach` could read, and the elements that it couldn't, both in the order of the elements. */
export interface ReadResult<Element, Found> {
  readonly found: readonly Found[]
  readonly refused: readonly { readonly element: Element; readonly error: unknown }[]
}

/**
 * Reads many files or folders at the same time. An element that the system or its content refuses costs only itself.
 * The caller decides what the refused elements mean:
 * - Show what was found, and name the rest to the user or in the log.
 * - To look for one element among many, fail only if it wasn't found and a wrong "not there" would lose something.
 * - Call `requireAll` before you delete, overwrite or forget what is missing.
 */
export async function readEach<Element, Found>(
  elements: Iterable<Element>,
  read: (element: Element) => Promise<Found>,
): Promise<ReadResult<Element, Found>> {
  const all = [...elements]
  const results: PromiseSettledResult<Found>[] = []
  const waiting = all.entries()
  const readWaiting = async () => {
    for (const [index, element] of waiting) {
      const [result] = await Promise.allSettled([element].map(read))
      if (result) results[index] = result
    }
  }
  await Promise.all(Array.from({ length: Math.min(maxOpenFiles, all.length) }, readWaiting))
  return {
    found: results.flatMap(result => (result.status === 'fulfilled' ? [result.value] : [])),
    refused: all.flatMap((element, index) => {
      const result = results[index]
      return result?.status === 'rejected' ? [{ element, error: result.reason }] : []
    }),
  }
}
/** Systems limit how many files a process may have open. */
const maxOpenFiles = 64

/** Returns all that was found, or throws the first refusal. */
export function requireAll<Found>(result: ReadResult<unknown, Found>): readonly Found[] {
  const [first] = result.refused
  if (first) throw first.error
  return result.found
}
