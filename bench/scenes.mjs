// What a scene costs the page's thread: a frame of each one that comes with the engine, and the time in which a figure is
// read and first drawn. Without a graphics processor, a figure has a new picture in some of the
// frames only.
import { glb } from '../tools/models/glb.mjs'
import { skin } from '../tools/models/solid.mjs'

const FRAMES = 120
const LOADS = 7

/** Runs in the page. */
async function drawn({ id, frames }) {
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width: 1280, height: 720 })
  const said = []
  const engine = window.ModEngine.create(canvas, { onStatus: (text) => said.push(text) })
  const pen = canvas.getContext('2d')
  const bands = Float32Array.from({ length: 64 }, (_, i) => 0.5 + 0.4 * Math.sin(i))
  const draw = async () => {
    const now = performance.now()
    const [bass, level] = [0.5 + 0.5 * Math.sin(now / 200), 0.5 + 0.3 * Math.sin(now / 300)]
    pen.clearRect(0, 0, 1280, 720)
    engine.setViz(window.ModEngine.getBuiltin(id))
    engine.frame(now, { bass, mid: 0.5, treble: bass, level, gate: 1, bands, vars: {}, W: 1280, H: 720 })
    await null // a figure's next picture is begun
    return performance.now() - now
  }
  const next = () => new Promise(requestAnimationFrame)
  const until = performance.now() + 4000 // a figure loads meanwhile
  while (performance.now() < until) {
    await draw()
    await next()
  }
  if (said.length) throw new Error(said[0])
  const times = []
  for (let i = 0; i < frames; i++) {
    times.push(await draw())
    await next()
  }
  engine.setViz({ layers: [{}] })
  return times
}

/** 20,000 triangles on a chain of 64 joints that moves. */
function figure(picture) {
  const joints = Array.from({ length: 64 }, (_, i) => ({ name: `${i}`, parent: i - 1, at: [0, i / 64, 0] }))
  const around = (u, v) => [Math.sin(-6.28 * u) / 4, v / 64, Math.cos(-6.28 * u) / 4]
  const parts = joints.map(({ at: [, y] }, joint) => ({
    solid: skin((u, v) => around(u, v + 64 * y), 40, 4, 0),
    joint,
  }))
  const still = [0, 0, 0, 1]
  const tracks = joints.map((_, joint) => ({ joint, path: 'rotation', values: [still, still] }))
  return glb({ name: 'bench', parts, joints, picture, dance: { times: [0, 1], tracks } })
}

/** Runs in the page. */
async function loaded({ bytes, loads }) {
  const { measured } = window
  const file = Uint8Array.from(atob(bytes), (sign) => sign.charCodeAt(0)).buffer
  const times = []
  for (let i = 0; i < loads; i++) {
    const canvas = document.createElement('canvas')
    canvas.style.cssText = 'position:fixed;width:512px;height:512px'
    document.body.append(canvas)
    const start = performance.now()
    const renderer = measured.createRenderer(canvas)
    renderer.setModel(await measured.parseGLB(file), 'robot')
    await renderer.tryOut()
    times.push(performance.now() - start)
    renderer.gl.getExtension('WEBGL_lose_context').loseContext()
    canvas.remove()
  }
  return times
}

export default async function (tools) {
  const page = await tools.visit({ viewport: { width: 1280, height: 720 } })
  const rows = []
  for (const id of await page.evaluate(() => window.ModEngine.BUILTINS.map((one) => one.id)))
    rows.push([
      `a frame of the scene ${id}`,
      tools.quantile(await page.evaluate(drawn, { id, frames: FRAMES })),
      'ms',
      '3',
    ])
  await tools.load(page, 'src/modengine/model/glb.ts', 'src/modengine/model/renderer.ts')
  const bytes = figure(await page.screenshot({ type: 'jpeg' })).toString('base64')
  const ready = tools.quantile(await page.evaluate(loaded, { bytes, loads: LOADS }))
  await page.context().close()
  return [
    ...rows,
    ['a figure of 20,000 triangles and 64 joints, from its file to the picture', ready, 'ms', '300'],
  ]
}
