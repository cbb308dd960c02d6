import { parseGLB } from './glb'
import { PRESETS } from './motion'
import { createRenderer } from './renderer'

// Everything about 3D: a script of its own, which the engine loads with the first figure.

const api = { create: createRenderer, parseGLB, PRESETS }
export type Mode3DApi = typeof api
export type { Model3dRenderer } from './renderer'

window.Mode3D = api
