import { CanvasTexture, MeshBasicMaterial, MeshStandardMaterial, SRGBColorSpace } from 'three';
import type { AirportMrtType } from './report';
import { airportMrtTrainSpecs, STEEL } from './train-specs';

const litMaterial = (
  name: string,
  color: number,
  roughness: number,
  metalness = 0,
  emissive = 0,
  emissiveIntensity = 0,
) => new MeshStandardMaterial({ name, color, roughness, metalness, emissive, emissiveIntensity });
const unlitMaterial = (name: string, color: number) => new MeshBasicMaterial({ name, color });

const createMaterials = (type: AirportMrtType) => ({
  steel: litMaterial('steel', STEEL, 0.48, 0.55),
  roof: litMaterial('roof', 0xd8dce0, 0.7, 0.2),
  stripe: litMaterial('stripe', airportMrtTrainSpecs[type].stripe, 0.4, 0.2),
  glass: litMaterial('glass', 0x183442, 0.17, 0.3, 0x416d80, 0.12),
  cabinGlass: litMaterial('cabinGlass', 0x183442, 0.2, 0.1, 0xffe4b4, 0),
  interiorLamp: unlitMaterial('interiorLamp', 0xffe8bd),
  dark: litMaterial('dark', 0x20282e, 0.7),
  seam: litMaterial('seam', 0x72818b, 0.6),
  lamp: unlitMaterial('lamp', 0xfff3c6),
  tail: unlitMaterial('tail', 0xfa474b),
});

export type CarMaterials = ReturnType<typeof createMaterials>;

const materials: Partial<Record<AirportMrtType, CarMaterials>> = {};
const letteringMaterials: Partial<Record<AirportMrtType, MeshBasicMaterial>> = {};

export const carMaterials = (type: AirportMrtType): CarMaterials => (materials[type] ??= createMaterials(type));

/** Returns the material of the lettering on a car's side. Undefined where no canvas is available, as in unit tests. */
export function serviceBrandMaterial(type: AirportMrtType): MeshBasicMaterial | undefined {
  if (letteringMaterials[type] || typeof document === 'undefined') return letteringMaterials[type];
  const canvas = Object.assign(document.createElement('canvas'), { width: 1024, height: 128 });
  const context = canvas.getContext('2d');
  if (!context) return undefined;
  Object.assign(context, {
    fillStyle: '#fff',
    font: '600 58px sans-serif',
    textAlign: 'center',
    textBaseline: 'middle',
  });
  context.fillText(airportMrtTrainSpecs[type].lettering, canvas.width / 2, canvas.height / 2);
  const map = new CanvasTexture(canvas);
  map.colorSpace = SRGBColorSpace;
  map.anisotropy = 4;
  letteringMaterials[type] = new MeshBasicMaterial({ map, transparent: true, depthWrite: false });
  return letteringMaterials[type];
}
