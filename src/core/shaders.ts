/** A program for the graphics processor. Each attribute has its number in the list. Throws, with a word for the user, when
 *  the driver refuses it. */
export function shaderProgram(
  gl: WebGLRenderingContext,
  vertex: string,
  fragment: string,
  attributes: readonly string[],
): WebGLProgram {
  const program = gl.createProgram()
  for (const [kind, text] of [
    [gl.VERTEX_SHADER, vertex],
    [gl.FRAGMENT_SHADER, fragment],
  ] as const) {
    const shader = gl.createShader(kind)
    if (!shader) throw new Error('着色器编译失败: ')
    gl.shaderSource(shader, text)
    gl.compileShader(shader)
    if (!gl.getShaderParameter(shader, gl.COMPILE_STATUS))
      throw new Error(`着色器编译失败: ${gl.getShaderInfoLog(shader)}`)
    gl.attachShader(program, shader)
  }
  attributes.forEach((name, place) => {
    gl.bindAttribLocation(program, place, name)
  })
  gl.linkProgram(program)
  if (!gl.getProgramParameter(program, gl.LINK_STATUS))
    throw new Error(`着色器链接失败: ${gl.getProgramInfoLog(program)}`)
  return program
}
