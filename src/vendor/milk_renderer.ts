import butterchurn from 'butterchurn'

/** The package draws on an OffscreenCanvas wherever there is one; that of Safari 16 has no WebGL. */
const flat = window.OffscreenCanvas
const unfit = !!flat && !new flat(1, 1).getContext('webgl2')

window.butterchurn = {
  createVisualizer(...args) {
    if (unfit) Object.assign(window, { OffscreenCanvas: undefined })
    try {
      return butterchurn.createVisualizer(...args)
    } finally {
      if (unfit) window.OffscreenCanvas = flat
    }
  },
}
