import { type Color, Matrix3, Vector3 } from 'three';

// The toolkit's ACES filmic curve (a fit by Stephen Hill), as its shaders have it
const INTO = new Matrix3(0.59719, 0.35458, 0.04823, 0.076, 0.90834, 0.01566, 0.0284, 0.13383, 0.83777);
const OUT_OF = new Matrix3(1.60475, -0.53108, -0.07367, -0.10208, 1.10813, -0.00605, -0.00327, -0.07276, 1.07602);
const WHITE = 0.6;

const channels = new Vector3();

/** Turns a colour of the scene into what the renderer makes of it on the screen. */
export function toneMap(colour: Color, exposure: number): Color {
  channels.set(colour.r, colour.g, colour.b).multiplyScalar(exposure / WHITE);
  channels.applyMatrix3(INTO);
  channels.set(curve(channels.x), curve(channels.y), curve(channels.z)).applyMatrix3(OUT_OF).clampScalar(0, 1);
  return colour.setRGB(channels.x, channels.y, channels.z);
}

function curve(value: number): number {
  return (value * (value + 0.0245786) - 0.000090537) / (value * (0.983729 * value + 0.432951) + 0.238081);
}
