/** Optional tokens for the release services, which answer without one too, only less often. Never part of the program. */
export const GITHUB_TOKEN = tokenIn('QUOREL_GITHUB_TOKEN')
export const GITEE_TOKEN = tokenIn('QUOREL_GITEE_TOKEN')

function tokenIn(name: string): string {
  return (process.env[name] ?? '').trim()
}
