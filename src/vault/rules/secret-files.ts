/*
 * Gathers the glob rules for version-control folders, environment files and key files into one
 * ordered list that begins with the engine's own folders.
 */
import { KELM_OWN } from './own-folders.ts'

export const VCS_LOCKS: readonly string[] = ['.git/', '.svn/', '.hg/']

export const ENV_LOCKS: readonly string[] = [
  '.env',
  '.env.local',
  '.env.*.local',
  '.env.production',
  '.env.development',
  '.env.staging',
  '.envrc',
]

export const KEY_LOCKS: readonly string[] = [
  '.dev.vars',
  '*.dev.vars',
  '*.p12',
  '*.pfx',
  '*.p8',
  'AuthKey_*',
  '*.keystore',
  '*.jks',
  '*.ppk',
  'id_rsa',
  'id_dsa',
  'id_ecdsa',
  'id_ed25519',
]

export const ANY_ENV = '.env*'

/**
 * Order matters where the last match decides, as in lastRuleTest: `.env*` catches `.env.example`,
 * and the later `!` line lets it back in.
 */
export const SECRET_AND_VCS: readonly string[] = [
  ...KELM_OWN,
  ...VCS_LOCKS,
  ...ENV_LOCKS,
  ANY_ENV,
  '!.env.example',
  '!.env.sample',
  '!.env.template',
  ...KEY_LOCKS,
]

/** The line by which a project says that it shares keys and environment files too. */
export const NOTHING_MARKER = '#quarn-preset: none'
