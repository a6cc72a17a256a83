// Electron's program is no part of its package: it's fetched when the application first wants it, or not at all.
import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'

const FOLDER = join(resolve(dirname(fileURLToPath(import.meta.url)), '..'), 'node_modules', 'electron')
const SOURCE = 'https://github.com/electron/electron/releases/'
const LOOK_MS = 3000

const load = createRequire(join(FOLDER, 'install.js'))

/** Fetches it unless it's there or another host is wanted. Without it a browser shows the window. */
export async function fetchElectron(env = process.env) {
  const unwanted = env.VELLORAN_DESKTOP === 'chromium' || env.VELLORAN_UNSEEN === '1'
  if (unwanted || env.ELECTRON_OVERRIDE_DIST_PATH || existsSync(join(FOLDER, 'path.txt'))) return
  let from = env.npm_config_electron_mirror || env.ELECTRON_MIRROR || SOURCE
  let why = 'it could not be unpacked'
  try {
    // Without the name and password that some have in it.
    from = new URL(from).origin
    const dispatcher = roadOfPackages(env)
    await fetch(from, { method: 'HEAD', dispatcher, signal: AbortSignal.timeout(LOOK_MS) })
    await download(env, dispatcher)
    // It finds what was just fetched, and unpacks it.
    const { status } = spawnSync(process.execPath, [join(FOLDER, 'install.js')], {
      stdio: ['ignore', 'ignore', 'pipe'],
    })
    if (status === 0) return console.error('Electron is here')
  } catch (error) {
    why = error.cause?.message ?? error.message
  }
  console.error(`Electron could not be fetched from ${from} (${why}): an installed browser shows the window`)
}

/** Electron comes through the proxy that npm took for the packages, as the network of a company may want it. */
function roadOfPackages({ npm_config_proxy, npm_config_https_proxy, npm_config_noproxy }) {
  const { EnvHttpProxyAgent } = load('undici')
  // What npm was not told stands in the usual variables, if anywhere.
  return new EnvHttpProxyAgent({
    httpProxy: npm_config_proxy || undefined,
    httpsProxy: npm_config_https_proxy || undefined,
    noProxy: npm_config_noproxy || undefined,
  })
}

async function download(env, dispatcher) {
  const { downloadArtifact } = await import(load.resolve('@electron/get'))
  const { version } = load('./package.json')
  const fetched = downloadArtifact({
    version,
    artifactName: 'electron',
    platform: process.platform,
    arch: process.arch,
    cacheRoot: env.electron_config_cache,
    ...(env.electron_use_remote_checksums ? {} : { checksums: load('./checksums.json') }),
    downloadOptions: { quiet: true, getProgressCallback: tell, dispatcher },
  })
  await fetched.finally(() => process.stderr.isTTY && process.stderr.write('\n'))
}

let told = -1
/** One line that counts where somebody looks, and a few elsewhere. */
async function tell({ percent, transferred, total }) {
  const part = Math.floor(percent * 100)
  if (part === told || (!process.stderr.isTTY && part % 25 !== 0)) return
  told = part
  const megabytes = bytes => Math.round(bytes / 1e6)
  const line = `fetching Electron (once): ${part} % of ${megabytes(total ?? transferred)} MB`
  process.stderr.write(process.stderr.isTTY ? `\r${line}` : `${line}\n`)
}
