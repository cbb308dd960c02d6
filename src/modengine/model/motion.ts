// How the figures move to the music.

/** The music, smoothed. */
export interface Heard {
  bass: number
  mid: number
  treble: number
  level: number
}

export interface MotionState {
  off: [x: number, y: number, z: number]
  /** Radians. */
  rot: [x: number, y: number, z: number]
  scale: number
  glow: number
  animSpeed: number
}

export interface MotionPreset {
  label: string
  /** The animation that is wanted, as a part of its name. */
  animName: string
  scaleAdj: number
  drive(st: MotionState, heard: Heard, t: number): void
}

export const PRESETS: Record<string, MotionPreset> = {
  robot: {
    label: '机器人',
    animName: 'Dance',
    scaleAdj: 1,
    drive(st, { bass, mid, treble, level }, t) {
      st.animSpeed = 0.55 + 1.3 * level + 0.45 * bass
      st.scale = 1 + 0.15 * bass
      st.off[1] = 0.06 * bass
      st.rot[0] = 0.03 * Math.sin(0.9 * t)
      st.rot[1] = 0.45 * Math.sin(0.27 * t) + 0.18 * mid
      st.rot[2] = -0.1 * mid + 0.02 * Math.sin(1.3 * t)
      st.glow = 0.22 + 0.95 * treble
    },
  },
  car: {
    label: '跑车',
    animName: '',
    scaleAdj: 1,
    drive(st, { bass, mid, treble, level }, t) {
      st.animSpeed = 1
      st.scale = 1 + 0.05 * level
      st.off[1] = 0.11 * bass + 0.012 * Math.sin(2.2 * t)
      st.rot[0] = -0.07 * mid + 0.05 * bass
      st.rot[1] = 0.35 * t
      st.rot[2] = 0.02 * Math.sin(1.6 * t) + 0.05 * treble
      st.glow = 0.2 + 0.85 * treble
    },
  },
}
