import type { Command } from 'commander'
import { formatBytes, parseSize } from '../../src/base/sizes.ts'
import {
  boundedQuietTime,
  IDLE_CEIL_MS,
  IDLE_DEFAULT_MS,
  IDLE_FLOOR_MS,
} from '../../src/vault/copy/saves/quiet-time.ts'
import { keepCacheSize } from '../../src/vault/history/files-at-saves/old-files-cache.ts'
import {
  cacheLimits,
  downloadLimitGet,
  downloadLimitSet,
  setAutoPush,
  setAutoVersion,
  setIdleThreshold,
} from '../../src/vault/index.ts'
import type { ProjectRecord } from '../../src/vault/projects/project-record.ts'
import { projectOf, projectsNow } from '../../src/vault/projects/projects-file.ts'
import { didYouMean } from '../../src/vault/rules/nearest-word.ts'
import { type Answer, answer, refuse, refuseCall, shown } from '../answer.ts'
import { type Asked, cutAtVerb, onlyProject } from '../project-named.ts'

/** One setting: how it reads, and how a text sets it. Those of a project get the one around the current folder. */
type Setting = { does: string; read(asked: Asked): string; set(text: string, asked: Asked): Answer }

const MACHINE: Record<string, Setting> = {
  'download-limit': {
    does: 'the most that comes down without asking: a size, or off',
    read() {
      const { limit } = downloadLimitGet()
      return limit === null ? 'off' : formatBytes(limit)
    },
    set(text) {
      const size = parseSize(text)
      return size === 'unreadable' ? noSize(text) : downloadLimitSet(size === 'no limit' ? null : size)
    },
  },
  'cache-size': {
    does: 'the most that old versions of files may take up here',
    read: () => formatBytes(cacheLimits().shadowBytes),
    set(text) {
      const size = parseSize(text)
      return typeof size === 'string' ? noSize(text) : keepCacheSize(size)
    },
  },
}

const QUIET_SECONDS = `${IDLE_FLOOR_MS / 1000} to ${IDLE_CEIL_MS / 1000} seconds`

const PROJECT: Record<string, Setting> = {
  'auto-push': {
    does: 'each save is sent at once, and what others send comes down: on or off',
    read: ({ root }) => onOff(recordOf(root)?.autoPush === true),
    set: (text, { root }) => switched(text, on => setAutoPush(root, on)),
  },
  'auto-save': {
    does: 'the project saves itself while Velloran runs: on or off (`quarn start` saves every project)',
    read: ({ root }) => onOff(recordOf(root)?.autoVersion === true),
    set: (text, { root }) => switched(text, on => setAutoVersion(root, on)),
  },
  'quiet-time': {
    does: `how long after your last change a project saves itself: ${QUIET_SECONDS}`,
    read: ({ root }) => `${(recordOf(root)?.idleMs ?? IDLE_DEFAULT_MS) / 1000} s`,
    set(text, { root }) {
      const ms = Number(/^(\d+) ?s?$/.exec(text)?.[1]) * 1000
      if (boundedQuietTime(ms) === ms) return setIdleThreshold(root, ms)
      return { ok: false, error: `${QUIET_SECONDS}, not ${shown(text)}` }
    },
  },
}

/** As it is now: the setting may just have changed. */
function recordOf(root: string): ProjectRecord | undefined {
  return projectOf(projectsNow(), root)
}

export function config(command: Command): void {
  const described = Object.entries({ ...MACHINE, ...PROJECT }).map(([name, { does }]) => `  ${name.padEnd(16)}${does}`)
  command
    .usage('[project] [setting] [value]')
    .argument('[words...]')
    .addHelpText('after', `\nSettings:\n${described.join('\n')}\n\nExample:\n  quarn config download-limit off`)
    .action((words: string[]) => {
      const all = { ...MACHINE, ...PROJECT }
      const { place: named, verb: name = '', rest: value } = cutAtVerb(words, Object.keys(all))
      const asked = onlyProject(named)
      // This computer's settings are there also outside of all projects.
      if (typeof asked === 'string' && name === '' && named.length > 0)
        return refuseCall(
          `neither a setting nor a project is named ${shown(named[0]!)}${didYouMean(named[0]!, Object.keys(all))}: \`quarn config --help\` lists them`,
        )
      if (typeof asked === 'string' && (named.length > 0 || Object.hasOwn(PROJECT, name))) return refuse(asked)
      if (name === '') return list(asked)
      const about = asked as Asked
      const setting = all[name]!
      if (value.length > 0) answer(setting.set(value.join(' '), about), () => `${name} is ${setting.read(about)} now`)
      else answer({ ok: true, [name]: setting.read(about) }, () => setting.read(about))
    })
}

function list(asked: Asked | string): void {
  const settings = typeof asked === 'string' ? MACHINE : { ...MACHINE, ...PROJECT }
  const values = Object.entries(settings).map(([name, { read }]) => [name, read(asked as Asked)] as const)
  answer({ ok: true, ...Object.fromEntries(values) }, () => values.map(([name, value]) => `${name.padEnd(16)}${value}`))
}

function switched(text: string, set: (on: boolean) => Answer): Answer {
  if (text !== 'on' && text !== 'off') return { ok: false, error: `on or off? Not ${shown(text)}` }
  return set(text === 'on')
}

function noSize(text: string): Answer {
  return { ok: false, error: `${shown(text)} is no size, as in 20GB` }
}

function onOff(on: boolean): string {
  return on ? 'on' : 'off'
}
