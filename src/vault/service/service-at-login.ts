/*
 * Makes the service start at sign-in, by a Run value on Windows, a launch agent on macOS, and an
 * autostart entry plus a systemd user unit on Linux. `loginEntryFor` builds a plain command line,
 * which `setLoginEntry` hands to the platform's writer; null in its place means removal. Each
 * writer does its own quoting, so words stay unescaped until then. System commands go through the
 * `run` argument and report a status, and what is thrown while files are written on macOS or Linux
 * comes back as `ok: false`.
 */
import { execFile } from 'node:child_process'
import { mkdirSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { posix, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { xdgFolder } from '../../base/program-folders.ts'
import { readableText } from '../../base/readable-text.ts'
import { writeFileAtomic } from '../../base/replace-file.ts'
import { systemProgram, windowsFolder } from '../../base/run-program.ts'
import { getBaseDataDir } from '../../install/base-data-folder.ts'
import { identity } from '../../install/install-identity.ts'
import { macAppTransient } from '../../install/mac-app-transient.ts'
import { RUN_AS_SCRIPT } from '../../install/run-as-script.ts'
import { macServiceLog } from './service-log.ts'

/** The command line that starts the service when the person signs in to the computer. */
type LoginEntry = {
  command: string
  args: string[]
  /**
   * Only the macOS plist writes this out; elsewhere a variable has to be part of the command line
   * itself.
   */
  env?: Record<string, string>
  /** On macOS: the application that the entry is shown with. */
  bundleId?: string
}

/** Runs a command of the operating system to its end. */
export type RunToEnd = (command: string, args: string[]) => Promise<{ status: number | null; stderr: string }>

/** What became of the entry: where it is or was, and on macOS whether it is loaded. */
export type LoginEntrySet = { ok: true; where: string; loaded?: boolean } | { ok: false; error: string }

/**
 * Under HKCU the value belongs to the signed-in user, not to the whole machine.
 */
const RUN_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run'
const UNIT = 'velloran-engine.service'
/**
 * How long to wait before the second and last try at loading the agent.
 */
const BOOTSTRAP_AGAIN_MS = 750
/** Whom macOS asks when the platform tells no user id: the first person of a computer. */
const FIRST_USER = 501

/** The command line by which this install's service starts at every sign-in. */
export function loginEntryFor(
  program: string,
  script: string,
  inDesktop: boolean,
  tool: string | null,
  platform: NodeJS.Platform = process.platform,
  windows = windowsFolder(),
): LoginEntry {
  const run = ['service', 'run']
  // Matches a program right inside a bundle, such as
  // `/Applications/Velloran.app/Contents/MacOS/Velloran`. This comes before `tool` is looked at,
  // so a bundled desktop app starts itself even when a tool is given.
  if (platform === 'darwin' && inDesktop && /\.app\/Contents\/MacOS\/[^/]+$/.test(program)) {
    const env = { [RUN_AS_SCRIPT]: '1' }
    return { command: program, args: [script, ...run], env, bundleId: identity().appId }
  }
  if (platform === 'win32') {
    const words = tool
      ? [tool, 'share', ...run]
      : inDesktop
        ? // Each a word of its own: cmd knows no quotes within quotes.
          ['cmd.exe', '/d', '/c', 'set', `${RUN_AS_SCRIPT}=1&&`, program, script, ...run]
        : [program, script, ...run]
    // With `--headless`, conhost runs a console program without showing a window at sign-in.
    return { command: `${windows}\\System32\\conhost.exe`, args: ['--headless', ...words] }
  }
  if (tool) return { command: tool, args: ['share', ...run] }
  // `env` sets the variable and then runs the program, as an autostart entry's command line has no
  // other place for it here.
  if (inDesktop) return { command: '/usr/bin/env', args: [`${RUN_AS_SCRIPT}=1`, program, script, ...run] }
  return { command: program, args: [script, ...run] }
}

/** Writes the entry that starts the service at sign-in, or with null removes it. */
export async function setLoginEntry(
  entry: LoginEntry | null,
  run: RunToEnd = runHidden,
  home = homedir(),
  platform: NodeJS.Platform = process.platform,
  userId = process.getuid?.() ?? FIRST_USER,
): Promise<LoginEntrySet> {
  // Comes first, so neither a writing nor a removal touches the system; it still counts as
  // success.
  if (process.env.VELLORAN_SERVICE_NO_LOGIN === '1') {
    return { ok: true, where: 'left alone (VELLORAN_SERVICE_NO_LOGIN)' }
  }
  // There is one entry per person, and it serves the usual folder. Both sides are resolved, so a
  // trailing slash or a relative spelling does not make the same folder look like another.
  if (resolve(process.env.VELLORAN_USER_DATA || getBaseDataDir()) !== resolve(getBaseDataDir())) {
    return {
      ok: false,
      error: 'that starts the service of the usual data folder, and VELLORAN_USER_DATA names another',
    }
  }
  if (platform === 'win32') return setRunValue(entry, run)
  try {
    // The `await` has to stay inside the `try`: a promise returned bare would reject past the
    // `catch`.
    return await (platform === 'darwin' ? setLaunchAgent(entry, run, home, userId) : setAutostart(entry, run, home))
  } catch (error) {
    return { ok: false, error: (error as Error).message }
  }
}

/**
 * Adds or deletes one named value under the Run key. `/f` keeps reg from asking before it
 * overwrites or deletes, which nobody could answer here.
 */
async function setRunValue(entry: LoginEntry | null, run: RunToEnd): Promise<LoginEntrySet> {
  const name = process.env.VELLORAN_SERVICE_LOGIN_NAME || identity().engineRunValue
  const reg = (verb: string, ...words: string[]) =>
    run(systemProgram('reg', 'win32'), [verb, RUN_KEY, '/v', name, ...words])
  const { status, stderr } = await (entry
    ? reg('add', '/t', 'REG_SZ', '/d', runValue(entry), '/f')
    : reg('delete', '/f'))
  // Where the computer speaks another language, only a look tells.
  const isGone = async () => /unable to find/i.test(stderr) || (await reg('query')).status === 1
  // A failed delete still counts when there was nothing to delete; a failed add never does.
  // `isGone` runs `reg query` only if stderr lacks the English words.
  if (status === 0 || (!entry && (await isGone()))) return { ok: true, where: `${RUN_KEY}\\${name}` }
  return { ok: false, error: stderr.trim() || `reg exited ${status}` }
}

async function setLaunchAgent(
  entry: LoginEntry | null,
  run: RunToEnd,
  home: string,
  userId: number,
): Promise<LoginEntrySet> {
  const label = `${identity().appId}.engine`
  const where = posix.join(home, 'Library/LaunchAgents', `${label}.plist`)
  const person = `gui/${userId}`
  const target = `${person}/${label}`
  // A failing launchctl gives false instead of throwing, so each caller decides whether it
  // matters.
  const launchctl = async (...args: string[]) => (await run('launchctl', args)).status === 0
  if (!entry) {
    // Fails when the agent is not loaded, which is no reason to keep the file.
    await launchctl('bootout', target)
    rmSync(where, { force: true })
    return { ok: true, where }
  }
  const transient = macAppTransient(entry.command)
  // Checked before anything is changed, so an agent that was set up earlier stays as it is.
  if (transient) return { ok: false, error: transient }
  const log = macServiceLog(home)
  mkdirSync(posix.dirname(log), { recursive: true })
  const text = launchAgentPlist(entry, label, log)
  // Both must hold: the same text on disk says nothing about whether launchd has the agent loaded.
  // With either missing, it is unloaded, written and loaded anew.
  if (readableText(where) === text && (await launchctl('print', target))) {
    await launchctl('kickstart', target)
    return { ok: true, where, loaded: true }
  }
  // launchd keeps the definition it loaded, so the old one has to go before the new file can take
  // effect.
  await launchctl('bootout', target)
  writeFileAtomic(where, text)
  const load = () => launchctl('bootstrap', person, where)
  let loaded = await load()
  if (!loaded) {
    // The old one may still be on its way out.
    await wait(BOOTSTRAP_AGAIN_MS)
    loaded = await load()
  }
  // Still `ok` when loading failed twice: the file is in place for the next sign-in, and `loaded`
  // tells the difference.
  return { ok: true, where, loaded }
}

async function setAutostart(entry: LoginEntry | null, run: RunToEnd, home: string): Promise<LoginEntrySet> {
  const config = xdgFolder('CONFIG', process.env, home)
  const autostart = posix.join(config, 'autostart/velloran-engine.desktop')
  const unit = posix.join(config, 'systemd/user', UNIT)
  const systemctl = async (...args: string[]) => (await run('systemctl', ['--user', ...args])).status === 0
  if (!entry) {
    rmSync(autostart, { force: true })
    // Results are ignored, so removal also works where `systemctl --user` cannot be reached. The
    // reload comes after the unit is deleted, so that systemd forgets it.
    await systemctl('disable', UNIT)
    rmSync(unit, { force: true })
    await systemctl('daemon-reload')
    return { ok: true, where: autostart }
  }
  // Keeps the absolute paths: `/usr/bin/env ELECTRON_RUN_AS_NODE=1 /app /s.js service run` gives
  // `/app` and `/s.js`. `env` is left out because it would still exist after the program is
  // deleted.
  const files = [entry.command, ...entry.args].filter(word => word.startsWith('/') && word !== '/usr/bin/env')
  writeFileAtomic(autostart, autostartEntry(entry, files[0] ?? entry.command))
  writeFileAtomic(unit, userUnit(entry, files))
  // `enable` is skipped when the reload fails. The result stays `ok` either way, as the autostart
  // entry has been written too.
  const enabled = (await systemctl('daemon-reload')) && (await systemctl('enable', UNIT))
  const how = enabled ? 'enabled' : 'systemd --user not reachable: written, not enabled'
  return { ok: true, where: `${autostart}; ${unit} (${how})` }
}

/**
 * Never rejects. The status is 0 on success, the exit code on failure, and null when the command
 * could not be started (its code is then a string such as `ENOENT`) or was ended by a signal.
 */
function runHidden(command: string, args: string[]): ReturnType<RunToEnd> {
  return new Promise(resolve => {
    execFile(command, args, { windowsHide: true }, (error, _, stderr) => {
      const code = error?.code ?? null
      resolve({ status: error ? (typeof code === 'number' ? code : null) : 0, stderr })
    })
  })
}

/**
 * Shared by the desktop entry and the systemd unit; the Windows value has a narrower test of its
 * own.
 */
const NEEDS_QUOTES = /[\s"'\\><~|&;$*?#()`%]/

/** A Windows Run value. */
function runValue({ command, args }: LoginEntry): string {
  // Quotes go only around words with whitespace or a quote: `C:\a b.js` gets them,
  // `ELECTRON_RUN_AS_NODE=1&&` does not, or cmd would no longer see the `&&`.
  return [command, ...args].map(word => (/[\s"]/.test(word) ? `"${word.replaceAll('"', '\\"')}"` : word)).join(' ')
}

/** A value of an autostart entry. */
function desktopValue(text: string): string {
  return text.replaceAll('\\', '\\\\').replaceAll('%', '%%')
}

/**
 * Two layers, in this order: first the quoting of Exec arguments, then the escaping of the file's
 * values. `/x/$a.js` becomes `"/x/\$a.js"` and then `"/x/\\$a.js"`; a reader undoes them the other
 * way round.
 */
function desktopExec({ command, args }: LoginEntry): string {
  const quoted = (word: string) => (NEEDS_QUOTES.test(word) ? `"${word.replace(/["`$\\]/g, '\\$&')}"` : word)
  return [command, ...args].map(word => desktopValue(quoted(word))).join(' ')
}

/** A value of a systemd unit. */
function unitSpecifiers(text: string): string {
  // systemd expands `%` specifiers, and `%%` stands for a plain percent sign.
  return text.replaceAll('%', '%%')
}

function unitExec({ command, args }: LoginEntry): string {
  const quoted = (word: string) => (NEEDS_QUOTES.test(word) ? `"${word.replace(/["\\]/g, '\\$&')}"` : word)
  const word = (text: string) => unitSpecifiers(quoted(text))
  // In a replacement string `$$` means one dollar sign, so `$$$$` writes two, which systemd reads
  // as a literal one. Only the arguments are doubled, not the command.
  return [word(command), ...args.map(arg => word(arg).replaceAll('$', '$$$$'))].join(' ')
}

/** The entry of desktops that follow the XDG autostart rules; `program` is what must exist for it to count. */
function autostartEntry(entry: LoginEntry, program: string): string {
  // TryExec takes a bare path, so it is escaped but not quoted, unlike the words of Exec.
  return lines(
    '[Desktop Entry]',
    'Type=Application',
    'Name=Velloran engine',
    `TryExec=${desktopValue(program)}`,
    `Exec=${desktopExec(entry)}`,
    'NoDisplay=true',
    'X-GNOME-Autostart-enabled=true',
  )
}

/** `files` are the program and its script: whoever deletes Velloran's folder alone would have it tried for ever. */
function userUnit(entry: LoginEntry, files: string[]): string {
  // A unit whose condition does not hold is skipped rather than failed, so `Restart=on-failure`
  // does not set in. These paths get no quotes and no doubled `$`, unlike those in ExecStart.
  return lines(
    '[Unit]',
    'Description=Velloran engine (the resident service)',
    ...files.map(file => `ConditionPathExists=${unitSpecifiers(file)}`),
    '',
    '[Service]',
    `ExecStart=${unitExec(entry)}`,
    'Restart=on-failure',
    'RestartSec=5',
    '',
    '[Install]',
    'WantedBy=default.target',
  )
}

/**
 * Equal input must give equal text, since `setLaunchAgent` compares it with the file to see
 * whether anything changed. Each word is a string of its own, so it needs XML escaping but no
 * quoting. `SuccessfulExit` false restarts the service only after it ended with a failure.
 */
function launchAgentPlist({ command, args, env, bundleId }: LoginEntry, label: string, log: string): string {
  const string = (text: string) => `<string>${xml(text)}</string>`
  return lines(
    '<?xml version="1.0" encoding="UTF-8"?>',
    '<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">',
    '<plist version="1.0"><dict>',
    `  <key>Label</key>${string(label)}`,
    '  <key>ProgramArguments</key><array>',
    ...[command, ...args].map(word => `    ${string(word)}`),
    '  </array>',
    ...(env
      ? [
          '  <key>EnvironmentVariables</key><dict>',
          ...Object.entries(env).map(([name, value]) => `    <key>${xml(name)}</key>${string(value)}`),
          '  </dict>',
        ]
      : []),
    ...(bundleId ? [`  <key>AssociatedBundleIdentifiers</key><array>${string(bundleId)}</array>`] : []),
    '  <key>RunAtLoad</key><true/>',
    '  <key>KeepAlive</key><dict><key>SuccessfulExit</key><false/></dict>',
    '  <key>ThrottleInterval</key><integer>10</integer>',
    `  <key>StandardOutPath</key>${string(log)}`,
    `  <key>StandardErrorPath</key>${string(log)}`,
    '</dict></plist>',
  )
}

function xml(text: string): string {
  // The ampersand has to go first; otherwise `<` would become `&lt;` and then `&amp;lt;`.
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
}

/**
 * An empty argument gives a blank line, and the text ends with a line break.
 */
function lines(...all: string[]): string {
  return `${all.join('\n')}\n`
}
