import { mkdirSync, rmSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { join, resolve } from 'node:path'

const listenOn = (address: string) =>
  new Promise<Server>((settle, reject) => {
    const server = createServer((socket) => socket.destroy())
    server.once('error', reject)
    server.listen(address, () => settle(server.unref()))
  })

const isAnswered = (address: string) =>
  new Promise<boolean>((settle) => {
    const socket = connect(address)
    socket.once('connect', () => settle(true) === undefined && socket.destroy())
    socket.once('error', () => settle(false))
  })

/**
 * Two servers on one journal would destroy each other's records. The holder answers on a socket in the
 * directory, so the claim of a server that was killed does not outlive it.
 */
export async function claimDirectory(directory: string): Promise<() => void> {
  mkdirSync(directory, { recursive: true })
  const address = join(resolve(directory), 'in-use')
  for (const lastTry of [false, true]) {
    try {
      const claim = await listenOn(address)
      return () => claim.close()
    } catch (error) {
      // Some file systems know no sockets: there the claim is waived.
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') return () => {}
      if (lastTry || (await isAnswered(address)))
        throw new Error(`Another server keeps its records in ${directory}. Stop it or set DATA_DIR.`, {
          cause: error,
        })
      rmSync(address)
    }
  }
  throw new Error('unreachable')
}
