import { shaderProgram } from '../../core/shaders'

export interface Program {
  made: WebGLProgram
  /** Four numbers that tell it how to draw. */
  how: WebGLUniformLocation | null
}

/** All programs share one list of attributes: each keeps its number, and with it its buffer. */
const ATTRIBUTES = ['place', 'light', 'edge', 'corner', 'part', 'stretch']
const placeOf = (attribute: string) => ATTRIBUTES.indexOf(attribute)

/** The bound buffer holds an attribute: so many numbers for each corner, of `stride`, from number `at` on. */
export function attribute(gl: WebGLRenderingContext, name: string, size: number, stride = size, at = 0) {
  gl.enableVertexAttribArray(placeOf(name))
  gl.vertexAttribPointer(placeOf(name), size, gl.FLOAT, false, stride * 4, at * 4)
}

export function program(gl: WebGLRenderingContext, vertex: string, fragment: string): Program {
  const made = shaderProgram(gl, vertex, fragment, ATTRIBUTES)
  return { made, how: gl.getUniformLocation(made, 'how') }
}
