import { type Color, MathUtils, ShaderChunk } from 'three';

// The filmic curves of three.js darken everything that is darker than a lit road at dusk, so the land would be black at
// night. This one has the form of the Khronos PBR Neutral curve: colours stay unchanged until their brightest channel
// reaches `COMPRESSION_START`. Brighter ones are compressed by the same factor in all channels, which preserves hues.
// Values were chosen by eye.
const COMPRESSION_START = 0.58;
/** How quickly colours turn white when they are too bright for the screen. */
const DESATURATION = 0.22;

const TONE_CURVE = /* glsl */ `vec3 CustomToneMapping( vec3 color ) {
  color = max( color * toneMappingExposure, 0.0 );
  float peak = max( color.r, max( color.g, color.b ) );
  if ( peak <= ${COMPRESSION_START} ) return color;
  float headroom = 1.0 - ${COMPRESSION_START};
  float compressedPeak = 1.0 - headroom * headroom / ( peak - ${COMPRESSION_START} + headroom );
  float saturation = 1.0 / ( 1.0 + ${DESATURATION} * ( peak - compressedPeak ) );
  return mix( vec3( compressedPeak ), color * compressedPeak / peak, saturation );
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
  if (peak <= COMPRESSION_START) return colour;
  const headroom = 1 - COMPRESSION_START;
  const compressedPeak = 1 - (headroom * headroom) / (peak - COMPRESSION_START + headroom);
  const saturation = 1 / (1 + DESATURATION * (peak - compressedPeak));
  const compress = (channel: number) => MathUtils.lerp(compressedPeak, (channel * compressedPeak) / peak, saturation);
  return colour.setRGB(compress(colour.r), compress(colour.g), compress(colour.b));
}
