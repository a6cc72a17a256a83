/** A command as the help lists it. */
export type ListedCommand = {
  name: string
  does: string
  group: string
  /** It only reads, which a small part of the vault is enough for: `reading.ts` runs it. */
  reads?: true
  /** It goes on until it is stopped, with this first word or with any, so it keeps engines of its own. */
  stays?: true | string
  /** It saves, and is asked for all the time: `saving.ts` runs it. */
  quick?: true
  /** What people type for it who do not know its name. */
  guesses?: string[]
}

const EVERY_DAY = 'Every day:'
const SHARING = 'With others:'
const VERSIONS = 'When versions part:'
const ACTIONS = 'Actions:'
const AGENTS = 'AI agents:'
const COPIES = 'What a copy holds:'
const PROJECTS = 'Projects:'

const LISTED = [
  {
    name: 'start',
    does: 'watches your projects and saves them, until you stop it',
    group: EVERY_DAY,
    stays: true,
  },
  {
    name: 'init',
    does: 'makes a folder a project, with its first save',
    group: EVERY_DAY,
    guesses: ['create', 'new'],
  },
  {
    name: 'list',
    does: 'lists your projects, here and in the cloud',
    group: EVERY_DAY,
    reads: true,
    guesses: ['ls', 'projects'],
  },
  {
    name: 'status',
    does: 'tells where a project stands and what has changed',
    group: EVERY_DAY,
    reads: true,
    guesses: ['st', 'changes'],
  },
  {
    name: 'commit',
    does: 'saves what has changed',
    group: EVERY_DAY,
    guesses: ['save', 'ci'],
    quick: true,
  },
  {
    name: 'add',
    does: 'chooses files for the next save, which then takes only those',
    group: EVERY_DAY,
    quick: true,
  },
  {
    name: 'unstage',
    does: 'takes files off the next save',
    group: EVERY_DAY,
    quick: true,
  },
  {
    name: 'log',
    does: 'lists the saves, newest first',
    group: EVERY_DAY,
    reads: true,
    guesses: ['history', 'blame'],
  },
  {
    name: 'diff',
    does: 'shows what has changed in the files',
    group: EVERY_DAY,
    reads: true,
    guesses: ['compare'],
  },
  {
    name: 'show',
    does: 'writes a file as it was at a save, and lists the files of a project or a link',
    group: EVERY_DAY,
    reads: true,
    guesses: ['cat', 'print'],
  },
  {
    name: 'restore',
    does: 'brings back a file, a folder, an earlier save or a deleted cloud copy',
    group: EVERY_DAY,
    guesses: ['undo', 'revert', 'reset', 'rollback'],
  },
  {
    name: 'push',
    does: 'sends your saves to the cloud; the first time it makes the cloud copy',
    group: SHARING,
    guesses: ['upload', 'send', 'publish'],
  },
  {
    name: 'pull',
    does: 'brings down what others sent',
    group: SHARING,
    guesses: ['get', 'sync', 'fetch', 'update', 'download'],
  },
  {
    name: 'clone',
    does: 'makes a copy of a project of the cloud on this computer',
    group: SHARING,
    guesses: ['copy'],
  },
  {
    name: 'visibility',
    does: 'tells or sets who can open a project',
    group: SHARING,
  },
  {
    name: 'people',
    does: 'lists who can open a project',
    group: SHARING,
    guesses: ['members', 'users'],
  },
  {
    name: 'protect',
    does: 'tells or sets who may push the branch main',
    group: SHARING,
  },
  {
    name: 'thread',
    does: 'reads and writes what your team says about a project and its files',
    group: SHARING,
    guesses: ['talk', 'threads', 'post', 'say', 'comment', 'board'],
  },
  {
    name: 'claim',
    does: 'tells the others what you work on',
    group: SHARING,
    guesses: ['take', 'lock'],
  },
  {
    name: 'claims',
    does: 'lists who works on what',
    group: SHARING,
  },
  {
    name: 'watch',
    does: 'tells what is pushed, posted and tagged, as it happens',
    group: SHARING,
    guesses: ['follow', 'tail'],
  },
  {
    name: 'wait',
    does: 'waits until somebody else writes in a thread',
    group: SHARING,
  },
  {
    name: 'shared',
    does: 'tells whether a file is shared, and why',
    group: SHARING,
  },
  {
    name: 'ignore',
    does: 'leaves a file or folder out of what is shared, and keeps it here',
    group: SHARING,
    guesses: ['unshare', 'exclude', 'untrack'],
  },
  {
    name: 'tag',
    does: 'puts words on files, folders and saves, and takes them off',
    group: SHARING,
    guesses: ['label'],
  },
  {
    name: 'tags',
    does: 'lists the words, and finds files by them',
    group: SHARING,
    guesses: ['labels'],
  },
  {
    name: 'since',
    does: 'tells what has moved in the cloud since you last heard',
    group: SHARING,
    guesses: ['news'],
  },
  {
    name: 'pin',
    does: 'marks saves on this computer',
    group: EVERY_DAY,
    guesses: ['pins', 'bookmark'],
  },
  {
    name: 'auth',
    does: 'signs you in and out',
    group: SHARING,
    guesses: ['login', 'logout', 'signin', 'whoami'],
  },
  {
    name: 'branch',
    does: 'lists, makes, switches, merges and deletes branches',
    group: VERSIONS,
    guesses: ['branches', 'checkout', 'switch', 'merge'],
  },
  {
    name: 'swap',
    does: 'lists the files that are in two versions, and shows the other one',
    group: VERSIONS,
  },
  {
    name: 'resolve',
    does: 'settles a file that two people changed, or a merge that waits',
    group: VERSIONS,
    guesses: ['settle'],
  },
  {
    name: 'actions',
    does: 'lists, checks and starts what a project has run',
    group: ACTIONS,
    guesses: ['action', 'run', 'workflow'],
  },
  {
    name: 'runs',
    does: 'lists the runs of actions, and shows their logs',
    group: ACTIONS,
  },
  {
    name: 'runner',
    does: 'has this machine carry out actions, until you stop it',
    group: ACTIONS,
    stays: 'start',
  },
  {
    name: 'action-secrets',
    does: 'sets the secrets that actions need',
    group: ACTIONS,
    guesses: ['secrets', 'secret'],
  },
  {
    name: 'hooks',
    does: 'has AI agents told what others change, and shows which hear it',
    group: AGENTS,
  },
  {
    name: 'mcp',
    does: 'lets AI agents use Velloran, and shows which can',
    group: AGENTS,
  },
  {
    name: 'agents',
    does: 'lists the AI agents at work on this computer, and what they did',
    group: AGENTS,
    guesses: ['sessions'],
  },
  {
    name: 'sparse-checkout',
    does: 'chooses which files of a project this copy holds',
    group: COPIES,
  },
  {
    name: 'subprojects',
    does: 'fills folders of a project from other projects',
    group: COPIES,
  },
  {
    name: 'archive',
    does: 'downloads the files of one save as a zip or tar file',
    group: COPIES,
  },
  {
    name: 'bundle',
    does: 'writes a project with its history as a file, and reads it back',
    group: COPIES,
  },
  {
    name: 'cache',
    does: 'lists what is set aside on this computer, and frees the space',
    group: COPIES,
  },
  {
    name: 'rename',
    does: 'gives a project another name',
    group: PROJECTS,
  },
  {
    name: 'move',
    does: 'moves a project to another folder',
    group: PROJECTS,
  },
  {
    name: 'forget',
    does: 'takes a project off the list; its folder stays as it is',
    group: PROJECTS,
  },
  {
    name: 'obliterate',
    does: 'erases files from every save, for good',
    group: PROJECTS,
  },
  {
    name: 'tidy',
    does: 'has the vault drop what no save needs any more',
    group: PROJECTS,
  },
  {
    name: 'disconnect',
    does: 'keeps a project here as a local one, without its cloud copy',
    group: PROJECTS,
  },
  {
    name: 'republish',
    does: 'publishes a project again as a new cloud copy',
    group: PROJECTS,
  },
  {
    name: 'delete',
    does: "deletes a project's cloud copy, or the copy on this computer",
    group: PROJECTS,
    guesses: ['remove'],
  },
  {
    name: 'service',
    does: 'starts, stops or tells of what sends and hears news while no terminal is open',
    group: PROJECTS,
    stays: 'run',
    guesses: ['daemon'],
  },
  {
    name: 'config',
    does: 'reads and changes settings',
    group: PROJECTS,
    guesses: ['settings'],
  },
] as const satisfies readonly ListedCommand[]

type Listed = (typeof LISTED)[number]
/** The names of those that only read, which `reading.ts` runs. */
export type ReadingName = Extract<Listed, { reads: true }>['name']
/** The names of all others, which `changing-commands.ts` must know. */
export type ChangingName = Exclude<Listed['name'], ReadingName>
/** The names of those among them that are asked for all the time: `saving.ts` runs them where no service does. */
export type SavingName = Extract<Listed, { quick: true }>['name']

export const COMMANDS: readonly ListedCommand[] = LISTED

/** What the person typed after the tool's name. Login entries and hooks put "share" before a command; messages leave it out. */
export function wordsAsked(): string[] {
  const [first, second = '', ...more] = process.argv.slice(2)
  const isBefore = first === 'share' && (second === 'hook' || COMMANDS.some(({ name }) => name === second))
  return isBefore ? [second, ...more] : process.argv.slice(2)
}
