import { openClash } from '../state/clash.ts'
import { ClashStage } from './clash-stage.tsx'
import { FileStage } from './file-stage.tsx'

/** The chosen file: before and after, or in two versions. */
export function Stage({ path }: { path: string }) {
  return openClash.value ? <ClashStage key={path} clash={openClash.value} /> : <FileStage path={path} />
}
