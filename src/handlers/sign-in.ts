/*
 * Answers the page's requests to sign in, switch, forget or change accounts, by way of a sign-in
 * module that is loaded at each call and may lack functions. Two variables are shared by the whole
 * process: the browser sign-in under way and the prompt that waits for a two-factor code. In both
 * a newer attempt ends the older, and the older one's cleanup compares identities before it clears
 * anything. Handlers that would replace the current account return a question with the action
 * still uncalled. Once the stored login has changed, the vault's cached token has to be dropped.
 */
import { existsSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { eventList } from '../base/event-list.ts'
import { plainLine } from '../base/plain-text.ts'
import type { Question } from '../base/question.ts'
import { type Refused, refused } from '../base/refused.ts'
import type { TakenBy } from '../channels/marks.ts'
import type { signInChannels } from '../channels/sign-in.ts'
import type { HandlersOf } from '../channels/table.ts'
import { joinedFile } from '../install/local-cloud-address.ts'
import { clearVaultJwt } from '../vault/cloud/vault-tokens.ts'
import { accountSummary } from '../vault/index.ts'
import { accountChange, askAccount } from './account-requests.ts'
import type { OnTwoFactor, SignedIn, SignInModule } from './sign-in-module.ts'
import { unasked } from './wrap-handlers.ts'

/** How long the list of logins waits to learn whether the current one still counts. */
const LOGIN_CHECK_MS = 3000
const NO_SHELF = refused(
  "Restart the app to use several accounts: this build's sign-in module is older than the shelf.",
)

type SignInNeeds = {
  /** Runs a command of the tool, with a line that is typed. */
  quarn(command: string[], typed?: string): Promise<{ ok: true } | Refused>
  /**
   * The result is partial, so callers name what they need through withModule or use optional
   * calls.
   */
  module(): Promise<Partial<SignInModule>>
  openInBrowser(address: string): Promise<unknown>
  /** Brings the application before the browser, and says whether that worked. */
  comeForward(): Promise<'front' | 'back'>
}

/** The sign-in that goes on in the person's browser; a newer one ends it. */
let browserSignIn: { stop: AbortController; address?: string } | undefined

/** A sign-in waits for a code that only the person has. */
const twoFactorNeeded = eventList<[{ email: string; retry: boolean; error?: string | undefined }]>()

/**
 * The two ends of the promise that a sign-in awaits while the person looks up a code.
 */
type Prompt = { resolve(code: string): void; reject(error: Error): void }
/**
 * At most one prompt waits in the process. Whoever settles it clears this first, so a prompt is
 * never answered twice.
 */
let waiting: Prompt | undefined

export const signInHandlers = ({ module, quarn, openInBrowser, comeForward }: SignInNeeds) => {
  /** Runs with the module where that has what is needed; what it throws becomes a refusal. */
  const withModule =
    <Need extends keyof SignInModule, Args extends unknown[], Done>(
      needs: Need[],
      run: (module: Partial<SignInModule> & Pick<SignInModule, Need>, ...args: Args) => Done,
    ) =>
    async (...args: Args) => {
      // This stands before the try: only what run throws becomes a refusal, while a module that
      // fails to load rejects the call.
      const auth = await module()
      // Checked before run starts, so a sign-in is not begun with a module that lacks half of what
      // it takes.
      if (!needs.every(need => need in auth)) return NO_SHELF
      try {
        // The await matters: a bare return would let a rejected promise leave the try, and
        // authRefusal would not see it.
        return await run(auth as SignInModule, ...args)
      } catch (error) {
        return authRefusal(error)
      }
    }

  /** A sign-in that would take the place of another account: what is made and sent from then on goes to that one. */
  const inPlace = async <Done>(email: string, act: () => Done) => {
    // With nobody stored, or with the same account stored, nothing is replaced and the action goes
    // ahead unasked. A module without readStored counts as nobody stored.
    const now = (await module()).readStored?.()?.email
    if (!now || isSame(now, email)) return unasked(act)
    const text = `Sign in ${email ? `as ${plainLine(email)}` : 'anew'} in place of ${plainLine(now)}?`
    const detail =
      'New projects go to that account, and the computer works for it. If you did not just ask for this, choose Cancel.'
    return { question: { text, detail, yes: 'Sign in' }, act }
  }

  // Returns a function that has not started yet, which inPlace takes as its action. The browser
  // sign-in before it is thus ended only when this one really runs, not while the question is
  // still open.
  const inBrowser = ({ provider, email, addAccount }: TakenBy<(typeof signInChannels.shareAuthBrowser.marks)[0]>) =>
    withModule(['loginInBrowser'], async auth => {
      browserSignIn?.stop.abort()
      // Each attempt holds its own object. A late onUrl from an aborted attempt then writes to
      // that object and cannot replace the address of the newer one.
      const current: typeof browserSignIn = { stop: new AbortController() }
      browserSignIn = current
      try {
        const signedIn = await auth.loginInBrowser({
          provider,
          ...(email && { email }),
          addAccount,
          signal: current.stop.signal,
          onUrl(address) {
            current.address = address
          },
          ...(!process.env.VELLORAN_BROWSER_FILE && { open: openInBrowser }),
          // The old token goes before the window comes forward, so that the page does not go on
          // with the account before. The module gets 'front' or 'back' as the answer.
          onLanded() {
            forgetTokens()
            return comeForward()
          },
        })
        return { ...who(signedIn), ...(signedIn.via && { via: signedIn.via }) }
      } finally {
        // An aborted attempt may end after its successor has started. Without the comparison it
        // would wipe the successor, which could then be neither cancelled nor opened again.
        if (browserSignIn === current) browserSignIn = undefined
      }
    })

  return {
    shareAuthStatus: async () => {
      const { status } = await module()
      if (!status) return { signedIn: false, available: false }
      try {
        // The fields of status() are spread last and win over those before them. isGuest is left
        // out altogether where there is no joined file.
        return { available: true, ...(existsSync(joinedFile()) && { isGuest: true }), ...(await status()) }
      } catch (error) {
        return { available: true, signedIn: false, error: (error as Error).message }
      }
    },
    // Whoever signs in there need not be the one that the page names.
    shareAuthBrowser: given => inPlace('', inBrowser(given)),
    shareAuthBrowserAgain: async () => {
      const address = browserSignIn?.address
      if (!address) return { ok: false }
      // The same variable decides in inBrowser whether the module gets our opener. Both places
      // must agree, or the second opening would go another way than the first.
      const open = process.env.VELLORAN_BROWSER_FILE ? (await module()).openInBrowser : openInBrowser
      // Not awaited: the page hears ok as soon as the opening is under way, and a rejection is
      // dropped. Promise.resolve also covers a module that has no opener.
      void Promise.resolve(open?.(address)).catch(() => {})
      return { ok: true }
    },
    // Only gives the signal. The finally of inBrowser clears the variable once the module has
    // stopped, and with nothing under way this still answers ok.
    shareAuthBrowserCancel: () => {
      browserSignIn?.stop.abort()
      return { ok: true }
    },
    // finished runs inside withModule, so a wrong password or a cancelled code comes back as a
    // refusal and does not reject.
    shareAuthLoginPassword: (email, password) =>
      inPlace(
        email,
        withModule(['signInPassword'], auth =>
          finished(email, onTwoFactor => auth.signInPassword({ email, password, onTwoFactor })),
        ),
      ),
    shareAuthCodeRequest: withModule(['requestCode'], async (auth, email) => {
      await auth.requestCode({ email })
      return { ok: true }
    }),
    shareAuthCodeVerify: (email, code) =>
      inPlace(
        email,
        withModule(['signInCode'], auth =>
          finished(email, onTwoFactor => auth.signInCode({ email, code, onTwoFactor })),
        ),
      ),
    shareAuthTwoFactorSubmit: code => (giveCode(code) ? { ok: true } : refused('no two-factor prompt is waiting')),
    // Rejecting the prompt makes the sign-in that awaits it fail. It is ok as well if none waits.
    shareAuthTwoFactorCancel: () => {
      endPrompt('two-factor entry was cancelled')
      return { ok: true }
    },
    onShareAuthTwoFactorNeeded: twoFactorNeeded.on,

    shareAuthLogins: async () => {
      const listed = await withModule(['listLogins'], async auth => {
        // Whichever is first wins: a check that takes 5 seconds is given up after 3, and the list
        // is shown without its verdict. A module without refreshSession gives undefined at once.
        // The unreferenced timer does not keep the process alive.
        const checked = await Promise.race([
          auth.refreshSession?.().catch(() => undefined),
          wait(LOGIN_CHECK_MS, undefined, { ref: false }),
        ])
        if (checked?.revoked) forgetTokens()
        return { ok: true as const, logins: auth.listLogins() }
      })()
      // A refusal also carries an empty list, so the page can read logins in either case.
      return listed.ok ? listed : { ...listed, logins: [] }
    },
    shareAuthSwitch: email =>
      inPlace(
        email,
        withModule(['switchTo'], async auth => {
          const switched = await auth.switchTo(email)
          // Only after switchTo has succeeded; if it throws, the token of the account that stays
          // is kept.
          forgetTokens()
          return { ok: true, ...switched }
        }),
      ),
    shareAuthForget: async email => {
      const forget = withModule(['findLogin', 'unshelve', 'readStored'], async auth => {
        const login = auth.findLogin(email)
        if (!login) return refused('no stored login by that address')
        // Must be read before the login is unshelved and the token cleared. Tokens are compared,
        // not addresses.
        const wasCurrent = auth.readStored()?.token === login.token
        // Ending the session is an attempt only: if it fails, the login is still removed from this
        // computer.
        await auth.endSession?.(login.token).catch(() => {})
        auth.unshelve(login.email)
        if (wasCurrent) {
          auth.clearToken?.()
          forgetTokens()
        }
        return { ok: true, email: login.email, wasCurrent }
      })
      // Read anew for the question, which is asked only about the current account. Any other login
      // is forgotten without asking.
      const now = (await module()).readStored?.()?.email
      const detail = 'Nothing is sent then until somebody signs in. If you did not just ask for this, choose Cancel.'
      // Whoever signs in next would be sent what belongs to this one.
      const question = isSame(now, email) ? { text: `Sign ${plainLine(now)} out?`, detail, yes: 'Sign out' } : undefined
      return { question, act: () => forget() }
    },
    shareAuthSetLook: withModule(['setLook'], (auth, email, look) =>
      auth.setLook(email, look) ? { ok: true } : refused('no stored login by that address'),
    ),

    // The application starts again at the other cloud as soon as it is noted.
    shareAuthJoin: key => ({ question: JOINING, act: () => quarn(['auth', 'join'], key) }),
    shareAuthLeave: () => ({ question: LEAVING, act: () => quarn(['auth', 'logout']) }),

    shareAuthResetRequest: withModule(['requestPasswordReset'], async (auth, email) => {
      // The module's answer is not passed on; ok means only that it did not throw.
      await auth.requestPasswordReset({ email })
      return { ok: true }
    }),
    shareAuthReset: withModule(['resetPassword'], async (auth, email, code, password) => {
      await auth.resetPassword({ email, code, password })
      return { ok: true }
    }),
    shareAuthSetName: withModule(['setName'], async (auth, name) => {
      await auth.setName({ name })
      return { ok: true }
    }),
    shareAuthChangeEmail: newEmail => {
      // Only the wording of the question and of the refusal comes from here. The change itself
      // goes through the module's changeEmail, and a no is marked with the code 'not_confirmed'.
      const { question, no } = accountChange('/api/auth/change-email', { newEmail })
      const change = withModule(['changeEmail'], async auth => ({
        ok: true,
        ...(await auth.changeEmail({ newEmail })),
      }))
      return { question, act: () => change(), no: () => ({ ...refused(no), code: 'not_confirmed' }) }
    },

    vaultAccountApi: askAccount,
    vaultAccountSummary: () => accountSummary(),
  } satisfies HandlersOf<typeof signInChannels>
}

const JOINING: Question = {
  text: 'Go to the cloud that this key opens?',
  detail:
    'What you send goes to the computer of whoever gave you the key, until you go back to your own cloud. If nobody gave you one, choose Cancel.',
  yes: 'Go there',
}
const LEAVING: Question = {
  text: 'Go back to your own cloud?',
  detail:
    'What you share with others here gets nothing new then. To come back, you need the key of your invitation again.',
  yes: 'Go back',
}

/**
 * Case does not count, and only the second value is trimmed: 'Ann' matches ' ann '. An undefined
 * first value matches nothing.
 */
const isSame = (one: string | undefined, other: string) => one?.toLowerCase() === other.trim().toLowerCase()

/** The vault reads the stored login at every use; what was made from another one must go. */
function forgetTokens(): void {
  // A failure to clear is swallowed, since the sign-in has already happened and must still be
  // reported as done.
  try {
    clearVaultJwt()
  } catch {}
}

/**
 * Waits for the sign-in, codes included, then drops the old token. The typed address stands in
 * where the result names none.
 */
async function finished(typed: string, signIn: (ask: OnTwoFactor) => Promise<SignedIn>) {
  const { email, name } = who(await withTwoFactor(typed, signIn))
  forgetTokens()
  return { ok: true, email: email ?? typed, name }
}

/**
 * The address within user goes before the one beside it; what is missing in both becomes null, not
 * undefined.
 */
function who({ email, user }: SignedIn) {
  return { ok: true as const, email: user?.email ?? email ?? null, name: user?.name ?? null }
}

/**
 * Anything can be thrown: a bare string has no message and is used as the text itself. A code of
 * 401 becomes '401', while status is passed on only if it is a number.
 */
function authRefusal(error: unknown) {
  const { message, code, status } = error as { message?: string; code?: unknown; status?: unknown }
  return {
    ...refused(message ?? String(error)),
    ...(code !== undefined && { code: String(code) }),
    ...(typeof status === 'number' && { status }),
  }
}

/** Runs a sign-in that may have the page ask for codes. A newer one ends the question of the one before. */
async function withTwoFactor<Done>(email: string, signIn: (ask: OnTwoFactor) => Promise<Done>): Promise<Done> {
  let own: Prompt | undefined
  try {
    return await signIn(
      asked =>
        new Promise((resolve, reject) => {
          // Must come before the new prompt is stored, or it would reject that one. On a retry
          // giveCode has already emptied the variable, and this does nothing.
          endPrompt('superseded by a newer sign-in')
          // Stored before the page is told, so that an answer finds its prompt. A retry sets own
          // again, and the cleanup below always compares with the latest one.
          own = waiting = { resolve, reject }
          twoFactorNeeded.tell({ email: asked.email || email, retry: asked.retry === true, error: asked.error })
        }),
    )
  } finally {
    // One that was superseded leaves the newer question alone.
    if (waiting === own) waiting = undefined
  }
}

/** Answers whether a sign-in waited for the code. */
function giveCode(code: string): boolean {
  // Taken out before it is resolved: a second submit of the same code finds nothing and returns
  // false.
  const prompt = waiting
  waiting = undefined
  prompt?.resolve(code)
  return prompt !== undefined
}

function endPrompt(why: string): void {
  const prompt = waiting
  waiting = undefined
  prompt?.reject(new Error(why))
}
