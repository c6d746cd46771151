import { log } from '../shared.ts'

/** Results of steps only, never a cookie or a picture. */
export function logReport(...parts: readonly unknown[]): void {
  log().info('[抖音报备]', ...parts)
}
