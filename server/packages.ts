import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { Refusal, type Routes } from './http'
import { sendFile } from './send'

const PHONE = /^Zelvori_DJ_v(\d+(?:\.\d+)?)\.apk$/i
const CAR = 'Zelvori_Car.apk'

const packagesIn = async (folder: string) =>
  folder ? (await readdir(folder)).filter((name) => /^[^.].*\.apk$/i.test(name)) : []

export const hasPhoneApp = async (folder: string) =>
  (await packagesIn(folder).catch(() => [])).some((name) => PHONE.test(name))

/** Hands out the app packages that lie in the owner's folder. */
export function packageRoutes(folder: string): Routes {
  const names = () => packagesIn(folder)
  const send =
    (choose: (names: string[]) => string | undefined): Routes[string] =>
    async (call) => {
      const name = choose(await names())
      if (!name) throw new Refusal(404, '没有安装包')
      call.res.setHeader('content-disposition', `attachment; filename="${encodeURIComponent(name)}"`)
      await sendFile(call, join(folder, name), 'application/vnd.android.package-archive')
    }
  const version = (name: string) => Number(PHONE.exec(name)?.[1] ?? -1)

  return {
    'GET /api/apk-list': async () => ({
      ok: true,
      items: await Promise.all(
        (await names()).map(async (name) => ({ name, size: (await stat(join(folder, name))).size })),
      ),
    }),
    'GET /dj/apk': send(
      (all) => all.filter((name) => PHONE.test(name)).sort((a, b) => version(b) - version(a))[0],
    ),
    [`GET /apk-download/${CAR}`]: send((all) => all.find((name) => name === CAR)),
  }
}
