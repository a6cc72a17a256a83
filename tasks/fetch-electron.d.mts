export function fetchElectron(env?: NodeJS.ProcessEnv): Promise<void>
