/*
 * Supplies the materials for the airport line's cars, built on first request and kept for each
 * train type in two module-level records. Cars of one type therefore share instances, and changing
 * a material at run time shows on every mesh that uses it. Only the stripe colour and the
 * lettering depend on the type.
 */
import { CanvasTexture, MeshBasicMaterial, SRGBColorSpace } from 'three';
import { createCarMaterial, createLampMaterial } from '../trains/car-parts';
import type { AirportMrtType } from './report';
import { airportMrtTrainSpecs, STEEL } from './train-specs';

/**
 * `cabinGlass` has a warm emissive colour at intensity 0, so it does not glow until that intensity
 * is raised.
 */
const createMaterials = (type: AirportMrtType) => ({
  steel: createCarMaterial('steel', STEEL, { roughness: 0.48, metalness: 0.55 }),
  roof: createCarMaterial('roof', 0xd8dce0, { roughness: 0.7, metalness: 0.2 }),
  stripe: createCarMaterial('stripe', airportMrtTrainSpecs[type].stripe, { roughness: 0.4, metalness: 0.2 }),
  glass: createCarMaterial('glass', 0x183442, {
    roughness: 0.17,
    metalness: 0.3,
    emissive: 0x416d80,
    emissiveIntensity: 0.12,
  }),
  cabinGlass: createCarMaterial('cabinGlass', 0x183442, {
    roughness: 0.2,
    metalness: 0.1,
    emissive: 0xffe4b4,
    emissiveIntensity: 0,
  }),
  interiorLamp: createLampMaterial('interiorLamp', 0xffe8bd),
  dark: createCarMaterial('dark', 0x20282e, { roughness: 0.7 }),
  seam: createCarMaterial('seam', 0x72818b, { roughness: 0.6 }),
  lamp: createLampMaterial('lamp', 0xfff3c6),
  tail: createLampMaterial('tail', 0xfa474b),
});

export type CarMaterials = ReturnType<typeof createMaterials>;

const materials: Partial<Record<AirportMrtType, CarMaterials>> = {};
const serviceBrandMaterials: Partial<Record<AirportMrtType, MeshBasicMaterial>> = {};

export const carMaterials = (type: AirportMrtType): CarMaterials => (materials[type] ??= createMaterials(type));

/**
 * Returns the material with a service's name for the sides of its cars. Undefined without a canvas, as in unit tests.
 */
export function serviceBrandMaterial(type: AirportMrtType): MeshBasicMaterial | undefined {
  if (serviceBrandMaterials[type] || typeof document === 'undefined') return serviceBrandMaterials[type];
  // At 8:1, the canvas nearly matches the 2.6 by 0.32 m plate in cars.ts (8.125:1), so the letters
  // are stretched by under 2%.
  const canvas = Object.assign(document.createElement('canvas'), { width: 1024, height: 128 });
  const context = canvas.getContext('2d');
  // Nothing is stored here, so the next call tries again.
  if (!context) return undefined;
  Object.assign(context, {
    fillStyle: '#fff',
    font: '600 58px sans-serif',
    textAlign: 'center',
    textBaseline: 'middle',
  });
  context.fillText(airportMrtTrainSpecs[type].serviceBrand, canvas.width / 2, canvas.height / 2);
  const map = new CanvasTexture(canvas);
  map.colorSpace = SRGBColorSpace;
  map.anisotropy = 4;
  // Unlit, so the lettering keeps its brightness in the dark. Without depth writes, the plate's
  // transparent area cannot hide what is drawn after it.
  serviceBrandMaterials[type] = new MeshBasicMaterial({ map, transparent: true, depthWrite: false });
  return serviceBrandMaterials[type];
}
