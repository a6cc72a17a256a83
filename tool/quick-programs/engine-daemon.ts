// Keeps engines for the commands that follow: the first of them starts it, and it leaves when none comes any more.
import { setEngineDefaults } from '../../src/vault/engine/invocation.ts'
import { watchAsDaemon } from '../../src/vault/engine/residents/engine-daemon.ts'
import { startResidentPipe } from '../../src/vault/engine/residents/pipe-server.ts'

setEngineDefaults()
void watchAsDaemon(startResidentPipe())
