import { Icon, type IconName } from '../icons/icon.tsx'

export type Way<Name extends string = string> = { way: Name; label: string; icon?: IconName }

type Given<Name extends string> = {
  name: string
  of: readonly Way<Name>[]
  chosen: Name
  choose(way: Name): void
  class?: string
}

/** One of a few, side by side. */
export function Pick<Name extends string>({ name, of, chosen, choose, class: more = '' }: Given<Name>) {
  return (
    <div class={`pick ${more}`} role="radiogroup" aria-label={name}>
      {of.map(({ way, label, icon }) => (
        <label key={way} title={label} onPointerUp={letGo}>
          <input type="radio" name={name} checked={chosen === way} onChange={() => choose(way)} />
          {icon && <Icon name={icon} />}
          <span class={icon ? 'wide' : 'cut'}>{label}</span>
        </label>
      ))}
    </div>
  )
}

/** Whoever chose with the mouse goes on through the saves with the arrows, and not through these. */
function letGo({ currentTarget }: { currentTarget: HTMLElement }): void {
  const chosen = currentTarget.querySelector('input')
  // By then somebody quick may be in another field.
  setTimeout(() => chosen?.blur())
}
