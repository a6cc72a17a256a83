import type { Route } from '../http/routes.ts'
import { addresses } from './addresses.ts'
import { placement } from './placement.ts'
import { tokenMinting } from './token-minting.ts'

/** Every route, one file for each group. */
export const ROUTES: Route[] = [...addresses, ...tokenMinting, ...placement]
