/*
 * Holds the never-share rules that ship with the program and combines them into larger lists.
 * Small lists of locks make up SECRET_AND_VCS, which with the junk files makes up
 * IGNORE_ESSENTIALS, and withEssentials puts those in front of what each kind of project adds. The
 * lists are built while the module loads, so a constant must stand above the ones that spread it.
 * Order within a list matters too: the last rule that matches a path decides.
 */
import { KELM_OWN } from './own-folders.ts'

/**
 * locksFor locks these even in a project that has marked that it shares everything. The slash at
 * the end limits a rule to folders and what is in them, at any depth: a plain file named .git is
 * not caught.
 */
export const VCS_LOCKS: readonly string[] = ['.git/', '.svn/', '.hg/']

/**
 * Locked unless the project carries the marker. The star needs both dots around it, so
 * .env.*.local catches .env.test.local but not .env.local, which has its own line. None of these
 * may match a template such as .env.example, since a "!" line can't undo a lock.
 */
export const ENV_LOCKS: readonly string[] = [
  '.env',
  '.env.local',
  '.env.*.local',
  '.env.production',
  '.env.development',
  '.env.staging',
  '.envrc',
]

/**
 * Locked along with the environment files. Case is ignored when rules are read, so AuthKey_*
 * catches authkey_1.txt too. A name without wildcards must match whole: id_rsa catches keys/id_rsa
 * but leaves id_rsa.pub alone.
 */
export const KEY_LOCKS: readonly string[] = [
  '.dev.vars',
  '*.dev.vars',
  '*.p12',
  '*.pfx',
  '*.p8',
  'AuthKey_*',
  '*.keystore',
  '*.jks',
  '*.ppk',
  'id_rsa',
  'id_dsa',
  'id_ecdsa',
  'id_ed25519',
]

/** Where programs keep a person's passwords in clear. No preset names them: projects that share one go on doing so. */
export const SIGN_IN_LOCKS: readonly string[] = ['.netrc', '.git-credentials', '.pgpass', '**/.aws/credentials']

/**
 * Kept apart by name because the rules leave it out of what a project's own lines can lock. Locks
 * taken from those lines are judged without any "!" rule, so this one would hold back .env.example
 * for good.
 */
export const ANY_ENV = '.env*'

/**
 * The "!" lines must follow ANY_ENV: .env.example matches .env* first and is then brought back by
 * its own line, while .env.live matches only .env* and stays out. Put before it, they would have
 * no effect.
 */
export const SECRET_AND_VCS: readonly string[] = [
  ...KELM_OWN,
  ...VCS_LOCKS,
  ...ENV_LOCKS,
  ANY_ENV,
  '!.env.example',
  '!.env.sample',
  '!.env.template',
  ...KEY_LOCKS,
]

/** The line by which a project says that it shares keys and environment files too. */
export const NOTHING_MARKER = '#quarn-preset: none'

/**
 * Not locked by default, but a project that lists one of these lines exactly as written here locks
 * it, since lockedRulesOf compares whole lines. "node_modules" without its slash would therefore
 * stay an ordinary rule.
 */
const JUNK: readonly string[] = ['node_modules/', '.DS_Store', 'Thumbs.db', 'desktop.ini', '~$*', '*.tmp']

/** What every preset begins with. */
export const IGNORE_ESSENTIALS: readonly string[] = [...SECRET_AND_VCS, ...JUNK]

/** A never-share list to begin with. A combination of several has no group and shows nothing. */
export type IgnorePreset = {
  id: string
  group?: string
  label: string
  hint: string
  shows?: string[]
  /**
   * Rule lines in the order in which they are to be judged, a later match overruling an earlier
   * one.
   */
  patterns: string[]
}

/** A copy of the presets, free for the caller to change. */
export function ignorePresets(): IgnorePreset[] {
  // The spread alone would leave the caller holding the same patterns array, and a rule pushed to
  // it would then turn up in IGNORE_PRESETS for everyone.
  return IGNORE_PRESETS.map(preset => ({ ...preset, patterns: [...preset.patterns] }))
}

/** The never-share essentials, and the patterns that are not among them. */
export function withEssentials(own: readonly string[]): string[] {
  // A Set keeps the first place of a repeated line, so the essentials stay in front in their own
  // order. With *.tmp and dist/ as own patterns, *.tmp keeps its earlier place and only dist/ is
  // added at the end.
  return [...new Set([...IGNORE_ESSENTIALS, ...own])]
}

/**
 * Must stay below IGNORE_ESSENTIALS, which withEssentials reads as soon as this array is built.
 * The "none" preset goes without the essentials: its one line starts with "#", so rulesOfText
 * drops it and no rule is left, while isNothingMarked still finds it in the raw lines.
 */
export const IGNORE_PRESETS: readonly IgnorePreset[] = [
  {
    id: 'default',
    group: 'General and code',
    label: 'Essentials',
    shows: ['Git folders', 'node_modules', '.env secrets'],
    hint: 'Version control folders, node_modules, system litter and .env secrets. In every preset below too.',
    patterns: withEssentials([]),
  },
  {
    id: 'code',
    group: 'General and code',
    label: 'Code',
    shows: ['Build output', 'Tool caches', 'Logs'],
    hint: 'Build output and tool caches: dist, build, out, target and logs.',
    patterns: withEssentials([
      'dist/',
      'build/',
      'out/',
      'release/',
      'target/',
      '.next/',
      '.zig-cache/',
      'zig-out/',
      '.wrangler/',
      '__pycache__/',
      '.venv/',
      '.claude/',
      '.cache/',
      'coverage/',
      '*.log',
    ]),
  },
  {
    id: 'node',
    group: 'General and code',
    label: 'Node and web',
    shows: ['dist and build', '.next and .nuxt', 'Framework caches'],
    hint: 'Framework builds and caches: Next, Nuxt, Svelte, Vite, Turbo, Parcel.',
    patterns: withEssentials([
      'dist/',
      'build/',
      'out/',
      '.next/',
      '.nuxt/',
      '.output/',
      '.svelte-kit/',
      '.turbo/',
      '.parcel-cache/',
      '.vercel/',
      '.wrangler/',
      '.cache/',
      'coverage/',
      'storybook-static/',
      '*.log',
      '*.tsbuildinfo',
    ]),
  },
  {
    id: 'python',
    group: 'General and code',
    label: 'Python',
    shows: ['Virtual environments', 'Bytecode', 'Test caches'],
    hint: 'Virtual environments, bytecode and tool caches.',
    patterns: withEssentials([
      '__pycache__/',
      '*.pyc',
      '.venv/',
      'venv/',
      '.pytest_cache/',
      '.mypy_cache/',
      '.ruff_cache/',
      '.tox/',
      '.ipynb_checkpoints/',
      '*.egg-info/',
      'build/',
      'dist/',
    ]),
  },
  {
    id: 'dotnet',
    group: 'General and code',
    label: '.NET and Visual Studio',
    shows: ['bin and obj', 'Visual Studio state', 'NuGet packages'],
    hint: "bin and obj, Visual Studio's own state, restored packages.",
    patterns: withEssentials([
      'bin/',
      'obj/',
      '.vs/',
      'packages/',
      '*.user',
      '*.suo',
      '*.VC.db',
      '*.VC.opendb',
      'TestResults/',
    ]),
  },
  {
    id: 'unreal',
    group: 'Games',
    label: 'Unreal Engine',
    shows: ['Binaries', 'DerivedDataCache', 'Intermediate and Saved'],
    hint: "Everything Unreal regenerates, plugins' too. Content, Config, Source and Build travel.",
    patterns: withEssentials([
      'Binaries/',
      'DerivedDataCache/',
      'Intermediate/',
      'Saved/',
      '.vs/',
      '.vscode/',
      '*.sln',
      '*.suo',
      '*.opensdf',
      '*.sdf',
      '*.VC.db',
      '*.VC.opendb',
      '*.pdb',
    ]),
  },
  {
    id: 'unity',
    group: 'Games',
    label: 'Unity',
    shows: ['Library', 'Temp and Logs', 'Builds'],
    hint: 'Library, Temp and Logs are rebuilt from Assets on any machine.',
    patterns: withEssentials([
      'Library/',
      'Temp/',
      'Obj/',
      'Logs/',
      'UserSettings/',
      'MemoryCaptures/',
      'Recordings/',
      'Build/',
      'Builds/',
      '.vs/',
      '.gradle/',
      '*.csproj',
      '*.sln',
      '*.unityproj',
      '*.userprefs',
      '*.pidb',
      '*.booproj',
      '*.svd',
      '*.pdb',
      '*.mdb',
      '*.opendb',
      '*.VC.db',
    ]),
  },
  {
    id: 'godot',
    group: 'Games',
    label: 'Godot',
    shows: ['The .godot cache', 'Imported assets'],
    hint: 'The imported-asset cache Godot rebuilds on open.',
    patterns: withEssentials(['.godot/', '.import/', '*.translation']),
  },
  {
    id: '3d',
    group: 'Film, 3D and engineering',
    label: '3D and animation',
    shows: ['Blender backups', 'Maya swatches', 'Autosaves'],
    hint: 'Blender, Maya and Houdini backups, autosaves and swatches. Caches you render from still travel.',
    patterns: withEssentials([
      '*.blend1',
      '*.blend2',
      '*.blend@',
      'incrementalSave/',
      '.mayaSwatches/',
      '*.swatches',
      'backup/',
      '*.hip.bak',
    ]),
  },
  {
    id: 'video',
    group: 'Film, 3D and engineering',
    label: 'Video editing',
    shows: ['Media caches', 'Audio peak files', 'Auto-saves'],
    hint: 'Premiere, After Effects and Resolve media caches, peaks and auto-saves. Footage and exports travel.',
    patterns: withEssentials([
      'Media Cache Files/',
      'Media Cache/',
      'Peak Files/',
      '*.pek',
      '*.cfa',
      '*.mcdb',
      'Adobe Premiere Pro Auto-Save/',
      'Adobe After Effects Auto-Save/',
      'CacheClip/',
      '.gallery/',
    ]),
  },
  {
    id: 'cad',
    group: 'Film, 3D and engineering',
    label: 'CAD and engineering',
    shows: ['Backup files', 'AutoCAD locks', 'Autosaves'],
    hint: 'SolidWorks, AutoCAD, Inventor, KiCad and FreeCAD locks, backups and autosaves.',
    patterns: withEssentials([
      '*.bak',
      '*.dwl',
      '*.dwl2',
      '*.sv$',
      '*.ac$',
      '_autosave-*',
      '*-backups/',
      'fp-info-cache',
      '*.FCStd1',
      'OldVersions/',
    ]),
  },
  {
    id: 'none',
    group: 'General and code',
    label: 'Nothing',
    hint: "Take everything, keys and .env files included (version control stays out). For a subproject that holds a team's keys; rarely what you want.",
    patterns: [NOTHING_MARKER],
  },
]
