import { computed, signal } from '@preact/signals'
import { velloran } from '../bridge.ts'
import { refreshMe } from '../people-names.ts'
import { action } from './button-action.ts'
import { refreshProjects } from './projects.ts'

type Account = Awaited<ReturnType<typeof velloran.shareAuthStatus>>

/** Who is signed in; undefined until it was asked. */
export const account = signal<Account | undefined>()
/** The second proof that a sign-in waits for. */
export const secondProof = signal<{ email?: string; error?: string } | undefined>()
export const sendProof = action((code: string) => velloran.shareAuthTwoFactorSubmit(code))

/** What is done with the end of the sign-in that runs. */
let ended: ((signedIn: boolean) => void) | undefined

/** Set while the person uses the cloud on somebody else's computer, to which they were invited. */
export const isGuest = computed(() => !!account.value && 'isGuest' in account.value)
/** Both end with Velloran starting again at the other cloud. */
export const joinCloud = action((key: string) => velloran.shareAuthJoin(key))
export const leaveCloud = action(() => velloran.shareAuthLeave())

export async function refreshAccount(): Promise<void> {
  account.value = await velloran.shareAuthStatus().catch(() => undefined)
}

/** Opens the sign-in in the person's browser and waits for its end. */
export const browserSignIn = action(async () => {
  const answer = await velloran.shareAuthBrowser({})
  secondProof.value = undefined
  await refreshAccount()
  if (answer.ok) finish(true)
  else if ('code' in answer && answer.code === 'not_confirmed') finish(false)
  else if (answer.error.startsWith('no program')) return { ok: false, error: 'your browser could not be opened' }
  return answer
})

/** Whether the sign-in is shown over everything else. */
export const isSigningIn = signal(false)

/** Signs in first; answers whether that happened. */
export function signIn(): Promise<boolean> {
  isSigningIn.value = true
  void browserSignIn()
  return new Promise(resolve => {
    ended = resolve
  })
}

export function finish(signedIn: boolean): void {
  if (!signedIn) void velloran.shareAuthBrowserCancel()
  else void Promise.all([refreshMe(), refreshProjects()])
  isSigningIn.value = false
  browserSignIn.forget()
  ended?.(signedIn)
  ended = undefined
}

/** Asks the cloud about the account. Its refusals have their word in `error` and their sentence in `message`. */
export async function accountApi<Told extends object = object>(path: string, request: Request = {}) {
  const { message, error: code, ...told } = (await velloran.vaultAccountApi(path, request)) as Refusal & Partial<Told>
  return { ...told, error: message, code }
}

type Request = { method?: string; body?: unknown }
type Refusal = { ok?: boolean; error?: string; message?: string }
