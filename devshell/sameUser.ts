import { readFileSync } from 'node:fs'
import type { Socket } from 'node:net'

/** 127.0.0.1 and a port as the kernel writes them. */
const local = (port: number | undefined) => `0100007F:${(port ?? 0).toString(16).toUpperCase().padStart(4, '0')}`

/**
 * Whether the other end of a loopback connection belongs to the user who runs this. Everybody on the machine can
 * connect, and the page holds a password. Only Linux tells whose a connection is.
 */
export function isSameUser({ localPort, remotePort }: Socket): boolean {
  if (process.platform !== 'linux') return true
  const ends = `${local(remotePort)} ${local(localPort)} `
  const connection = readFileSync('/proc/net/tcp', 'utf8')
    .split('\n')
    .find((line) => line.includes(ends))
  return Number(connection?.trim().split(/\s+/)[7]) === process.getuid?.()
}
