import type { Command } from 'commander'

/** A command as the help lists it; its code is loaded when it is asked for. */
export type ListedCommand = {
  name: string
  does: string
  group: string
  /** It only reads, which needs a small part of the vault. */
  reads?: true
  /** It goes on until it is stopped, so it keeps engines of its own. */
  stays?: true
  load(): Promise<(command: Command) => void>
}

const EVERY_DAY = 'Every day:'
const SHARING = 'With others:'
const VERSIONS = 'When versions part:'
const COPIES = 'What a copy holds:'
const PROJECTS = 'Projects:'

export const COMMANDS: ListedCommand[] = [
  {
    name: 'start',
    does: 'watches your projects and saves them, until you stop it',
    group: EVERY_DAY,
    stays: true,
    load: async () => (await import('./commands/start.ts')).start,
  },
  {
    name: 'init',
    does: 'makes a folder a project, with its first save',
    group: EVERY_DAY,
    load: async () => (await import('./commands/init.ts')).init,
  },
  {
    name: 'list',
    does: 'lists your projects, here and in the cloud',
    group: EVERY_DAY,
    reads: true,
    load: async () => (await import('./commands/list.ts')).list,
  },
  {
    name: 'status',
    does: 'tells where a project stands and what has changed',
    group: EVERY_DAY,
    reads: true,
    load: async () => (await import('./commands/status.ts')).status,
  },
  {
    name: 'commit',
    does: 'saves what has changed',
    group: EVERY_DAY,
    load: async () => (await import('./commands/commit.ts')).commit,
  },
  {
    name: 'add',
    does: 'chooses files for the next save, which then takes only those',
    group: EVERY_DAY,
    load: async () => (await import('./commands/stage.ts')).add,
  },
  {
    name: 'unstage',
    does: 'takes files off the next save',
    group: EVERY_DAY,
    load: async () => (await import('./commands/stage.ts')).unstage,
  },
  {
    name: 'log',
    does: 'lists the saves, newest first',
    group: EVERY_DAY,
    reads: true,
    load: async () => (await import('./commands/log.ts')).log,
  },
  {
    name: 'diff',
    does: 'shows what has changed in the files',
    group: EVERY_DAY,
    reads: true,
    load: async () => (await import('./commands/diff.ts')).diff,
  },
  {
    name: 'show',
    does: 'writes a file as it was at a save',
    group: EVERY_DAY,
    reads: true,
    load: async () => (await import('./commands/show.ts')).show,
  },
  {
    name: 'push',
    does: 'sends your saves to the cloud; the first time it makes the cloud copy',
    group: SHARING,
    load: async () => (await import('./commands/push.ts')).push,
  },
  {
    name: 'pull',
    does: 'brings down what others sent',
    group: SHARING,
    load: async () => (await import('./commands/pull.ts')).pull,
  },
  {
    name: 'clone',
    does: 'makes a copy of a project of the cloud on this computer',
    group: SHARING,
    load: async () => (await import('./commands/clone.ts')).clone,
  },
  {
    name: 'visibility',
    does: 'tells or sets who can open a project',
    group: SHARING,
    load: async () => (await import('./commands/visibility.ts')).visibility,
  },
  {
    name: 'auth',
    does: 'signs you in and out',
    group: SHARING,
    load: async () => (await import('./commands/auth.ts')).auth,
  },
  {
    name: 'branch',
    does: 'lists, makes, switches, merges and deletes branches',
    group: VERSIONS,
    load: async () => (await import('./commands/branch.ts')).branch,
  },
  {
    name: 'swap',
    does: 'lists the files that are in two versions, and shows the other one',
    group: VERSIONS,
    load: async () => (await import('./commands/swap.ts')).swap,
  },
  {
    name: 'resolve',
    does: 'settles a file that two people changed, or a merge that waits',
    group: VERSIONS,
    load: async () => (await import('./commands/resolve.ts')).resolve,
  },
  {
    name: 'sparse-checkout',
    does: 'chooses which files of a project this copy holds',
    group: COPIES,
    load: async () => (await import('./commands/sparse-checkout.ts')).sparseCheckout,
  },
  {
    name: 'subprojects',
    does: 'fills folders of a project from other projects',
    group: COPIES,
    load: async () => (await import('./commands/subprojects.ts')).subprojects,
  },
  {
    name: 'archive',
    does: 'downloads the files of one save as a zip or tar file',
    group: COPIES,
    load: async () => (await import('./commands/archive.ts')).archive,
  },
  {
    name: 'bundle',
    does: 'writes a project with its history as a file, and reads it back',
    group: COPIES,
    load: async () => (await import('./commands/bundle.ts')).bundle,
  },
  {
    name: 'cache',
    does: 'lists what is set aside on this computer, and frees the space',
    group: COPIES,
    load: async () => (await import('./commands/cache.ts')).cache,
  },
  {
    name: 'disconnect',
    does: 'keeps a project here as a local one, without its cloud copy',
    group: PROJECTS,
    load: async () => (await import('./commands/disconnect.ts')).disconnect,
  },
  {
    name: 'republish',
    does: 'publishes a project again as a new cloud copy',
    group: PROJECTS,
    load: async () => (await import('./commands/republish.ts')).republish,
  },
  {
    name: 'delete',
    does: "deletes a project's cloud copy, or the copy on this computer",
    group: PROJECTS,
    load: async () => (await import('./commands/delete.ts')).deleteProject,
  },
  {
    name: 'config',
    does: 'reads and changes settings',
    group: PROJECTS,
    load: async () => (await import('./commands/config.ts')).config,
  },
]
