/** A program for the graphics processor. Each attribute has its number in the list. Throws, with a word for the user, when
 *  the driver refuses it. */
export function shaderProgram(
  gl: WebGLRenderingContext,
  vertex: string,
  fragment: string,
  attributes: readonly string[],
): WebGLProgram {
  const program = gl.createProgram()
  const shaders = [gl.VERTEX_SHADER, gl.FRAGMENT_SHADER].map((kind, i) => {
    const shader = gl.createShader(kind) as WebGLShader
    gl.shaderSource(shader, i ? fragment : vertex)
    gl.compileShader(shader)
    gl.attachShader(program, shader)
    return shader
  })
  attributes.forEach((name, place) => {
    gl.bindAttribLocation(program, place, name)
  })
  gl.linkProgram(program)
  // The only question: for each answer the page stands still.
  if (gl.getProgramParameter(program, gl.LINK_STATUS)) return program
  for (const shader of shaders)
    if (!gl.getShaderParameter(shader, gl.COMPILE_STATUS))
      throw new Error(`着色器编译失败: ${gl.getShaderInfoLog(shader)}`)
  throw new Error(`着色器链接失败: ${gl.getProgramInfoLog(program)}`)
}
