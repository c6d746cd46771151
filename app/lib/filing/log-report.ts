import { log } from '../shared.ts'

/** Logs the result of a filing step. Never pass cookies or images. */
export function logReport(...parts: readonly unknown[]): void {
  log().info('[抖音报备]', ...parts)
}
