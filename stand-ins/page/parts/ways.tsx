/*
 * Keeps how two versions are compared, one choice for pictures and one for texts, and draws the
 * buttons to change it. The signal comparing decides which of the two both Ways and nextWay work
 * on; while it is undefined, neither does anything.
 */
import { type Signal, signal } from '@preact/signals'
import { Icon, type IconName } from './icon.tsx'

/**
 * The way is what the signal holds, the label what is read.
 */
type Way = { way: string; label: string; icon?: IconName }

/**
 * The order is that of the buttons and of the turns in nextWay.
 */
const PICTURES: Way[] = [
  { way: 'side', label: 'Side by side', icon: 'side' },
  { way: 'over', label: 'Over', icon: 'over' },
  { way: 'fade', label: 'Fade', icon: 'fade' },
]
const TEXTS: Way[] = [
  { way: 'side', label: 'Side by side' },
  { way: 'one', label: 'In one' },
]

/** How two versions are compared. */
export const pictureWay = signal('side')
export const textWay = signal('side')
/** What the stage compares now. */
export const comparing = signal<'pictures' | 'texts' | undefined>()

export function nextWay(): void {
  if (comparing.value === 'pictures') turn(pictureWay, PICTURES)
  if (comparing.value === 'texts') turn(textWay, TEXTS)
}

function turn(way: Signal<string>, ways: Way[]): void {
  // From "fade", at 2 of 3, it goes to (2 + 1) % 3 = 0, "side". An unknown way is found at -1 and
  // so also leads to the first.
  way.value = ways[(ways.findIndex(one => one.way === way.value) + 1) % ways.length]!.way
}

export function Ways() {
  if (comparing.value === 'pictures') return <Pick name="Compare" of={PICTURES} chosen={pictureWay} />
  if (comparing.value === 'texts') return <Pick name="Compare" of={TEXTS} chosen={textWay} class="wide" />
  return null
}

/** Whoever chose with the mouse goes on through the saves with the arrows, and not through these. */
export const letGo = () => setTimeout(() => (document.activeElement as HTMLElement | null)?.blur())

/**
 * The name also groups the radio buttons, so two of these in the same form or page need different
 * names.
 */
type Given = { name: string; of: Way[]; chosen: Signal<string>; class?: string }

/** One of a few, side by side. */
export function Pick({ name, of, chosen, class: more = '' }: Given) {
  return (
    <div class={`pick ${more}`} role="radiogroup" aria-label={name}>
      {of.map(({ way, label, icon }) => (
        <label key={way} title={label} onPointerUp={letGo}>
          <input type="radio" name={name} checked={chosen.value === way} onChange={() => (chosen.value = way)} />
          {icon && <Icon name={icon} />}
          <span class={icon ? 'wide' : 'cut'}>{label}</span>
        </label>
      ))}
    </div>
  )
}
