import { createHash } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Plugin } from 'vite'

/**
 * Old browsers are told apart by importing a line of script from a data address. A policy that allows this
 * one allows any, so the line gets a file of its own.
 */
const DATA_IMPORT = /import\s*(['"])data:text\/javascript,(?:(?!\1).)*\1;/g
const GUARD = 'assets/modern-browser.js'
const GUARD_LINE = 'if(!import.meta.resolve)throw Error("import.meta.resolve not supported")'
const guarded = (code: string) => code.replace(DATA_IMPORT, `import"/${GUARD}";`)

const INLINE = /<script(?![^>]*\ssrc=)[^>]*>([\s\S]*?)<\/script>/g

const originOf = (address: string | undefined) => (address ? new URL(address).origin : '')

/** What the page does and nothing more, with the outside services that this build is made for. */
function policyFor(html: string, settings: Record<string, string>): string {
  const scripts = Array.from(
    html.matchAll(INLINE),
    ([, code = '']) => `'sha256-${createHash('sha256').update(code).digest('base64')}'`,
  )
  const widget = originOf(settings.VITE_PAGE_TRANSLATION_SCRIPT)
  const services = [
    settings.VITE_SERVER_ADDRESS,
    settings.VITE_UPDATE_SERVER,
    settings.VITE_TRANSLATION_SERVER,
    settings.VITE_CLOUD_TRANSLATION_ADDRESS,
  ].map(originOf)
  const directives: Record<string, string[]> = {
    'default-src': ["'self'"],
    'script-src': ["'self'", ...scripts, widget],
    // The screens' components bring their styles along as they load.
    'style-src': ["'self'", "'unsafe-inline'", widget],
    'img-src': ["'self'", 'data:', 'blob:', widget],
    'media-src': ["'self'", 'blob:'],
    'connect-src': ["'self'", 'blob:', 'data:', ...services, widget],
    'object-src': ["'none'"],
    'base-uri': ["'self'"],
    'form-action': ["'self'"],
    'frame-ancestors': ["'none'"],
  }
  return Object.entries(directives)
    .map(([name, sources]) => [name, ...new Set(sources.filter(Boolean))].join(' '))
    .join('; ')
}

/** Writes the content security policy of a build beside it, for the web server to send with the page. */
export function contentPolicy(): Plugin {
  let policy = ''
  let settings: Record<string, string> = {}
  let folder = ''
  return {
    name: 'content-policy',
    apply: 'build',
    enforce: 'post',
    configResolved(config) {
      settings = config.env
      folder = resolve(config.root, config.build.outDir)
    },
    // From the start, so that the list of files to keep for offline use has it.
    buildStart() {
      this.emitFile({ type: 'asset', fileName: GUARD, source: GUARD_LINE })
    },
    generateBundle(_options, bundle) {
      for (const file of Object.values(bundle)) if (file.type === 'chunk') file.code = guarded(file.code)
    },
    transformIndexHtml: {
      order: 'post',
      handler(html) {
        const page = guarded(html)
        policy = policyFor(page, settings)
        return page
      },
    },
    closeBundle() {
      if (policy) writeFileSync(join(folder, 'content-security-policy.txt'), `${policy}\n`)
    },
  }
}
