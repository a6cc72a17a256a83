/*
 * Writes a plugin folder per mark for Goose, with the hooks in one file and a manifest beside
 * their folder. The path helpers build on each other from the root down, so install, remove and
 * the check for presence reach the same places from the same mark.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { appData, type HarnessContext, inHome } from '../../../install/agents/agent.ts'
import { lineFor } from '../command-line.ts'
import { type Harness, markName, markOf, traitsOf } from '../harness.ts'
import { timeoutFor } from '../hook-time-limits.ts'
import { ownFileInstall, ownFileRemove } from '../own-file.ts'
import { holdsMark } from './claude-shaped.ts'

const traits = traitsOf('goose')
/**
 * An empty variable counts as unset here, so the home folder is used.
 */
const root = (context: HarnessContext) => context.env.GOOSE_PATH_ROOT || context.home
const plugins = (context: HarnessContext) => join(root(context), '.agents', 'plugins')
const plugin = (context: HarnessContext, mark: string) => join(plugins(context), markName(mark))
const file = (context: HarnessContext, mark: string) => join(plugin(context, mark), 'hooks', 'hooks.json')
const manifest = (context: HarnessContext, mark: string) => join(plugin(context, mark), 'plugin.json')

/** Goose takes hooks from plugins, and ours is one that holds nothing else. */
export const goose: Harness = {
  ...traits,
  file,
  // One of these folders is enough. The last follows GOOSE_PATH_ROOT.
  present: context =>
    [inHome(context, '.config', 'goose'), join(appData(context), 'Block', 'goose'), plugins(context)].some(existsSync),
  install: (context, target) => {
    const mark = markOf(target)
    const hooks = Object.fromEntries(
      traits.events.map(event => {
        const command = lineFor(target, traits.id, event.theirs, context, traits.windowsShell)
        // Each event gets one group with one handler and no matcher, tool events included.
        return [event.theirs, [{ hooks: [{ type: 'command', command, timeout: timeoutFor(target, event) }] }]]
      }),
    )
    // The mark belongs in this text, as the manifest is what remove passes on as `proof`.
    const description = `Hooks written by PloverTack (${mark})`
    const about = { name: markName(mark), version: '1.0.0', description }
    const companions = [{ file: manifest(context, mark), body: about }]
    return ownFileInstall(file(context, mark), { hooks }, { ...traits, mark, companions })
  },
  remove: (context, { mark }) => {
    const places = { file: file(context, mark), proof: manifest(context, mark), root: root(context) }
    // The target is the whole plugin folder, not just the hooks file, so the manifest goes with
    // it.
    return ownFileRemove(plugin(context, mark), { ...traits, mark, ...places })
  },
  installed: (context, { mark }) => holdsMark(file(context, mark), mark),
}
