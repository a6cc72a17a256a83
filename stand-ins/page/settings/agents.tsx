/*
 * Shows which AI agents on this computer hear of Velloran and which may use it, with switches for
 * both. One question fetches the state of hooks and servers; each switch makes its call and then
 * asks again, so that it shows what is reported and not what was clicked. Switching the hooks also
 * fills notChanged with the reasons of single agents, and Agents shows these beside their names.
 */
import { signal } from '@preact/signals'
import { frame, velloran } from '../bridge.ts'
import { useAnswer } from '../parts/loading.tsx'
import { Refusal, Unread } from '../parts/notes.tsx'
import { listed } from '../people-names.ts'
import { sentence } from '../reword-refusals.ts'
import { action } from '../state/button-action.ts'
import { Option, Switch } from './option.tsx'

/** What AI agents on this computer hear of Velloran. */
export function Agents() {
  // The two are fetched one after the other and arrive as one answer, so if either call rejects,
  // neither part is shown from it.
  const { answer, failed, again } = useAnswer(
    async () => ({ hooks: await velloran.hooksStatus(), servers: await velloran.mcpClients() }),
    [],
  )
  const { hooks, servers } = answer ?? {}
  // Being installed or present is enough to be listed for the servers; the names for the hooks
  // need present.
  const here = (servers?.clients ?? []).filter(({ installed, present }) => installed || present)
  const agents = hooks?.clients ?? []
  const names = agents.filter(({ present }) => present).map(({ name }) => name)
  const turn = (on: boolean) => turnHooks(on).then(again)
  const lookAgain = () => {
    // The reasons kept from the last switch win over fresh ones below, so they have to go first,
    // or the old text would outlast the new answer.
    notChanged.value = new Map()
    again()
  }
  return (
    <>
      <section>
        <h2>AI agents</h2>
        {failed && <Unread why={failed} again={again} />}
        {hooks && (
          <Switch
            title="Tell them what changed in a project"
            about={
              names.length > 0
                ? `Writes a few lines into the settings of ${listed(names)}.`
                : 'There is no AI agent on this computer.'
            }
            on={!hooks.off}
            busy={turnHooks.busy.value}
            turn={turn}
          />
        )}
        <Refusal of={turnHooks} />
        {agents.map(({ client, name, present, silent, approval, switchedOff }) => {
          // What the last switch ran into comes before what the status tells. An agent that is
          // absent, or has nothing to explain, gets no row.
          const why = notChanged.value.get(client) ?? silent
          if (!present || !why) return null
          // Only the person can change that, in the agent itself.
          const isTheirs = !hooks!.off && (approval === 'pending' || switchedOff)
          // Trying again sends the state that already holds, so with the hooks on it turns them on
          // once more. The name hides the outer again, which lookAgain and turn still use.
          const again = () => (isTheirs ? lookAgain() : turn(!hooks!.off))
          return (
            <Option key={client} title={name} about={sentence(why)}>
              <button type="button" disabled={turnHooks.busy.value} onClick={again}>
                {isTheirs ? 'Look again' : 'Try again'}
              </button>
            </Option>
          )
        })}
      </section>
      {servers && !servers.fault && (
        <section>
          <h2>Let AI agents use Velloran</h2>
          {here.map(({ id, name, ours }) => (
            <Switch
              key={id}
              title={name}
              on={ours}
              busy={chooseServer.busy.value}
              turn={on => chooseServer(id, on).then(again)}
            />
          ))}
          {here.length === 0 && <Option title="No AI agent was found on this computer." />}
          <Refusal of={chooseServer} />
          <Switch
            title="Connect new ones by itself"
            about="Each time Velloran starts."
            on={servers.autoConnect}
            busy={connectNew.busy.value}
            turn={on => connectNew(on).then(again)}
          />
          <Refusal of={connectNew} />
          {frame.platform === 'win32' && (
            <Option title="How they reach Velloran">
              <button type="button" disabled={openConnector.busy.value} onClick={() => openConnector()}>
                Show it
              </button>
            </Option>
          )}
          <Refusal of={openConnector} />
        </section>
      )}
    </>
  )
}

/** Why an agent's own settings could not be changed, as the switch last found. */
const notChanged = signal<ReadonlyMap<string, string>>(new Map())

/**
 * The call can succeed as a whole and still leave out single agents. The answer is passed on for
 * Refusal, the single ones go to notChanged.
 */
const turnHooks = action(async (on: boolean) => {
  const answer = await velloran.hooksSwitch(on)
  const results = answer.ok ? (answer.results ?? []) : []
  const failed = results.filter(({ outcome }) => outcome === 'failed' || outcome === 'skipped')
  // A new map each time drops the reasons of the switch before; a refused call has no results and
  // so empties it.
  notChanged.value = new Map(
    failed.map(({ client, file, note = '' }) => {
      // The file is named once: "is locked" becomes "a.json: is locked", but a note that already
      // has the file in it stays as it is.
      const why = note.includes(file) ? note : `${file}: ${note}`
      return [client, `its settings were not changed: ${why}`]
    }),
  )
  return answer
})
const connectNew = action((on: boolean) => velloran.mcpAutoConnect(on))
const openConnector = action(async () => {
  // Renames success to ok, the field by which a refusal is told from a success here.
  const { success: ok, error } = (await velloran.openConnector()) as { success: boolean; error?: string }
  return { ok, error }
})
const chooseServer = action(async (id: string, on: boolean) => {
  const { added, removed } = await velloran.mcpChoose(on ? { add: [id] } : { remove: [id] })
  const failed = [...added, ...removed].find(({ success }) => !success)
  // Only the first failure is told. Without one the result is undefined.
  return failed && { ok: false, error: failed.error }
})
