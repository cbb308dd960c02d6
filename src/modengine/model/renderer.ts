import { clamp } from '../../core/text'
import { applyAnimation, type GlbMaterial, type GlbModel, type GlbPrimitive, updateWorlds } from './glb'
import { identity, invert, lookAt, type Matrix, moved, multiply, perspective, scaled, turned } from './matrix'
import { type Heard, type MotionPreset, type MotionState, PRESETS } from './motion'
import { type Attribute, buildProgram, placeOf } from './program'
import { isSoftware, makeOrders } from './software'

// Draws one figure and has it dance.

/** Half of the angle that the camera sees from top to bottom. */
const HALF = (20 * Math.PI) / 180
/** A ball of this size around the figure is always within the picture. */
const BALL = 0.85
/** How fast the figure follows the music. */
const FOLLOW = 11
/** A frame that takes longer is none that a player can live with. */
const LONGEST_MS = 1000
/** What is tried out first: few corners of the model, in a small picture. */
const FIRST = { corners: 30_000, side: 64 }
/** Numbers for each corner. */
const SIZES: Record<Attribute, number> = { aPos: 3, aNrm: 3, aUV: 2, aJoints: 4, aWeights: 4 }
const NO_MUSIC: Heard = { bass: 0, mid: 0, treble: 0, level: 0 }

export interface Model3dRenderer {
  gl: WebGLRenderingContext
  setModel(model: GlbModel, presetName: string): void
  /** Fails when the device cannot draw the model in time. */
  tryOut(): Promise<void>
  frame(nowMs: number, spec?: Partial<Heard>): void
  render(): void
  /** The latest picture that can be had at once. */
  picture(): HTMLCanvasElement | OffscreenCanvas
}

/** What the graphics processor holds of a primitive. It is made anew after the context was lost. */
interface Buffers {
  gen: number
  lists: readonly (readonly [name: Attribute, buffer: WebGLBuffer | null])[]
  idx: WebGLBuffer
  type: number
}

export function createRenderer(canvas: HTMLCanvasElement, { dprCap = 2 } = {}): Model3dRenderer {
  // Each picture is copied after the page had its turn.
  const wanted = { antialias: true, alpha: true, preserveDrawingBuffer: true }
  const gl2 = canvas.getContext('webgl2', wanted) as WebGL2RenderingContext | null
  const context = gl2 ?? (canvas.getContext('webgl', wanted) as WebGLRenderingContext | null)
  if (!context) throw new Error('当前浏览器不支持 WebGL')
  const gl: WebGLRenderingContext = context

  const software = isSoftware(gl)
  let contextLost = false
  let gpuGen = 0
  let longIndices = false
  let orders: ReturnType<typeof makeOrders> | undefined
  let program = prepare()
  canvas.addEventListener('webglcontextlost', (e) => {
    e.preventDefault() // else it never comes back
    contextLost = true
  })
  canvas.addEventListener('webglcontextrestored', () => {
    program = prepare()
    gpuGen++
    contextLost = false
  })

  function prepare() {
    longIndices = !!gl2 || !!gl.getExtension('OES_element_index_uint')
    if (gl2 && software && 'OffscreenCanvas' in window) orders = makeOrders(gl2)
    const built = buildProgram(gl)
    gl.enable(gl.DEPTH_TEST)
    gl.depthFunc(gl.LEQUAL)
    gl.useProgram(built.program)
    gl.uniform1i(built.uniforms.uTex, 0)
    ready()
    return built
  }

  /** Programs are compiled for what they first draw. A triangle like those to come has that done while the model is still
   *  under way. */
  function ready() {
    gl.enable(gl.CULL_FACE)
    gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer())
    gl.bufferData(gl.ARRAY_BUFFER, new Float32Array(12), gl.STATIC_DRAW)
    for (const [name, size] of Object.entries(SIZES)) {
      gl.enableVertexAttribArray(placeOf(name as Attribute))
      gl.vertexAttribPointer(placeOf(name as Attribute), size, gl.FLOAT, false, 0, 0)
    }
    gl.drawArrays(gl.TRIANGLES, 0, 3)
    begin()
  }

  let model: GlbModel | null = null
  let preset = PRESETS.robot as MotionPreset
  const sm: Heard = { ...NO_MUSIC }
  const st: MotionState = { off: [0, 0, 0], rot: [0, 0, 0], scale: 1, glow: 0.2, animSpeed: 1 }
  let t = 0
  let before = 0
  let animTime = 0

  function setModel(next: GlbModel, presetName: string) {
    model = next
    preset = PRESETS[presetName] ?? (PRESETS.robot as MotionPreset)
    animTime = 0
    const name = preset.animName.toLowerCase()
    const { animations } = next
    const chosen =
      animations.find((one) => one.name.toLowerCase() === name) ??
      animations.find((one) => one.name.toLowerCase().includes(name)) ??
      animations[0]
    next.anim = chosen?.duration ? chosen : null
  }

  function frame(nowMs: number, spec: Partial<Heard> = NO_MUSIC) {
    const dt = before ? clamp((nowMs - before) / 1000, 0, 0.05) : 0
    before = nowMs
    t += dt
    const share = 1 - Math.exp(-FOLLOW * dt)
    for (const key of Object.keys(sm) as (keyof Heard)[]) sm[key] += ((spec[key] || 0) - sm[key]) * share
    if (!model) return
    preset.drive(st, sm, t)
    if (model.anim) {
      animTime = (animTime + dt * (st.animSpeed || 1)) % model.anim.duration
      applyAnimation(model, model.anim, animTime)
    }
    if (orders?.waits()) return
    updateWorlds(model)
    render()
  }

  /** Corners that may be drawn now. */
  let room = Number.POSITIVE_INFINITY

  /** A small file may cover the picture a million times, and the whole device would hang on a single frame. So the work
   *  grows fourfold until it is a frame's, as long as each step ends soon. */
  async function tryOut() {
    render(1) // readies the shaders, which takes longer than any frame
    await drawn()
    for (let { corners, side } = FIRST; ; ) {
      let whole = true
      const took = await takes(() => {
        room = corners
        render(side)
        whole = room > 0
        room = Number.POSITIVE_INFINITY
      })
      const frame = took * Math.max(1, canvas.width / side) ** 2
      if (whole && frame < LONGEST_MS) return
      if (took > LONGEST_MS / 2) throw new Error('模型太大')
      if (whole) side *= 2
      else corners *= 4
    }
  }

  /** How long drawing takes beyond what an empty frame does: a busy page keeps both waiting. */
  async function takes(draw: () => void) {
    const empty = await timed(() => gl.clear(gl.COLOR_BUFFER_BIT))
    return Math.max(0, (await timed(draw)) - empty)
  }

  /** A hidden page has next to no time: what it says does not count. */
  async function timed(draw: () => void): Promise<number> {
    let hid = false
    const hide = () => {
      hid = true
    }
    document.addEventListener('visibilitychange', hide)
    while (document.hidden) await new Promise((next) => setTimeout(next, 250))
    hid = false
    const start = performance.now()
    draw()
    await drawn()
    const took = performance.now() - start
    document.removeEventListener('visibilitychange', hide)
    return hid ? timed(draw) : took
  }

  /** Waits until all is drawn. The page goes on meanwhile, where WebGL can tell. */
  async function drawn() {
    if (!gl2) return gl.readPixels(0, 0, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, new Uint8Array(4))
    const done = gl2.fenceSync(gl2.SYNC_GPU_COMMANDS_COMPLETE, 0)
    gl2.flush()
    while (done && !gl2.isContextLost() && gl2.getSyncParameter(done, gl2.SYNC_STATUS) !== gl2.SIGNALED)
      await new Promise((resolve) => setTimeout(resolve, 4))
    gl2.deleteSync(done)
  }

  function render(side = 0) {
    if (!model || contextLost) return
    const ratio = software ? 1 : Math.min(devicePixelRatio || 1, dprCap)
    const [w, h] = [canvas.clientWidth, canvas.clientHeight].map((side) =>
      Math.max(2, Math.round((side || 1) * ratio)),
    ) as [number, number]
    if (canvas.width !== w || canvas.height !== h) Object.assign(canvas, { width: w, height: h })
    gl.viewport(0, 0, side || w, side || h)
    gl.clearColor(0, 0, 0, 0)
    gl.clear(gl.COLOR_BUFFER_BIT | gl.DEPTH_BUFFER_BIT)

    const narrower = Math.min(HALF, Math.atan((Math.tan(HALF) * w) / h))
    const d = BALL / Math.sin(narrower)
    const eye = [0, 0.12 * d + 0.06, d] as const
    const { uniforms } = program
    gl.useProgram(program.program)
    gl.uniformMatrix4fv(uniforms.uProj, false, perspective(2 * HALF, w / h, 0.05, 6 * d))
    gl.uniformMatrix4fv(uniforms.uView, false, lookAt([...eye], [0, 0.06, 0]))
    gl.uniform3fv(uniforms.uCamPos, eye)
    gl.uniform1f(uniforms.uGlow, st.glow)
    gl.uniform1f(uniforms.uLevel, sm.level)

    const root = rootMatrix(model)
    for (const { node } of model.order) drawNode(model, node, root)
    gl.disable(gl.CULL_FACE)
    gl.disable(gl.BLEND)
    gl.depthMask(true)
    if (!side) begin()
  }

  function begin() {
    if (orders) orders.order()
    else gl.flush()
  }

  /** Brings the figure to the size of one unit around the origin, and moves it to the music. */
  function rootMatrix({ normScale, center }: GlbModel) {
    const size = normScale * (preset.scaleAdj || 1) * st.scale
    const [x, y, z] = center as [number, number, number]
    return [
      turned(1, st.rot[1]),
      turned(0, st.rot[0]),
      turned(2, st.rot[2]),
      scaled(size),
      moved(-x, -y, -z),
    ].reduce((all, next) => multiply(all, next), moved(...st.off))
  }

  const world = identity()
  function drawNode(of: GlbModel, index: number, root: Matrix) {
    const node = of.nodes[index]
    const mesh = node && of.meshes[node.mesh]
    if (!mesh) return
    const { uniforms } = program
    multiply(root, node.world, world)
    gl.uniformMatrix4fv(uniforms.uWorld, false, world)
    // A mirrored part shows its triangles the other way round.
    gl.frontFace(mirrors(world) ? gl.CW : gl.CCW)
    const skinned = poseSkin(of, node.skin, node.world)
    for (const prim of mesh.prims) drawPrimitive(of, prim, skinned && !!prim.joints && !!prim.weights)
  }

  const joint = identity()
  const back = identity()
  function poseSkin({ skins, nodes }: GlbModel, index: number, own: Matrix) {
    const skin = skins[index]
    if (!skin?.joints.length) return false
    const { joints, ibm, rows } = skin
    // The joints say where the points are, and the mesh's own place must not move them once more.
    invert(own, back)
    joints.forEach((at, j) => {
      joint.set(back)
      const bone = nodes[at]
      if (bone) multiply(back, bone.world, joint)
      if (ibm && ibm.length >= 16 * j + 16) multiply(joint.slice(), ibm.subarray(16 * j, 16 * j + 16), joint)
      for (let row = 0; row < 3; row++)
        for (let k = 0; k < 4; k++) rows[12 * j + 4 * row + k] = joint[4 * k + row] as number
    })
    gl.uniform4fv(program.uniforms.uBones, rows)
    return true
  }

  function drawPrimitive(of: GlbModel, prim: GlbPrimitive, skinned: boolean) {
    const buffers = ensurePrim(prim)
    if (!buffers) return
    const { uniforms } = program
    const material = of.materials[prim.mat] ?? (of.materials[0] as GlbMaterial)
    const { base, blend, cull } = material
    if (cull) gl.enable(gl.CULL_FACE)
    else gl.disable(gl.CULL_FACE)
    if (blend) {
      gl.enable(gl.BLEND)
      gl.blendFuncSeparate(gl.SRC_ALPHA, gl.ONE_MINUS_SRC_ALPHA, gl.ONE, gl.ONE_MINUS_SRC_ALPHA)
    } else gl.disable(gl.BLEND)
    gl.depthMask(!blend)
    gl.uniform1i(uniforms.uSkinned, skinned ? 1 : 0)
    const [r, g, b, a] = base as [number, number, number, number]
    // What is not blended hides what lies behind it, whatever its colour says.
    gl.uniform4f(uniforms.uBaseColor, r, g, b, blend ? a : 1)
    const texture = prim.uv && ensureTexture(of, material.tex)
    gl.uniform1i(uniforms.uHasTex, texture ? 1 : 0)
    if (texture) gl.bindTexture(gl.TEXTURE_2D, texture)
    for (const [name, buffer] of buffers.lists) {
      const at = placeOf(name)
      if (!buffer) {
        gl.disableVertexAttribArray(at)
        continue
      }
      gl.bindBuffer(gl.ARRAY_BUFFER, buffer)
      gl.enableVertexAttribArray(at)
      gl.vertexAttribPointer(at, SIZES[name], gl.FLOAT, false, 0, 0)
    }
    gl.bindBuffer(gl.ELEMENT_ARRAY_BUFFER, buffers.idx)
    const count = Math.min(prim.idx.length, room)
    room -= count
    gl.drawElements(gl.TRIANGLES, count, buffers.type, 0)
  }

  const known = new WeakMap<GlbPrimitive, Buffers>()
  function ensurePrim(prim: GlbPrimitive) {
    const { idx } = prim
    const old = known.get(prim)
    if (old?.gen === gpuGen) return old
    const long = idx instanceof Uint32Array
    if (long && !longIndices) return null
    const upload = (target: number, list: Float32Array | Uint16Array | Uint32Array) => {
      const buffer = gl.createBuffer()
      gl.bindBuffer(target, buffer)
      gl.bufferData(target, list, gl.STATIC_DRAW)
      return buffer
    }
    const list = (name: Attribute, values: Float32Array | null) =>
      [name, values && upload(gl.ARRAY_BUFFER, values)] as const
    const buffers: Buffers = {
      gen: gpuGen,
      lists: [
        list('aPos', prim.pos),
        list('aNrm', prim.nrm),
        list('aUV', prim.uv),
        list('aJoints', prim.joints),
        list('aWeights', prim.weights),
      ],
      idx: upload(gl.ELEMENT_ARRAY_BUFFER, idx),
      type: long ? gl.UNSIGNED_INT : gl.UNSIGNED_SHORT,
    }
    known.set(prim, buffers)
    return buffers
  }

  const textures = new WeakMap<object, { gen: number; texture: WebGLTexture | null }>()
  function ensureTexture({ images }: GlbModel, index: number) {
    const picture = images[index]
    if (!picture) return null
    const old = textures.get(picture)
    if (old?.gen === gpuGen) return old.texture
    let texture: WebGLTexture | null = null
    try {
      texture = uploadTexture(picture)
    } catch {
      // Drawn in its plain colour.
    }
    textures.set(picture, { gen: gpuGen, texture })
    return texture
  }

  function uploadTexture(picture: TexImageSource & { width: number; height: number }) {
    const { width, height } = picture
    const texture = gl.createTexture()
    gl.bindTexture(gl.TEXTURE_2D, texture)
    gl.pixelStorei(gl.UNPACK_FLIP_Y_WEBGL, false)
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, gl.RGBA, gl.UNSIGNED_BYTE, picture)
    const power = (side: number) => (side & (side - 1)) === 0
    const set = (what: number, value: number) => gl.texParameteri(gl.TEXTURE_2D, what, value)
    if (power(width) && power(height)) {
      gl.generateMipmap(gl.TEXTURE_2D)
      set(gl.TEXTURE_MIN_FILTER, gl.LINEAR_MIPMAP_LINEAR)
    } else {
      set(gl.TEXTURE_MIN_FILTER, gl.LINEAR)
      set(gl.TEXTURE_WRAP_S, gl.CLAMP_TO_EDGE)
      set(gl.TEXTURE_WRAP_T, gl.CLAMP_TO_EDGE)
    }
    set(gl.TEXTURE_MAG_FILTER, gl.LINEAR)
    return texture
  }

  return {
    gl,
    setModel,
    tryOut,
    frame,
    render: () => render(),
    picture: () => orders?.picture() ?? canvas,
  }
}

function mirrors(m: Matrix) {
  const v = (i: number) => m[i] as number
  return (
    v(0) * (v(5) * v(10) - v(6) * v(9)) -
      v(4) * (v(1) * v(10) - v(2) * v(9)) +
      v(8) * (v(1) * v(6) - v(2) * v(5)) <
    0
  )
}
