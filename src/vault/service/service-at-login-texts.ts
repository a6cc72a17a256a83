/** The command line that starts the service when the person signs in to the computer. */
export type LoginEntry = {
  command: string
  args: string[]
  /**
   * Only the launch agent writes these out; the other texts take just the command and its
   * arguments.
   */
  env?: Record<string, string>
  /** On macOS: the application that the entry is shown with. */
  bundleId?: string
}

const NEEDS_QUOTES = /[\s"'\\><~|&;$*?#()`%]/

/** A Windows Run value. */
export function runValue({ command, args }: LoginEntry): string {
  // Only words with whitespace or a double quote are quoted: `C:\My App\x.exe` gets quotes, while
  // `--quiet` stays bare.
  return [command, ...args].map(word => (/[\s"]/.test(word) ? `"${word.replaceAll('"', '\\"')}"` : word)).join(' ')
}

/** A value of an autostart entry. */
function desktopValue(text: string): string {
  return text.replaceAll('\\', '\\\\').replaceAll('%', '%%')
}

function desktopExec({ command, args }: LoginEntry): string {
  // Quoting comes first and the escaping of the value second, because a reader undoes them in the
  // opposite order. `a$b` becomes `"a\$b"` and then `"a\\$b"`; the other way round, the backslash
  // before `$` would be lost.
  const quoted = (word: string) => (NEEDS_QUOTES.test(word) ? `"${word.replace(/["`$\\]/g, '\\$&')}"` : word)
  return [command, ...args].map(word => desktopValue(quoted(word))).join(' ')
}

/** A value of a systemd unit. */
function unitSpecifiers(text: string): string {
  // systemd expands `%` sequences, and a doubled `%` stands for the character itself.
  return text.replaceAll('%', '%%')
}

function unitExec({ command, args }: LoginEntry): string {
  const quoted = (word: string) => (NEEDS_QUOTES.test(word) ? `"${word.replace(/["\\]/g, '\\$&')}"` : word)
  const word = (text: string) => unitSpecifiers(quoted(text))
  // In a replacement string `$$` means one `$`, so the four here write two, which systemd reads as
  // a literal `$` and not as the start of a variable. An argument `a$b` ends up as `"a$$b"`.
  return [word(command), ...args.map(arg => word(arg).replaceAll('$', '$$$$'))].join(' ')
}

/** The entry of desktops that follow the XDG autostart rules; `program` is what must exist for it to count. */
export function autostartEntry(entry: LoginEntry, program: string): string {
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

/**
 * systemd skips the start when `program` does not exist. A service that fails is started again
 * after 5 seconds, one that exits cleanly stays stopped.
 */
export function userUnit(entry: LoginEntry, program: string): string {
  return lines(
    '[Unit]',
    'Description=Velloran engine (the resident service)',
    `ConditionPathExists=${unitSpecifiers(program)}`,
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
 * `SuccessfulExit` false makes launchd restart the program only after a failed exit, and
 * `ThrottleInterval` keeps starts at least 10 seconds apart. Output and errors share the one log.
 */
export function launchAgentPlist({ command, args, env, bundleId }: LoginEntry, label: string, log: string): string {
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
  // `&` has to go first, or the `&lt;` made from `<` would turn into `&amp;lt;`.
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
}

function lines(...all: string[]): string {
  return `${all.join('\n')}\n`
}
