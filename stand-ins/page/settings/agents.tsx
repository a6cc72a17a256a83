import { velloran } from '../bridge.ts'
import { useAnswer } from '../parts/loading.tsx'
import { Refusal, Unread } from '../parts/notes.tsx'
import { listed } from '../people-names.ts'
import { action } from '../state/button-action.ts'
import { Option, Switch } from './option.tsx'

/** What AI agents on this computer hear of Velloran. */
export function Agents() {
  const { answer, failed, again } = useAnswer(
    async () => ({ hooks: await velloran.hooksStatus(), servers: await velloran.mcpClients() }),
    [],
  )
  const { hooks, servers } = answer ?? {}
  const here = (servers?.clients ?? []).filter(({ installed, present }) => installed || present)
  const agents = hooks?.clients ?? []
  const names = agents.filter(({ present }) => present).map(({ name }) => name)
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
                : 'There is none on this computer.'
            }
            on={!hooks.off}
            busy={turnHooks.busy.value}
            turn={on => turnHooks(on).then(again)}
          />
        )}
        <Refusal of={turnHooks} />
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
        </section>
      )}
    </>
  )
}

const turnHooks = action((on: boolean) => velloran.hooksSwitch(on))
const chooseServer = action((id: string, on: boolean) => velloran.mcpChoose(on ? { add: [id] } : { remove: [id] }))
