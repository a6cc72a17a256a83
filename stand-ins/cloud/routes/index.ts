import type { Route } from '../http/routes.ts'
import { account } from './account.ts'
import { accountNames } from './account-names.ts'
import { addresses } from './addresses.ts'
import { appPage } from './app-page.ts'
import { board } from './board.ts'
import { branches } from './branches.ts'
import { claims } from './claims.ts'
import { cleanups } from './cleanups.ts'
import { clientFloor } from './client-floor.ts'
import { deleting } from './deleting.ts'
import { interfaces } from './interfaces.ts'
import { placement } from './placement.ts'
import { projectAccess } from './project-access.ts'
import { projectList } from './project-list.ts'
import { runners } from './runners.ts'
import { runs } from './runs.ts'
import { saves } from './saves.ts'
import { secrets } from './secrets.ts'
import { shareArchive } from './share-archive.ts'
import { shareLink } from './share-link.ts'
import { sharePage } from './share-page.ts'
import { signIn } from './sign-in.ts'
import { signInPage } from './sign-in-page.ts'
import { signedFiles } from './signed-files.ts'
import { sizes } from './sizes.ts'
import { tags } from './tags.ts'
import { teams } from './teams.ts'
import { tokenMinting } from './token-minting.ts'
import { usage } from './usage.ts'
import { vaultRoot } from './vault-root.ts'

/** Every route, one file for each group. */
export const ROUTES: Route[] = [
  // site and API
  ...clientFloor,
  ...interfaces,
  ...appPage,
  ...signIn,
  ...signInPage,
  ...account,
  ...accountNames,
  ...projectAccess,
  ...projectList,
  ...placement,
  ...teams,
  ...signedFiles,
  ...secrets,
  ...runners,
  // hub
  ...tokenMinting,
  ...usage,
  ...deleting,
  // share site
  ...addresses,
  ...sharePage,
  ...shareLink,
  ...shareArchive,
  // vault
  ...vaultRoot,
  ...branches,
  ...saves,
  ...sizes,
  ...tags,
  ...claims,
  ...runs,
  ...cleanups,
  ...board,
]
