import { shaderProgram } from '../../core/shaders'
import { MAX_BONES } from './glb'

// The shader program. Joints come as three rows of a matrix: 64 whole ones are more than some phones can hold.

const VERTEX = `
attribute vec3 aPos;
attribute vec3 aNrm;
attribute vec2 aUV;
attribute vec4 aJoints;
attribute vec4 aWeights;
uniform mat4 uProj;
uniform mat4 uView;
uniform mat4 uWorld;
uniform vec4 uBones[${3 * MAX_BONES}];
uniform int uSkinned;
varying vec3 vPos;
varying vec3 vNrm;
varying vec2 vUV;

void main() {
  vec3 p = aPos;
  vec3 n = aNrm;
  if (uSkinned == 1) {
    p = vec3(0.0);
    n = vec3(0.0);
    vec4 pos = vec4(aPos, 1.0);
    for (int k = 0; k < 4; k++) {
      float weight = aWeights[k];
      int i = 3 * int(clamp(aJoints[k] + 0.5, 0.0, ${MAX_BONES - 1}.5));
      vec4 a = uBones[i];
      vec4 b = uBones[i + 1];
      vec4 c = uBones[i + 2];
      p += weight * vec3(dot(a, pos), dot(b, pos), dot(c, pos));
      n += weight * vec3(dot(a.xyz, aNrm), dot(b.xyz, aNrm), dot(c.xyz, aNrm));
    }
  }
  vec4 world = uWorld * vec4(p, 1.0);
  vPos = world.xyz;
  vNrm = mat3(uWorld) * n;
  vUV = aUV;
  gl_Position = uProj * uView * world;
}`

const FRAGMENT = `
precision mediump float;
uniform vec4 uBaseColor;
uniform sampler2D uTex;
uniform int uHasTex;
uniform vec3 uCamPos;
uniform float uGlow;
uniform float uLevel;
varying vec3 vPos;
varying vec3 vNrm;
varying vec2 vUV;

void main() {
  vec3 base = uBaseColor.rgb;
  if (uHasTex == 1) base *= texture2D(uTex, vUV).rgb;
  vec3 n = normalize(vNrm);
  float d1 = max(dot(n, normalize(vec3(0.5, 0.8, 0.9))), 0.0);
  float d2 = max(dot(n, normalize(vec3(-0.6, -0.3, 0.5))), 0.0);
  float rim = pow(1.0 - max(dot(n, normalize(uCamPos - vPos)), 0.0), 2.2);
  float m = 0.5 + 0.5 * sin(uLevel * 6.2831);
  vec3 light = mix(vec3(0.25, 0.72, 1.0), vec3(0.78, 0.42, 1.0), m);
  vec3 colour = base * (0.34 + 0.62 * d1 + 0.22 * d2) + light * rim * uGlow * 1.5 + base * uGlow * 0.14;
  gl_FragColor = vec4(colour, uBaseColor.a);
}`

const ATTRIBUTES = ['aPos', 'aNrm', 'aUV', 'aJoints', 'aWeights'] as const
const UNIFORMS = [
  ...(['uProj', 'uView', 'uWorld', 'uBones', 'uSkinned'] as const),
  ...(['uBaseColor', 'uTex', 'uHasTex', 'uCamPos', 'uGlow', 'uLevel'] as const),
]
export type Attribute = (typeof ATTRIBUTES)[number]

export function buildProgram(gl: WebGLRenderingContext) {
  const program = shaderProgram(gl, VERTEX, FRAGMENT, ATTRIBUTES)
  const uniforms = Object.fromEntries(UNIFORMS.map((name) => [name, gl.getUniformLocation(program, name)]))
  return { program, uniforms: uniforms as Record<(typeof UNIFORMS)[number], WebGLUniformLocation | null> }
}
/** Where an attribute stands in every program. */
export const placeOf = (name: Attribute) => ATTRIBUTES.indexOf(name)
