import { MeshStandardMaterial, type MeshStandardMaterialParameters } from 'three';

const GLASS = { dark: 0x193e4c, lit: 0xffe7c1, glow: 1.1 };

const paint = (name: string, color: number, roughness: number, more: MeshStandardMaterialParameters = {}) =>
  new MeshStandardMaterial({ name, color, roughness, ...more });
const glowing = (name: string) => paint(name, GLASS.dark, 0.25, { emissive: GLASS.lit, emissiveIntensity: 0 });

/** Shared by guideways, stops and trains. The colours are estimated. */
export const apmMaterials = {
  white: paint('white', 0xeef2f3, 0.45),
  blue: paint('blue', 0x367fbd, 0.45),
  glass: paint('glass', GLASS.dark, 0.2, { metalness: 0.25 }),
  steel: paint('steel', 0x9aa7ae, 0.45, { metalness: 0.4 }),
  dark: paint('dark', 0x2b343a, 0.8),
  concrete: paint('concrete', 0xb9c0c1, 0.9),
  light: paint('light', 0xdff1ff, 0.3, { emissive: 0xbfe2ff, emissiveIntensity: 1 }),
  cabin: glowing('cabin'),
  stationGlass: glowing('stationGlass'),
};

/** Makes the windows of all trains and stops glow at night. */
export function setApmNight(on: boolean): void {
  for (const glass of [apmMaterials.cabin, apmMaterials.stationGlass]) {
    glass.color.setHex(on ? GLASS.lit : GLASS.dark);
    glass.emissiveIntensity = on ? GLASS.glow : 0;
  }
}
