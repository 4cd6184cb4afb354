/* The application with live reload, beside a stand-in server that restarts when its code changes. */
import { spawn } from 'node:child_process'
import { installPackages, root, tool } from './tools.mjs'

installPackages()
/**
 * The browser's port; the server takes the next one, 8081 beside 8080.
 */
const port = Number(process.env.PORT ?? 8080)
const start = (command, args, env = {}) =>
  spawn(command, args, { cwd: root, stdio: 'inherit', env: { ...process.env, ...env } })

/**
 * Each process is told the other's address, so both ports must hold: strictPort makes Vite fail
 * instead of moving to another.
 */
const children = [
  start(tool('tsx'), ['watch', '--clear-screen=false', 'server/main.ts'], {
    PORT: String(port + 1),
    APP_ADDRESS: `http://localhost:${port}`,
  }),
  start(tool('vite'), ['--port', String(port), '--strictPort'], {
    API_ADDRESS: `http://127.0.0.1:${port + 1}`,
  }),
]
const stop = () => children.forEach((child) => child.kill())
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, stop)
// When either process ends, the other is stopped too.
for (const child of children) child.on('exit', stop)
