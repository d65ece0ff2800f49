import { CanvasTexture, MeshBasicMaterial, MeshStandardMaterial, SRGBColorSpace } from 'three';
import type { AirportMrtType } from './report';
import { airportMrtTrainSpecs, STEEL } from './train-specs';

const lit = (name: string, color: number, roughness: number, metalness = 0, emissive = 0, emissiveIntensity = 0) =>
  new MeshStandardMaterial({ name, color, roughness, metalness, emissive, emissiveIntensity });
const unlit = (name: string, color: number) => new MeshBasicMaterial({ name, color });

const createMaterials = (type: AirportMrtType) => ({
  steel: lit('steel', STEEL, 0.48, 0.55),
  roof: lit('roof', 0xd8dce0, 0.7, 0.2),
  stripe: lit('stripe', airportMrtTrainSpecs[type].stripe, 0.4, 0.2),
  glass: lit('glass', 0x183442, 0.17, 0.3, 0x416d80, 0.12),
  cabinGlass: lit('cabinGlass', 0x183442, 0.2, 0.1, 0xffe4b4, 0),
  interiorLamp: unlit('interiorLamp', 0xffe8bd),
  dark: lit('dark', 0x20282e, 0.7),
  seam: lit('seam', 0x72818b, 0.6),
  lamp: unlit('lamp', 0xfff3c6),
  tail: unlit('tail', 0xfa474b),
});

export type CarMaterials = ReturnType<typeof createMaterials>;

const materials: Partial<Record<AirportMrtType, CarMaterials>> = {};
const brands: Partial<Record<AirportMrtType, MeshBasicMaterial>> = {};

export const carMaterials = (type: AirportMrtType): CarMaterials => (materials[type] ??= createMaterials(type));

/** Returns the material of the lettering on a car's side. Undefined where no canvas is available, as in unit tests. */
export function serviceBrandMaterial(type: AirportMrtType): MeshBasicMaterial | undefined {
  if (brands[type] || typeof document === 'undefined') return brands[type];
  const canvas = Object.assign(document.createElement('canvas'), { width: 1024, height: 128 });
  const pen = canvas.getContext('2d');
  if (!pen) return undefined;
  Object.assign(pen, { fillStyle: '#fff', font: '600 58px sans-serif', textAlign: 'center', textBaseline: 'middle' });
  pen.fillText(airportMrtTrainSpecs[type].lettering, canvas.width / 2, canvas.height / 2);
  const map = new CanvasTexture(canvas);
  map.colorSpace = SRGBColorSpace;
  map.anisotropy = 4;
  brands[type] = new MeshBasicMaterial({ map, transparent: true, depthWrite: false });
  return brands[type];
}
