import { openClash } from '../state/clash.ts'
import { BeforeAndAfter } from './before-and-after.tsx'
import { TwoVersions } from './clash.tsx'

/** The chosen file: before and after, or in two versions. */
export function ChosenFile({ path }: { path: string }) {
  return openClash.value ? <TwoVersions key={path} clash={openClash.value} /> : <BeforeAndAfter path={path} />
}
