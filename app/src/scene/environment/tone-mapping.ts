import { type Color, ShaderChunk } from 'three';

// The filmic curves of three.js darken everything that is darker than a lit road at dusk, so the land would be black at
// night. This curve leaves colours unchanged up to the shoulder. Brighter ones are compressed by the same factor in all
// channels, which preserves hues. Values were chosen by eye.
const SHOULDER = 0.58;
/** How quickly colours turn white when they are too bright for the screen. */
const BLEACH = 0.22;

const CURVE = /* glsl */ `vec3 CustomToneMapping( vec3 color ) {
  color = max( color * toneMappingExposure, 0.0 );
  float peak = max( color.r, max( color.g, color.b ) );
  if ( peak <= ${SHOULDER} ) return color;
  float room = 1.0 - ${SHOULDER};
  float bent = 1.0 - room * room / ( peak - ${SHOULDER} + room );
  return mix( vec3( bent ), color * bent / peak, 1.0 / ( 1.0 + ${BLEACH} * ( peak - bent ) ) );
}`;
const PLACE = 'vec3 CustomToneMapping( vec3 color ) { return color; }';

/**
 * Replaces the `CustomToneMapping` function of three.js by the scene's curve, for all shaders that are compiled later.
 */
export function installToneCurve(): void {
  ShaderChunk.tonemapping_pars_fragment = ShaderChunk.tonemapping_pars_fragment.replace(PLACE, CURVE);
}

/** Applies the renderer's exposure and tone mapping to a colour. */
export function toneMap(colour: Color, exposure: number): Color {
  colour.multiplyScalar(exposure);
  const peak = Math.max(colour.r, colour.g, colour.b);
  if (peak <= SHOULDER) return colour;
  const room = 1 - SHOULDER;
  const bent = 1 - (room * room) / (peak - SHOULDER + room);
  const kept = 1 / (1 + BLEACH * (peak - bent));
  const mix = (channel: number) => bent + ((channel * bent) / peak - bent) * kept;
  return colour.setRGB(mix(colour.r), mix(colour.g), mix(colour.b));
}
