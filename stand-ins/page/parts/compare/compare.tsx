/*
 * Reads the versions of a file and picks a view by what they turn out to contain. `Compare` waits
 * for the contents, tells `comparing` which ways of comparing apply, and hands over to `Two` when
 * both sides exist or to `One` when a single one does. For PDFs that view becomes the children of
 * `PdfPages`, which fall in when the pages can't be drawn. While newer versions are being read,
 * the previous answer can stay on screen.
 */
import { useEffect, useState } from 'preact/hooks'
import { Icon } from '../../icons/icon.tsx'
import { nameOf } from '../../paths.ts'
import { openVersion } from '../../state/open-in-program.ts'
import { file } from '../../state/place.ts'
import { type Content, contentOf, NOT_THERE } from '../../state/version-content.ts'
import { Ghosts, later, useAnswer } from '../loading.tsx'
import { Unread } from '../notes.tsx'
import { comparing, type Hue, type Side, SideName } from './compare-ways.tsx'
import { Film } from './film.tsx'
import { PictureSide, Pictures } from './pictures.tsx'
import { LongText, Texts } from './texts.tsx'

type Given = {
  earlier?: Side | undefined
  later?: Side | undefined
  /** Changes when the file on the disk may have. */
  stamp?: unknown
}

/** A file before and after, each as what it is. A side that is missing did not exist. */
export function Compare({ stamp, ...sides }: Given) {
  // As a string, equal versions in new objects do not cause another reading; `stamp` forces one
  // when the versions are the same but the disk may differ.
  const versions = JSON.stringify([sides.earlier?.of, sides.later?.of])
  const { answer, failed, slow, again } = useAnswer(async () => {
    // Both are read at once, and a missing side stays undefined. If either reading fails, the
    // whole answer fails.
    const [one, other] = await Promise.all([sides.earlier, sides.later].map(side => side && contentOf(side.of)))
    // The answer carries the sides it was read for, so that an old one can be recognised and named
    // rightly below.
    return { one, other, versions, sides }
  }, [versions, stamp])
  const kind = answer?.one && answer.other && kindOf(answer.one, answer.other)
  // The signal is shared, so it is cleared on leaving; otherwise the ways to compare would be
  // offered with nothing to compare.
  useEffect(() => {
    comparing.value = kind
    return () => {
      comparing.value = undefined
    }
  }, [kind])

  // Where that matters, it is told in its place.
  if (failed === NOT_THERE) return <div class="grow" />
  if (failed) return <Unread why={failed} again={again} />
  // Another file's text would soon be taken for that of this one.
  const isAnother = answer && pathIn(answer.sides) !== pathIn(sides)
  // An older answer for the same file stays until the next is ready; one for another file gives
  // way once the reading is slow.
  if (!answer || (slow && isAnother)) return slow ? <Ghosts /> : <div class="grow" />
  const { one, other } = answer
  // Those that are still seen keep their names until the next ones are read.
  const { earlier, later } = answer.versions === versions ? sides : answer.sides
  const content = one ?? other
  const side = one ? earlier : later
  if (!content || !side) return null
  const shown =
    one && other && earlier && later ? (
      <Two {...{ one, other, earlier, later }} />
    ) : (
      <One content={content} side={side} hue={one ? 'then' : 'now'} />
    )
  // A PDF on one side and something else on the other can't be paged together, so they keep the
  // plain view.
  if (content.kind !== 'pdf' || (other && other.kind !== 'pdf')) return shown
  return (
    <PdfPages key={side.of.path} earlier={one && pagesOf(one, earlier)} later={other && pagesOf(other, later)}>
      {shown}
    </PdfPages>
  )
}

/**
 * Takes the later side's path, or the earlier one's if there is no later side.
 */
const pathIn = ({ earlier, later = earlier }: Given) => later?.of.path

const pagesOf = (content: Content, side: Side | undefined) =>
  content.kind === 'pdf' && side ? { address: content.src, side } : undefined
const PdfPages = later(async () => (await import('../../loaded-later.ts')).PdfPages)

/** Versions of a clash lie in files with names of their own. */
const calledHere = ({ of }: Side) => nameOf(file.value ?? of.path)

/**
 * PDFs count as pictures because their pages are compared as such. Other pairs, such as two films
 * or a text and a picture, have no ways to choose from.
 */
function kindOf(one: Content, other: Content): 'pictures' | 'texts' | undefined {
  if (one.kind === other.kind && (one.kind === 'picture' || one.kind === 'pdf')) return 'pictures'
  return one.kind === 'text' && other.kind === 'text' ? 'texts' : undefined
}

function Two({ one, other, earlier, later }: { one: Content; other: Content; earlier: Side; later: Side }) {
  const name = calledHere(later)
  if (one.kind === 'picture' && other.kind === 'picture') {
    return <Pictures earlier={{ src: one.src, side: earlier, name }} later={{ src: other.src, side: later, name }} />
  }
  if (one.kind === 'text' && other.kind === 'text') {
    return <Texts path={later.of.path} earlier={one.text} later={other.text} sides={{ earlier, later }} />
  }
  // Reached by pairs of different kinds, by films, and by PDFs whose pages could not be drawn.
  return (
    <div class="two">
      <One content={one} side={earlier} hue="then" />
      <One content={other} side={later} hue="now" />
    </div>
  )
}

function One({ content, side, hue }: { content: Content; side: Side; hue: Hue }) {
  const name = calledHere(side)
  // Holds the address that failed and not just a flag, so a film with another address is tried
  // afresh. After a failure the view below offers to open the file instead.
  const [unplayed, setUnplayed] = useState<string>()
  if (content.kind === 'picture') {
    return <PictureSide src={content.src} side={side} name={name} hue={hue} />
  }
  if (content.kind === 'film' && content.src !== unplayed) {
    return <Film src={content.src} side={side} name={name} hue={hue} onError={() => setUnplayed(content.src)} />
  }
  return (
    <div class="side">
      <SideName side={side} hue={hue} />
      {content.kind === 'text' ? (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, and the keyboard must reach it
        <article class="doc view plain" tabIndex={0} aria-label={name}>
          <LongText text={content.text} />
        </article>
      ) : (
        <div class="view closed">
          {content.kind === 'other' && content.src ? <img src={content.src} alt="" /> : <Icon name="file" />}
          <p>Its own program shows what is in it.</p>
          <button type="button" onClick={() => openVersion(side.of, content.place)}>
            Open
          </button>
        </div>
      )}
    </div>
  )
}
