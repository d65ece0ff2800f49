/*
 * Draws a soft glow along line segments as flat bands that turn towards the screen. The CPU side
 * stores four corners for each segment, and each corner carries both ends of its segment. From
 * these the vertex shader widens the band in pixels, and the fragment shader fades it across its
 * width. The shader needs the current size of the drawing buffer, which is refreshed before each
 * draw.
 */
import { AdditiveBlending, BufferGeometry, Color, Float32BufferAttribute, Mesh, ShaderMaterial, Vector2 } from 'three';

export type EdgeHalo = Mesh<BufferGeometry, ShaderMaterial>;

export const HALO_BRIGHTNESS = 1.2;
/** Corners of the band that is drawn for a segment: position across it, and along it. */
const CORNERS = [
  [-1, 0],
  [1, 0],
  [-1, 1],
  [1, 1],
];
/**
 * Two triangles that share the diagonal between corners 2 and 1.
 */
const TRIANGLES = [0, 2, 1, 2, 3, 1];

/**
 * Both ends are projected, and their difference is scaled to pixels so that `sideways` is
 * perpendicular on the screen at any aspect ratio. The tiny added vector keeps `normalize` from
 * dividing by zero when both ends fall on one point. Clip space is 2 units wide, so an offset of
 * 5.5 / resolution moves a corner by 2.75 pixels to its side. Multiplying by w cancels the later
 * perspective division.
 */
const VERTEX_SHADER = /* glsl */ `
#include <common>
#include <logdepthbuf_pars_vertex>
uniform vec2 resolution;
attribute vec3 edgeStart;
attribute vec3 edgeEnd;
attribute vec2 edgeCoord;
varying float vAcross;
void main() {
  vec4 a = projectionMatrix * modelViewMatrix * vec4(edgeStart, 1.0);
  vec4 b = projectionMatrix * modelViewMatrix * vec4(edgeEnd, 1.0);
  vec2 delta = (b.xy / b.w - a.xy / a.w) * resolution;
  vec2 sideways = normalize(vec2(-delta.y, delta.x) + vec2(0.000001));
  gl_Position = mix(a, b, edgeCoord.y);
  gl_Position.xy += sideways * edgeCoord.x * 5.5 / resolution * gl_Position.w;
  vAcross = edgeCoord.x;
  #include <logdepthbuf_vertex>
}`;

/**
 * The glow is strongest on the line, with an alpha of 0.7. Halfway to the edge it is about 0.2,
 * and the smoothstep brings it to exactly 0 at the edge.
 */
const FRAGMENT_SHADER = /* glsl */ `
#include <common>
#include <logdepthbuf_pars_fragment>
uniform vec3 edgeColor;
uniform float brightness;
varying float vAcross;
void main() {
  #include <logdepthbuf_fragment>
  float glow = exp(-5.0 * vAcross * vAcross) * (1.0 - smoothstep(0.8, 1.0, abs(vAcross)));
  gl_FragColor = vec4(edgeColor * brightness, 0.7 * glow);
  #include <colorspace_fragment>
}`;

/**
 * Creates a glow along lines that is 5.5 pixels wide at any distance. Each segment is six numbers: its start, then its
 * end.
 */
export function createEdgeHalo(segments: readonly number[], color = 0x4899e0): EdgeHalo {
  const corners = { position: [] as number[], edgeStart: [] as number[], edgeEnd: [] as number[] };
  const [coords, index]: number[][] = [[], []];
  for (let at = 0; at < segments.length; at += 6) {
    const [start, end] = [segments.slice(at, at + 3), segments.slice(at + 3, at + 6)];
    // Must run before this segment's corners are added, because `coords` then tells how many
    // vertices exist. For the second segment it holds 8 numbers, so the indices start at 4.
    index.push(...TRIANGLES.map((corner) => coords.length / 2 + corner));
    for (const [across, along] of CORNERS) {
      // The shader doesn't read `position`. It holds the segment's bare ends, so that the bounding
      // sphere below covers the lines and culling works.
      corners.position.push(...(along ? end : start));
      corners.edgeStart.push(...start);
      corners.edgeEnd.push(...end);
      coords.push(across, along);
    }
  }
  const geometry = new BufferGeometry().setIndex(index);
  for (const [name, values] of Object.entries(corners))
    geometry.setAttribute(name, new Float32BufferAttribute(values, 3));
  geometry.setAttribute('edgeCoord', new Float32BufferAttribute(coords, 2));
  geometry.computeBoundingSphere();

  const resolution = new Vector2(1280, 720);
  const material = new ShaderMaterial({
    vertexShader: VERTEX_SHADER,
    fragmentShader: FRAGMENT_SHADER,
    uniforms: {
      edgeColor: { value: new Color(color) },
      resolution: { value: resolution },
      brightness: { value: HALO_BRIGHTNESS },
    },
    transparent: true,
    depthWrite: false,
    blending: AdditiveBlending,
  });
  const halo = new Mesh(geometry, material);
  halo.name = 'Soft emissive edge halo';
  halo.onBeforeRender = (renderer) => {
    // Writes into the same vector that the uniform holds, so the width stays right after a resize
    // or a change of pixel ratio.
    renderer.getDrawingBufferSize(resolution);
  };
  return halo;
}
