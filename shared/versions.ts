/** Returns 1 when the first version is newer, -1 when it is older. Only the leading digits of each part count. */
export function compareVersions(one: string, other: string): -1 | 0 | 1 {
  const [ours, theirs] = [partsOf(one), partsOf(other)]
  for (let index = 0; index < Math.max(ours.length, theirs.length); index += 1) {
    const difference = (ours[index] ?? 0) - (theirs[index] ?? 0)
    if (difference !== 0) return difference > 0 ? 1 : -1
  }
  return 0
}

function partsOf(version: string): readonly number[] {
  return (version || '0').split('.').map(part => Number.parseInt(part, 10) || 0)
}
