const COLOUR = [24, 96, 192, 255]
const SIDE = 4

/** Cautious browsers give noise to a page that reads what it has drawn. Asked of an empty canvas, which stays so. */
export function readsTrue(pen: CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D) {
  pen.fillStyle = `rgb(${COLOUR.slice(0, 3)})`
  pen.fillRect(0, 0, SIDE, SIDE)
  const { data } = pen.getImageData(0, 0, SIDE, SIDE)
  pen.clearRect(0, 0, SIDE, SIDE)
  // Some change only the last bits: nobody sees that.
  return data.every((value, i) => Math.abs(value - (COLOUR[i % 4] as number)) < 9)
}
