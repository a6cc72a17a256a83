import type { Command } from 'commander'
import type { HookRow, HookStatusRow, HooksDone } from '../../src/vault/agents/hooks.ts'
import { whySilent } from '../../src/vault/agents/why-silent.ts'
import { hooksInfo, hooksSwitch, serviceStatus, setNewsFirst } from '../../src/vault/index.ts'
import { traitsById } from '../../src/vault/plovertack/harness.ts'
import { answer, refuseCall, shown } from '../answer.ts'

export function hooks(command: Command): void {
  command
    .usage('[on|off|status|first] [options]')
    .argument('[action]', '', 'status')
    .argument('[order]')
    .addHelpText(
      'after',
      `
AI agents then hear what others change in your projects, and others hear which files your agents work on. For that,
each agent's own settings get a few lines of Velloran's, which \`quarn hooks off\` takes out again.

Examples:
  quarn hooks on
  quarn hooks first editing,author:Ann    which posts agents hear first; \`none\` takes it back`,
    )
    .action(async (action: string, order?: string) => {
      if (action !== 'first' && order !== undefined)
        return refuseCall(`the hooks are for all agents at once, without ${shown(order)}`)
      const { running } = await serviceStatus()
      const lines = (done: HooksDone) => [...failures(done), ...statusLines(done, running)]
      if (action === 'status') return answer(hooksInfo(), lines)
      if (action === 'on' || action === 'off') return answer(hooksSwitch(action === 'on', process.argv[1]!), lines)
      if (action === 'first') return first(order)
      refuseCall(`on, off, status or first? Not ${shown(action)}`)
    })
}

function first(order: string | undefined): void {
  if (!order) refuseCall('what is to come first? editing, branch or author:<name>, with commas; or none')
  else tellFirst(order)
}

function tellFirst(order: string): void {
  answer(setNewsFirst(order === 'none' ? null : order), ({ first, scope }) => {
    const whose = scope === 'session' ? 'this session' : 'every agent on this computer'
    return first?.length ? `${whose} hears first: ${first.join(', ')}` : `${whose} hears the news in their own order`
  })
}

function failures({ results = [] }: HooksDone): string[] {
  return results
    .filter(({ outcome }) => outcome === 'failed' || outcome === 'skipped')
    .map(({ name, file, note = '' }: HookRow) => {
      const where = note.includes(file) ? '' : `${shown(file)}: `
      return `${name} was not changed: ${where}${note}`
    })
}

function statusLines({ off, clients }: HooksDone, running: boolean): string[] {
  const here = clients.filter(({ present }) => present)
  const width = Math.max(...here.map(({ name }) => name.length))
  return [
    ...(off ? ['the hooks are off: `quarn hooks on` has AI agents told what others change'] : []),
    ...here.map(row => `${row.name.padEnd(width)}  ${stateOf(row, off)}`),
    ...(here.length === 0 ? ['none of the AI agents that take hooks is on this computer'] : []),
    ...(!running && here.some(({ installed }) => installed)
      ? ['no service runs, so they hear only what moved before they start: `quarn service start`']
      : []),
  ]
}

function stateOf(row: HookStatusRow, off: boolean): string {
  const { client, installed, file } = row
  if (off) return installed ? `hears nothing; Velloran's lines are still in ${shown(file)}` : 'hears nothing'
  const silent = whySilent(row)
  if (silent) return silent
  const hears = traitsById(client)?.carries.length !== 0
  return `${hears ? 'hears the news' : 'takes no news, but others hear what it works on'}, by ${shown(file)}`
}
