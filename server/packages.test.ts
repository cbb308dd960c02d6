import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startServer } from '../test/instance'

test('packages in the named folder are handed out, the newest for phones', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'apk-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  for (const name of ['Zelvori_DJ_v4.9.apk', 'Zelvori_DJ_v4.25.apk', 'Zelvori_Car.apk', 'notes.txt'])
    writeFileSync(join(folder, name), name)
  const { base, ask } = await startServer(['--packages', folder])
  expect(await ask('/api/health')).toMatchObject({ value: { phoneApp: true, linkPort: expect.any(Number) } })
  const { value } = await ask<{ items: { name: string }[] }>('/api/apk-list')
  expect(value.items).toHaveLength(3)
  const get = async (path: string) => (await fetch(base + path)).text()
  expect([await get('/dj/apk'), await get('/apk-download/Zelvori_Car.apk')]).toEqual([
    'Zelvori_DJ_v4.9.apk',
    'Zelvori_Car.apk',
  ])
})
