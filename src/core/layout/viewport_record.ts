import { isStandalone } from '../platform/platform'
import { _runLog } from '../runlog/runlog'

/** Some phones leave a dead strip below the picture. Once per start the log tells what the page measured. */
export function startViewportRecord() {
  setTimeout(() => {
    const canvas = document.getElementById('c') as HTMLCanvasElement | null
    const overlay = document.getElementById('lockOverlay')
    const box = canvas?.getBoundingClientRect()
    const probe = document.getElementById('vphProbe')?.getBoundingClientRect().height
    _runLog(
      'vpdiag2',
      `ih=${innerHeight} vvh=${Math.round(visualViewport?.height ?? -1)} sh=${screen?.height ?? -1} ` +
        `dpr=${devicePixelRatio || 1} prH=${Math.round(probe ?? -1)} cvh=${Math.round(box?.height ?? -1)} ` +
        `cvb=${Math.round(box?.bottom ?? -1)} buf=${canvas?.height ?? -1} ` +
        `lod=${overlay ? getComputedStyle(overlay).display : '-'} px=${pixel(canvas)} sa=${isStandalone ? 1 : 0}`,
    )
  }, 1800)
}

function pixel(canvas: HTMLCanvasElement | null) {
  try {
    return (
      canvas
        ?.getContext('2d')
        ?.getImageData(0, canvas.height - 2, 1, 1)
        .data.join(',') ?? 'NA'
    )
  } catch {
    return 'NA'
  }
}
