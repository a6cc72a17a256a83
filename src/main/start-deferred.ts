import { bootStep, inOrder, msSinceBoot } from '../app/boot-steps.ts'
import { advancedShortcutsDir, ensureHotkeysAgent, ensureSummonShortcut } from '../app/command-shortcuts.ts'
import { paced } from '../base/pace.ts'
import { mayDuplicate } from '../hdr-capture/capture-screen.ts'
import { isHdrCaptureAvailable } from '../hdr-capture/screen-duplication.ts'
import { hooksInstall } from '../vault/agents/hooks.ts'
import { maybeAutoInstallMcp } from '../vault/agents/mcp-entries.ts'
import { linkToService, resumeProjects } from '../vault/index.ts'
import type { Run } from './run.ts'
import { shareCliScript } from './where-installed.ts'

const PROJECTS_MS = 4000
const HOOKS_MS = 6000

/** What can wait until the window was seen, so that it comes sooner. */
export function startDeferred(run: Run): void {
  const from = msSinceBoot()
  bootStep('deferred startup begins')
  inOrder(run, [
    ['maybeAutoInstallMcp returned', maybeAutoInstallMcp],
    ['ensureSummonShortcut', seedSummonKeys],
    ['HDR capture probe', tellWayToCapture],
  ])
  bootStep(`deferred startup complete in ${msSinceBoot() - from}ms`)
  setTimeout(takeUpProjects, paced(PROJECTS_MS), run)
}

function seedSummonKeys({ desktop: { facts }, keys }: Run): void {
  const folder = advancedShortcutsDir(facts)
  ensureSummonShortcut(folder, facts, () => {
    void ensureHotkeysAgent(folder)
    keys.refreshAgents()
  })
}

/** So that the log says how this computer's screen is captured. */
function tellWayToCapture(): void {
  if (process.platform !== 'win32') return
  const forcedOff = process.env.VELLORAN_HDR_CAPTURE === '0'
  const path = mayDuplicate() ? 'desktop duplication' : 'the platform'
  process.stderr.write(`[HDR Capture] available=${isHdrCaptureAvailable()} forcedOff=${forcedOff} (path=${path})\n`)
}

function takeUpProjects(run: Run): void {
  inOrder(run, [
    // First, since a running service spares this process the index of what the projects' files hold.
    ['service linked', linkService],
    ['projects taken up', () => void resumeProjects()],
  ])
  setTimeout(writeHooks, paced(HOOKS_MS), run)
}

function linkService({ install }: Run): void {
  const mayStart = process.env.VELLORAN_SERVICE_AUTOSTART !== '0'
  linkToService(mayStart ? shareCliScript(install) : null)
}

/** Has AI agents told what happens in their projects, through lines in their own settings. */
function writeHooks({ install }: Run): void {
  try {
    const done = hooksInstall(shareCliScript(install))
    for (const { name, outcome, note } of (done.ok && done.results) || []) {
      if (['written', 'failed', 'skipped'].includes(outcome)) {
        process.stderr.write(`[hooks] ${name}: ${outcome}${note ? ` (${note})` : ''}\n`)
      }
    }
  } catch (error) {
    process.stderr.write(`[hooks] not written: ${(error as Error).message}\n`)
  }
}
