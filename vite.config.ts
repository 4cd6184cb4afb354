import { appendFileSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import legacy from '@vitejs/plugin-legacy'
import vue from '@vitejs/plugin-vue'
import type { Plugin } from 'vite'
import { defineConfig } from 'vitest/config'
import { contentPolicy } from './scripts/contentPolicy.ts'

/**
 * Tells the service worker which files make up this version, so that it can keep them all; browsers that run
 * the fallback bundle need that in place of the other.
 */
function assetLists(): Plugin {
  let folder = ''
  return {
    name: 'asset-lists',
    apply: 'build',
    configResolved: ({ build }) => void (folder = build.outDir),
    // The fallback bundle is written last.
    closeBundle() {
      const files = readdirSync(`${folder}/assets`).filter((file) => !file.endsWith('.map'))
      const isFallback = (file: string) => file.includes('-legacy')
      const lists = {
        'asset-list': files.filter((file) => !isFallback(file)),
        'asset-list-fallback': files.filter((file) => isFallback(file) || !file.endsWith('.js')),
      }
      for (const [name, own] of Object.entries(lists)) {
        const paths = [...own.map((file) => `/assets/${file}`), '/favicon.png', '/quelari-flag.svg']
        writeFileSync(`${folder}/${name}.json`, JSON.stringify(paths))
      }
    },
  }
}

/** The fallback bundle is built apart; the libraries that make it run ask for their notices too. */
function fallbackNotices(): Plugin {
  let notices = ''
  return {
    name: 'fallback-notices',
    apply: 'build',
    configResolved: ({ build }) => void (notices = `${build.outDir}/licenses.md`),
    closeBundle() {
      for (const name of ['core-js', 'systemjs']) {
        const { version, license } = JSON.parse(readFileSync(`node_modules/${name}/package.json`, 'utf8'))
        const text = readFileSync(`node_modules/${name}/LICENSE`, 'utf8')
        appendFileSync(notices, `\n## ${name} - ${version} (${license})\n\n${text}`)
      }
    },
  }
}

/** Leaves beside a build what the phones' projects have to know of it. */
function buildFacts(): Plugin {
  let write = () => {}
  return {
    name: 'build-facts',
    apply: 'build',
    configResolved({ build, env }) {
      const addresses = Object.entries(env).filter(([name]) => /^VITE_.*_(ADDRESS|SERVER)$/.test(name))
      const { UPDATE_PUBLIC_KEY: keyFile } = process.env
      const facts = {
        addresses: Object.fromEntries(addresses),
        updateKey: keyFile ? readFileSync(keyFile, 'utf8') : '',
      }
      write = () => writeFileSync(`${build.outDir}/build.json`, JSON.stringify(facts))
    },
    closeBundle: () => write(),
  }
}

const api = process.env.API_ADDRESS

export default defineConfig({
  plugins: [
    vue(),
    assetLists(),
    buildFacts(),
    fallbackNotices(),
    // For phones whose browser has not been updated for years. Older ones can't lay the pages out.
    legacy({ targets: ['chrome >= 88', 'safari >= 14.1'] }),
    contentPolicy(),
  ],
  resolve: {
    alias: {
      '@': fileURLToPath(new URL('./src', import.meta.url)),
      '@server': fileURLToPath(new URL('./server', import.meta.url)),
    },
  },
  build: {
    // Rewriting logical properties for old browsers would change which rule wins.
    cssTarget: 'es2022',
    chunkSizeWarningLimit: 900,
    // The notices that the libraries ask for, beside the application that contains them.
    license: { fileName: 'licenses.md' },
    rolldownOptions: {
      // The PDF writer asks for these to print whole web pages, which nobody does here.
      external: ['html2canvas', 'dompurify', 'canvg'],
      checks: { pluginTimings: false },
      // The kit's components only define themselves; those that no screen uses can stay out.
      treeshake: { moduleSideEffects: [{ test: /@ionic\/core\/components\//, sideEffects: false }] },
    },
  },
  server: api ? { proxy: { '/api': api, '/__test': api } } : {},
  test: {
    environment: 'node',
    include: ['src/**/*.test.ts', 'server/**/*.test.ts', 'scripts/**/*.test.mjs'],
    setupFiles: ['src/testing/setup.ts'],
    // Expected days are written in UTC, wherever the developer lives.
    env: { TZ: 'UTC' },
    restoreMocks: true,
    // Some play whole storms against the server; a busy machine takes its time.
    testTimeout: 20_000,
    hookTimeout: 30_000,
  },
})
