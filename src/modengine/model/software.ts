// Without a graphics processor, a program stands in for it. It paints one pixel after the other, beside the page, but whoever
// takes its canvas waits until it is done. So each picture is ordered, and taken once it is there.

const PROGRAMS = /swiftshader|llvmpipe|softpipe|basic render|software/i

export function isSoftware(gl: WebGLRenderingContext) {
  const named = gl.getExtension('WEBGL_debug_renderer_info')
  return PROGRAMS.test(String(gl.getParameter(named ? named.UNMASKED_RENDERER_WEBGL : gl.RENDERER)))
}

export function makeOrders(gl: WebGL2RenderingContext) {
  const canvas = new OffscreenCanvas(1, 1)
  const pen = canvas.getContext('2d', { willReadFrequently: true }) as OffscreenCanvasRenderingContext2D
  const buffer = gl.createBuffer()
  let image = new ImageData(1, 1)
  let rows = new Uint32Array()
  let done: WebGLSync | null = null

  function order() {
    const { width, height } = gl.canvas
    gl.bindBuffer(gl.PIXEL_PACK_BUFFER, buffer)
    if (!rows.length || image.width !== width || image.height !== height) {
      Object.assign(canvas, { width, height })
      image = new ImageData(width, height)
      rows = new Uint32Array(width * height)
      // Of lists that are meant for reading, browsers keep a copy, which takes them longer than the reading.
      gl.bufferData(gl.PIXEL_PACK_BUFFER, rows.byteLength, gl.STREAM_COPY)
    }
    gl.readPixels(0, 0, width, height, gl.RGBA, gl.UNSIGNED_BYTE, 0)
    gl.bindBuffer(gl.PIXEL_PACK_BUFFER, null)
    gl.deleteSync(done)
    done = gl.fenceSync(gl.SYNC_GPU_COMMANDS_COMPLETE, 0)
    gl.flush()
  }

  /** The last picture that is there. */
  function picture() {
    if (!done || gl.getSyncParameter(done, gl.SYNC_STATUS) !== gl.SIGNALED) return canvas
    gl.deleteSync(done)
    done = null
    gl.bindBuffer(gl.PIXEL_PACK_BUFFER, buffer)
    gl.getBufferSubData(gl.PIXEL_PACK_BUFFER, 0, rows)
    gl.bindBuffer(gl.PIXEL_PACK_BUFFER, null)
    const { width, height, data } = image
    const pixels = new Uint32Array(data.buffer)
    // The lowest row comes first.
    for (let row = 0; row < height; row++)
      pixels.set(rows.subarray(row * width, (row + 1) * width), (height - 1 - row) * width)
    pixels.forEach((pixel, i) => {
      const alpha = pixel >>> 24
      if (alpha === 0 || alpha === 255) return
      // At the edges, colours are as faint as they are transparent; a page's image has them in full.
      for (let k = 4 * i; k < 4 * i + 3; k++) data[k] = ((data[k] as number) * 255) / alpha
    })
    pen.putImageData(image, 0, 0)
    return canvas
  }

  return { order, picture, waits: () => !!done }
}
