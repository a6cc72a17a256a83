import type { Command } from 'commander'
import { threadAuthor } from '../../src/install/agent-names.ts'
import { changeProjectPins, projectPins, saveAt, savesNamed } from '../../src/vault/index.ts'
import type { Pin, PinChange, PinsAnswer } from '../../src/vault/tags/save-pins.ts'
import { answer, shown } from '../answer.ts'
import { inProjectWith, refuseUnfound } from '../project-named.ts'

type Options = { note?: string; remove?: true; replace?: true }

export function pin(command: Command): void {
  command
    .usage('[project] [save...] [options]')
    .argument('[words...]')
    .option('--note <text>', 'why')
    .option('--replace', 'in place of your other pins')
    .option('--remove', 'take the pin off; without a save, every pin of yours')
    .addHelpText(
      'after',
      '\nPins are on this computer only.\n\nExamples:\n  quarn pin                      lists them\n  quarn pin 1 --note "the last good one"',
    )
    .action((words: string[], options: Options) =>
      inProjectWith(words, async asked => {
        const { root, rest } = asked
        if (rest.length === 0 && !options.remove) return tell(root, projectPins(root))
        const { sigs, unknown } = await savesNamed(root, rest)
        if (unknown.length > 0)
          return refuseUnfound(asked, `no save ${unknown.map(shown).join(', ')}: \`quarn log\` lists them`)
        await tell(root, changeProjectPins(root, changeOf(sigs, options)))
      }),
    )
}

function changeOf(sigs: string[], { note, remove, replace }: Options): PinChange {
  const author = threadAuthor()
  const by = author.by
  const who = author.by === 'agent' ? author.agent.name : 'you'
  if (remove) return { op: 'remove', ...(sigs.length > 0 && { sigs }), by, who }
  const pins = sigs.map(sig => ({ sig, ...(note !== undefined && { note }) }))
  return { op: 'add', pins, by, who, ...(replace && { replace }) }
}

/** People know saves by their numbers, which pins do not hold. */
async function tell(root: string, given: PinsAnswer): Promise<void> {
  const numbered = async (pin: Pin) => ({ ...pin, number: (await saveAt(root, pin.sig))?.version })
  const pins = await Promise.all(given.pins.map(numbered))
  answer({ ...given, pins }, () => pinLines(pins))
}

function pinLines(pins: (Pin & { number: number | undefined })[]): string[] {
  if (pins.length === 0) return ['no save is pinned']
  return pins.map(({ sig, number, who, n, note }) => {
    const save = `${(number ? `#${number}` : '').padEnd(5)} ${sig.slice(0, 12)}`
    return `${save}  ${shown(who)}${n === undefined ? '' : ` #${n}`}${note ? `  ${shown(note)}` : ''}`
  })
}
