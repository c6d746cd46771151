/*
 * Runs one local server that plays both code hosts: it describes the latest release as JSON and
 * hands out the program for the other paths. The caller sets `program` on the returned object, and
 * the server reads it anew for each request.
 */
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { V1Releases } from '../../app/lib/v1-launcher/release-asset.ts'

/** Simulates the code hosts with a release of the launcher's first version for each edition. */
export async function startV1Hosts() {
  const hosts = {
    /** The program in both releases; null when there is none. */
    program: null as Buffer | null,
    addresses: {} as V1Releases,
    async stop() {
      // `close` waits for open connections, so they are ended first.
      server.closeAllConnections()
      await new Promise(resolve => server.close(resolve))
    },
  }
  const answer: RequestListener = ({ url = '' }, response) => {
    const { pathname } = new URL(url, 'http://host')
    if (!hosts.program) return void response.writeHead(404).end()
    // The download address built below doesn't end in `/latest`, so following it leads here and
    // gives the program's bytes.
    if (!pathname.endsWith('/latest')) return void response.end(hosts.program)
    // All hosts share one origin, so the path tells them apart.
    const isGitee = pathname.startsWith('/api/v5/')
    const name = isGitee ? 'Kestrow.exe' : 'launcher.exe'
    const repository = isGitee ? hosts.addresses.cnRepository : hosts.addresses.globalRepository
    const address = `${hosts.addresses.giteeWeb}/${repository}/releases/download/v1.9/${name}`
    const release = { tag_name: 'v1.9', assets: [{ name, browser_download_url: address }] }
    response.writeHead(200, { 'Content-Type': 'application/json' }).end(JSON.stringify(release))
  }
  const server = createServer(answer)
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const code = { giteeApi: origin, giteeWeb: origin, giteeFiles: origin, githubApi: origin }
  hosts.addresses = { ...code, cnRepository: 'launcher/v1', globalRepository: 'launcher/v1-global' }
  return hosts
}
