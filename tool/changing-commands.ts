import type { ChangingName } from './command-list.ts'
import { actionSecrets } from './commands/action-secrets.ts'
import { actions } from './commands/actions.ts'
import { add, unstage } from './commands/add.ts'
import { agents } from './commands/agents.ts'
import { archive } from './commands/archive.ts'
import { auth } from './commands/auth.ts'
import { branch } from './commands/branch.ts'
import { bundle } from './commands/bundle.ts'
import { cache } from './commands/cache.ts'
import { claim, claims } from './commands/claim.ts'
import { clone } from './commands/clone.ts'
import { commit } from './commands/commit.ts'
import { config } from './commands/config.ts'
import { deleteProject } from './commands/delete.ts'
import { disconnect } from './commands/disconnect.ts'
import { forget } from './commands/forget.ts'
import { hooks } from './commands/hooks.ts'
import { ignore } from './commands/ignore.ts'
import { init } from './commands/init.ts'
import { mcp } from './commands/mcp.ts'
import { move } from './commands/move.ts'
import { obliterate } from './commands/obliterate.ts'
import { people } from './commands/people.ts'
import { pin } from './commands/pin.ts'
import { protect } from './commands/protect.ts'
import { pull } from './commands/pull.ts'
import { push } from './commands/push.ts'
import { rename } from './commands/rename.ts'
import { republish } from './commands/republish.ts'
import { resolve } from './commands/resolve.ts'
import { restore } from './commands/restore.ts'
import { runner } from './commands/runner.ts'
import { runs } from './commands/runs.ts'
import { service } from './commands/service.ts'
import { shared } from './commands/shared.ts'
import { since } from './commands/since.ts'
import { sparseCheckout } from './commands/sparse-checkout.ts'
import { start } from './commands/start.ts'
import { subprojects } from './commands/subprojects.ts'
import { swap } from './commands/swap.ts'
import { tag } from './commands/tag.ts'
import { tags } from './commands/tags.ts'
import { thread } from './commands/thread.ts'
import { tidy } from './commands/tidy.ts'
import { visibility } from './commands/visibility.ts'
import { wait } from './commands/wait.ts'
import { watch } from './commands/watch.ts'
import type { Commands } from './run.ts'

/** Every command that changes something, or reads what needs the whole vault. */
export const CHANGING_COMMANDS = {
  'action-secrets': actionSecrets,
  actions,
  add,
  agents,
  archive,
  auth,
  branch,
  bundle,
  cache,
  claim,
  claims,
  clone,
  commit,
  config,
  delete: deleteProject,
  disconnect,
  forget,
  hooks,
  ignore,
  init,
  mcp,
  move,
  obliterate,
  people,
  pin,
  protect,
  pull,
  push,
  rename,
  republish,
  resolve,
  restore,
  runner,
  runs,
  service,
  shared,
  since,
  'sparse-checkout': sparseCheckout,
  start,
  subprojects,
  swap,
  tag,
  tags,
  thread,
  tidy,
  unstage,
  visibility,
  wait,
  watch,
} satisfies Record<ChangingName, Commands[string]>
