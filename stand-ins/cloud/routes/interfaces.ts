import type { Cloud } from '../cloud-context.ts'
import { type Answer, refuse } from '../http/answer.ts'
import { open, type Route } from '../http/routes.ts'
import { newestInterface, retiredInterfaceKeys } from '../state/interfaces.ts'

/** The page of the application, as it fetches it: signed, and with the keys that sign no more. */
export const interfaces: Route[] = [
  open('site', 'GET', '/ui/latest.json', cloud => {
    const newest = newestInterface(cloud.state)
    return newest ? { status: 200, json: newest.manifest } : refuse(404, 'not_found', 'no interface was published')
  }),
  open('site', 'GET', '/ui/ui-retired.json', cloud => ({ status: 200, json: retiredInterfaceKeys(cloud.state) })),
  open('site', 'GET', '/ui/bundles/:name', (cloud, ask) => bundle(cloud, ask.params.name!)),
]

function bundle(cloud: Cloud, name: string): Answer {
  const newest = newestInterface(cloud.state)
  if (newest?.manifest.url !== `bundles/${name}`) return refuse(404, 'not_found', 'there is no such bundle')
  const headers = { 'content-type': 'application/zip', 'content-length': String(newest.bundle.length) }
  return { status: 200, headers, bytes: [newest.bundle] }
}
