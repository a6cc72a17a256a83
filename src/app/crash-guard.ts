import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Desktop } from '../desktop/desktop.ts'
import { getBaseDataDir } from '../install/base-data-folder.ts'

const HEALTHY_MS = 180_000
const GPU_CACHES = [
  'GPUCache',
  'ShaderCache',
  'GrShaderCache',
  'DawnGraphiteCache',
  'DawnWebGPUCache',
  'DawnCache',
  'Dawn Cache',
]

/** Whether the graphics process kept crashing in an earlier run: this one draws without the graphics card. */
export function inGpuSafeMode(): boolean {
  return existsSync(markerFile())
}

/**
 * Notes each process of the platform that is lost. When the graphics process goes a second time, the application starts
 * again in safe mode; a run there that stays healthy ends it. `safeMode` is how this run began.
 */
export function guardAgainstCrashes(
  desktop: Pick<Desktop, 'on' | 'relaunch' | 'exit'>,
  safeMode: boolean,
  healthyMs = HEALTHY_MS,
): void {
  let lostGpu = 0
  let triggered = false
  desktop.on('process lost', ({ type, reason, code }) => {
    if (reason === 'clean-exit' || reason === 'killed') return
    console.error(`[CrashGuard] child process gone: type=${type} reason=${reason} exitCode=${code}`)
    if (type.toLowerCase() !== 'gpu') return
    lostGpu++
    if (lostGpu < 2 || triggered || safeMode) return
    triggered = true
    enterSafeMode()
    console.error('[CrashGuard] GPU process crash-looping: cleared GPU caches, relaunching in software rendering')
    desktop.relaunch()
    desktop.exit(0)
  })
  if (!safeMode) return
  console.warn('[CrashGuard] booting in GPU safe mode (software rendering), marker from a previous crash-loop')
  const leave = () => {
    if (lostGpu > 0) return
    try {
      rmSync(markerFile(), { force: true })
    } catch {}
    console.log('[CrashGuard] healthy safe-mode session: marker cleared, next boot tries hardware rendering again')
  }
  setTimeout(leave, healthyMs).unref()
}

function enterSafeMode(): void {
  for (const name of GPU_CACHES) {
    try {
      rmSync(join(getBaseDataDir(), name), { recursive: true, force: true })
    } catch {}
  }
  try {
    writeFileSync(markerFile(), new Date().toISOString())
  } catch {}
}

function markerFile(): string {
  return join(getBaseDataDir(), 'gpu-safe-mode')
}
