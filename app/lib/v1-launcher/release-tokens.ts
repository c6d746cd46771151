/** Optional tokens for the release services, which allow fewer requests without one. Never part of the program. */
export const GITHUB_TOKEN = tokenIn('QUOREL_GITHUB_TOKEN')
export const GITEE_TOKEN = tokenIn('QUOREL_GITEE_TOKEN')

function tokenIn(name: string): string {
  return (process.env[name] ?? '').trim()
}
