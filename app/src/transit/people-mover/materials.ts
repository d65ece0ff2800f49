import { MeshStandardMaterial, type MeshStandardMaterialParameters } from 'three';

const GLASS = { dark: 0x193e4c, lit: 0xffe7c1, glow: 1.1 };

const createMaterial = (name: string, color: number, roughness: number, options: MeshStandardMaterialParameters = {}) =>
  new MeshStandardMaterial({ name, color, roughness, ...options });
/** Creates glass that `setApmNight` can light up. */
const createWindowGlass = (name: string) =>
  createMaterial(name, GLASS.dark, 0.25, { emissive: GLASS.lit, emissiveIntensity: 0 });

/** Shared by guideways, stops and trains. The colours are estimated. */
export const apmMaterials = {
  white: createMaterial('white', 0xeef2f3, 0.45),
  blue: createMaterial('blue', 0x367fbd, 0.45),
  glass: createMaterial('glass', GLASS.dark, 0.2, { metalness: 0.25 }),
  steel: createMaterial('steel', 0x9aa7ae, 0.45, { metalness: 0.4 }),
  dark: createMaterial('dark', 0x2b343a, 0.8),
  concrete: createMaterial('concrete', 0xb9c0c1, 0.9),
  light: createMaterial('light', 0xdff1ff, 0.3, { emissive: 0xbfe2ff, emissiveIntensity: 1 }),
  cabin: createWindowGlass('cabin'),
  stationGlass: createWindowGlass('stationGlass'),
};

/** Makes the windows of all trains and stops glow at night. */
export function setApmNight(on: boolean): void {
  for (const glass of [apmMaterials.cabin, apmMaterials.stationGlass]) {
    glass.color.setHex(on ? GLASS.lit : GLASS.dark);
    glass.emissiveIntensity = on ? GLASS.glow : 0;
  }
}
