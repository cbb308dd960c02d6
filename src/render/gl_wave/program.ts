export interface Program {
  made: WebGLProgram
  /** Four numbers that tell it how to draw. */
  how: WebGLUniformLocation | null
}

/** All programs share one list of attributes: each keeps its number, and with it its buffer. */
const ATTRIBUTES = ['place', 'light', 'edge', 'corner', 'part', 'stretch']
export const placeOf = (attribute: string) => ATTRIBUTES.indexOf(attribute)

/** The bound buffer holds an attribute: so many numbers for each corner, of `stride`, from number `at` on. */
export function attribute(gl: WebGLRenderingContext, name: string, size: number, stride = size, at = 0) {
  gl.enableVertexAttribArray(placeOf(name))
  gl.vertexAttribPointer(placeOf(name), size, gl.FLOAT, false, stride * 4, at * 4)
}

export function program(gl: WebGLRenderingContext, vertex: string, fragment: string): Program {
  const made = gl.createProgram()
  for (const [kind, text] of [
    [gl.VERTEX_SHADER, vertex],
    [gl.FRAGMENT_SHADER, fragment],
  ] as const) {
    const shader = gl.createShader(kind)
    if (!shader) throw new Error('no shader')
    gl.shaderSource(shader, text)
    gl.compileShader(shader)
    if (!gl.getShaderParameter(shader, gl.COMPILE_STATUS))
      throw new Error(gl.getShaderInfoLog(shader) || 'shader')
    gl.attachShader(made, shader)
  }
  ATTRIBUTES.forEach((name, place) => {
    gl.bindAttribLocation(made, place, name)
  })
  gl.linkProgram(made)
  if (!gl.getProgramParameter(made, gl.LINK_STATUS)) throw new Error(gl.getProgramInfoLog(made) || 'link')
  return { made, how: gl.getUniformLocation(made, 'how') }
}
