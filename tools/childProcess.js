// Processes that never outlive us, however we end.
import { existsSync } from 'node:fs'

const setpriv = ['/usr/bin/setpriv', '/bin/setpriv'].find((path) => existsSync(path))

/**
 * The command and arguments that run a program so that the kernel ends it with us, even when we are killed.
 * Only Linux can do that; elsewhere the program runs as it is.
 * @param {string} program
 * @param {string[]} args
 * @returns {[string, string[]]}
 */
export function tiedToUs(program, args) {
  return setpriv ? [setpriv, ['--pdeathsig', 'TERM', program, ...args]] : [program, args]
}
