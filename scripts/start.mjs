/* Installs what is missing, builds the application and serves it with the stand-in server. */
import { spawn } from 'node:child_process'
import { installPackages, root, run, tool } from './tools.mjs'

installPackages()
if (!run(tool('vite'), ['build', '--logLevel', 'warn'])) process.exit(1)

const server = spawn(tool('tsx'), ['server/main.ts'], { cwd: root, stdio: 'inherit' })
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => server.kill(signal))
server.on('exit', (code) => process.exit(code ?? 0))
