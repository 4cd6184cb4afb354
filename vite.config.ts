import { fileURLToPath } from 'node:url'
import legacy from '@vitejs/plugin-legacy'
import vue from '@vitejs/plugin-vue'
import type { Plugin } from 'vite'
import { defineConfig } from 'vitest/config'

/** Tells the service worker which files make up this version, so that it can keep them all. */
const assetList = (): Plugin => ({
  name: 'asset-list',
  apply: 'build',
  generateBundle(_options, bundle) {
    const files = Object.keys(bundle).filter(
      (file) => file.startsWith('assets/') && !file.endsWith('.map') && !file.includes('-legacy'),
    )
    this.emitFile({
      type: 'asset',
      fileName: 'asset-list.json',
      source: JSON.stringify([...files.map((file) => `/${file}`), '/favicon.png', '/quelari-flag.svg']),
    })
  },
})

const api = process.env.API_ADDRESS

export default defineConfig({
  plugins: [
    vue(),
    assetList(),
    // For phones whose browser has not been updated for years.
    legacy({ targets: ['chrome >= 55', 'safari >= 11'] }),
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
    rolldownOptions: {
      checks: { pluginTimings: false },
      // The kit's components only define themselves; those that no screen uses can stay out.
      treeshake: { moduleSideEffects: [{ test: /@ionic\/core\/components\//, sideEffects: false }] },
    },
  },
  server: api ? { proxy: { '/api': api, '/__test': api } } : {},
  test: {
    environment: 'node',
    include: ['src/**/*.test.ts', 'server/**/*.test.ts'],
    setupFiles: ['src/testing/setup.ts'],
    restoreMocks: true,
  },
})
