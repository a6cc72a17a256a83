import { type Refused, refused } from '../../base/refused.ts'
import { tagsRoot } from '../projects/hosted-project.ts'
import { normalTag } from '../rules/tag-word.ts'
import { setTags } from './put-tags.ts'
import { readCopy } from './tag-copy.ts'
import { tagIO } from './tag-link.ts'
import type { ColourTarget } from './tag-records.ts'
import { colourOf } from './tags-in-history.ts'

/** Gives a word, or a parent word, its colour; null takes it away. */
export async function projectTagColour(
  folder: string,
  named: ColourTarget,
  colour: string | null,
): Promise<{ ok: true; colour: string | null } | Refused> {
  const project = tagsRoot(folder)
  if (!project.ok) return project
  const target = 'tag' in named ? { tag: normalTag(named.tag) } : { parent: normalTag(named.parent) }
  const wanted = colour === null ? null : hexColour(colour)
  if (wanted === undefined) return refused(`"${colour}" is not a colour: #rrggbb (like #22c55e), or none`)
  const before = wanted === null ? colourNow(project.root, target) : undefined
  if (wanted === null && !before) return { ok: true, colour: null }
  const io = tagIO(project.root, project.id)
  const answer = wanted
    ? await setTags(io, [], [], [], null, { set: [`colour:${wanted}`], colour: target })
    : await setTags(io, [], [], [`colour:${before}`], null, { colour: target })
  return answer.ok ? { ok: true, colour: wanted } : answer
}

function hexColour(text: string): string | undefined {
  const typed = text.trim().toLowerCase()
  const colour = /^[0-9a-f]{6}$/.test(typed) ? `#${typed}` : typed
  return /^#[0-9a-f]{6}$/.test(colour) ? colour : undefined
}

function colourNow(root: string, target: ColourTarget): string | undefined {
  const colours = readCopy(root)?.colours
  if (!colours) return undefined
  return 'tag' in target ? colourOf(colours.tag, target.tag) : colourOf(colours.parent, target.parent)
}
