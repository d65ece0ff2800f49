import { type Color, ShaderChunk } from 'three';

// The toolkit's filmic curves crush what is darker than a lit road at dusk: by night the whole land would be black. This
// one leaves colours as they are up to the shoulder and bends only what is brighter, all channels alike, so that hues
// stay. Values by eye.
const SHOULDER = 0.58;
/** How soon a light that is too bright for the screen turns white. */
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

/** Gives the toolkit's `CustomToneMapping` the scene's curve. Shaders that are compiled later have it. */
export function installToneCurve(): void {
  ShaderChunk.tonemapping_pars_fragment = ShaderChunk.tonemapping_pars_fragment.replace(PLACE, CURVE);
}

/** Turns a colour of the scene into what the renderer makes of it on the screen. */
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
