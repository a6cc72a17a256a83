/** Set to 1, it makes the desktop runtime's executable run a script, without a window. */
export const RUN_AS_SCRIPT = 'ELECTRON_RUN_AS_NODE'

/** Whether the program of this process is the desktop runtime: started with a script, it would be a second application. */
export const needsRunAsScript = (): boolean => process.versions.electron !== undefined

/** An environment in which the program of this process runs a script, whichever program it is. */
export function scriptEnvironment(env: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  return needsRunAsScript() ? { ...env, [RUN_AS_SCRIPT]: '1' } : env
}
