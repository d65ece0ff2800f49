import { type Color, ShaderChunk } from 'three';

// The filmic curves of three.js darken everything that is darker than a lit road at dusk, so the land would be black at
// night. This curve leaves colours unchanged up to the shoulder. Brighter ones are compressed by the same factor in all
// channels, which preserves hues. Values were chosen by eye.
const SHOULDER = 0.58;
/** How quickly colours turn white when they are too bright for the screen. */
const BLEACH = 0.22;

const TONE_CURVE = /* glsl */ `vec3 CustomToneMapping( vec3 color ) {
  color = max( color * toneMappingExposure, 0.0 );
  float peak = max( color.r, max( color.g, color.b ) );
  if ( peak <= ${SHOULDER} ) return color;
  float room = 1.0 - ${SHOULDER};
  float bent = 1.0 - room * room / ( peak - ${SHOULDER} + room );
  return mix( vec3( bent ), color * bent / peak, 1.0 / ( 1.0 + ${BLEACH} * ( peak - bent ) ) );
}`;
const DEFAULT_CURVE = 'vec3 CustomToneMapping( vec3 color ) { return color; }';

/**
 * Replaces the `CustomToneMapping` function of three.js by the scene's curve, for all shaders that are compiled later.
 */
export function installToneCurve(): void {
  ShaderChunk.tonemapping_pars_fragment = ShaderChunk.tonemapping_pars_fragment.replace(DEFAULT_CURVE, TONE_CURVE);
}

/** Applies the renderer's exposure and tone mapping to a colour. */
export function applyToneMapping(colour: Color, exposure: number): Color {
  colour.multiplyScalar(exposure);
  const peak = Math.max(colour.r, colour.g, colour.b);
  if (peak <= SHOULDER) return colour;
  const headroom = 1 - SHOULDER;
  const compressedPeak = 1 - (headroom * headroom) / (peak - SHOULDER + headroom);
  const saturation = 1 / (1 + BLEACH * (peak - compressedPeak));
  const adjustChannel = (channel: number) =>
    compressedPeak + ((channel * compressedPeak) / peak - compressedPeak) * saturation;
  return colour.setRGB(adjustChannel(colour.r), adjustChannel(colour.g), adjustChannel(colour.b));
}
