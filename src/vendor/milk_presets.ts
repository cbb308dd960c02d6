import presets from 'butterchurn-presets/all.js'
import images from 'butterchurn-presets/imageData.js'

/** They stay black or white, or fail in every frame. */
const NOTHING_TO_SEE = [
  'Flexi + Martin - astral projection',
  'LuxXx - Play v3 (the war within all of us)',
  'MilkDrop2077.R002',
  'yin - 191 - Temporal singularities',
  'cope - the drain to heaven',
  'Rovastar + Geiss - Snapshot Of Space (LSB mix)',
  'Waltra - Cosmic Wind',
  'Waltra - Square Orgy',
  'yin - 190 - Temporal fluctuations',
  '_Mig_056',
  'martin - starfield sectors',
  'Martin N AdamFX Infusion = Phat+Yin+Eo.S_Mandala Chaser Ft AdamFX n Martin - The Beast Mandala Chaser FX H',
  'Rovastar & Loadus + Zylot - FractalDrop (Spark Machine v2.0)',
  'Rovastar - Hyperspace',
]
for (const name of NOTHING_TO_SEE) delete presets[name]

window.butterchurnPresets = { getPresets: () => presets, images }
