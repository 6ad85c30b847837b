// Node 20 has no WebSocket of its own, and that of the test's page never leaves the page.
import { WebSocket } from 'ws'

Object.assign(globalThis, { WebSocket })
