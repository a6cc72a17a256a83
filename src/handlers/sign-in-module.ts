import { existsSync } from 'node:fs'
import { pathToFileURL } from 'node:url'

export type Login = { token: string; email: string }
export type SignedIn = { email?: string; user?: { email?: string; name?: string }; via?: string }
type TwoFactorAsk = { email?: string; retry?: boolean; error?: string }
/** Answers the code that the person typed; fails when they did not. */
export type OnTwoFactor = (asked: TwoFactorAsk) => Promise<string>
export type BrowserSignIn = {
  provider: string
  email?: string
  addAccount: boolean
  signal: AbortSignal
  onUrl(address: string): void
  /** Opens the address in the person's browser; without it the module finds its own way. */
  open?(address: string): unknown
  /** The browser came back: says whether the application stands in front now. */
  onLanded(): Promise<'front' | 'back'>
}

/** The script `cli-auth`, which keeps the logins of this machine. An older one may lack some of this. */
export type SignInModule = {
  status(): Promise<Record<string, unknown>>
  loadToken(): Login | undefined
  loginInBrowser(request: BrowserSignIn): Promise<SignedIn>
  signInPassword(given: { email: string; password: string; onTwoFactor: OnTwoFactor }): Promise<SignedIn>
  requestCode(given: { email: string }): Promise<unknown>
  signInCode(given: { email: string; code: string; onTwoFactor: OnTwoFactor }): Promise<SignedIn>
  requestPasswordReset(given: { email: string }): Promise<unknown>
  resetPassword(given: { email: string; code: string; password: string }): Promise<unknown>
  listLogins(): unknown[]
  refreshSession(): Promise<{ revoked?: boolean }>
  findLogin(email: string): Login | undefined
  readStored(): Login | undefined
  endSession(token: string): Promise<unknown>
  unshelve(email: string): void
  clearToken(): void
  switchTo(email: string): Promise<Record<string, unknown>>
  setName(given: { name: string }): Promise<unknown>
  changeEmail(given: { newEmail: string }): Promise<Record<string, unknown>>
  setLook(email: string, look: Record<string, unknown>): boolean
  openInBrowser(address: string): unknown
}

/** Loads the first that is there and whole. It is looked for at every call: one that came meanwhile is found. */
export async function signInModule(places: string[]): Promise<Partial<SignInModule>> {
  for (const place of places.filter(existsSync)) {
    try {
      return await import(pathToFileURL(place).href)
    } catch (error) {
      console.warn(`[sign-in] ${place}: ${(error as Error).message}`)
    }
  }
  return {}
}
