/*
 * Chooses the colours and finishes of an airframe from three inputs: whether the profile counts as
 * military, the fin colour, and whether the aircraft is known from its schedule only. Camouflage
 * overrides both of the other inputs. Surfaces are lit standard materials built on common
 * defaults, whereas the two markers are unlit and keep their full colour in shade.
 */
import { DoubleSide, MeshBasicMaterial, MeshStandardMaterial, type MeshStandardMaterialParameters } from 'three';
import { type AircraftProfile, isMilitary } from '../types/profiles';

export type AirframeMaterials = ReturnType<typeof createAirframeMaterials>;

type AirframeMaterialOptions = {
  profile: Pick<AircraftProfile, 'cargo'>;
  finColor: number;
  isKnownFromScheduleOnly: boolean; // such an aircraft is light blue
};

/**
 * Creates the materials of one model. Models do not share them, because each has its own livery, and fades on its own.
 */
export function createAirframeMaterials({ profile, finColor, isKnownFromScheduleOnly }: AirframeMaterialOptions) {
  const hasCamouflage = isMilitary(profile);
  const fanFace = createSurfaceMaterial(0x182c40, { roughness: 0.24 });
  // A clone looks the same as the fan face, but can be changed without affecting it.
  const cabinWindows = fanFace.clone();
  cabinWindows.name = 'Passenger cabin windows';
  const civilBodyColor = isKnownFromScheduleOnly ? 0xc9e0f3 : 0xeff2f5;
  // A function instead of one shared material, so that left side, right side and edge of the tail
  // each get an instance of their own.
  const createTailMaterial = () => createSurfaceMaterial(hasCamouflage ? 0x69757e : finColor);
  return {
    body: createSurfaceMaterial(hasCamouflage ? 0x7a858b : civilBodyColor),
    secondary: createSurfaceMaterial(hasCamouflage ? 0x69757e : 0xc2cad2), // wings, fairings, pylons, doors
    fanFace,
    cabinWindows,
    metal: createSurfaceMaterial(0x94a2af, { metalness: 0.65 }),
    rubber: createSurfaceMaterial(0x1d242c, { roughness: 0.9 }), // tyres and propeller blades
    cockpitGlass: createSurfaceMaterial(hasCamouflage ? 0x273d48 : 0x243f55, { roughness: 0.64, metalness: 0.04 }),
    cockpitMask: createSurfaceMaterial(0x142331, { roughness: 0.5 }),
    radome: createSurfaceMaterial(0x273235, { roughness: 0.88, metalness: 0 }),
    doorSeams: createSurfaceMaterial(0x8392a1, { roughness: 0.9, metalness: 0 }),
    tailLeft: createTailMaterial(),
    tailRight: createTailMaterial(),
    tailEdge: createTailMaterial(),
    leftMarker: new MeshBasicMaterial({ color: 0xe45650 }),
    rightMarker: new MeshBasicMaterial({ color: 0x70c393 }),
  };
}

function createSurfaceMaterial(color: number, parameters: MeshStandardMaterialParameters = {}): MeshStandardMaterial {
  // The parameters come last so that they replace the defaults: rubber gets roughness 0.9 but
  // keeps metalness 0.12.
  return new MeshStandardMaterial({ color, roughness: 0.46, metalness: 0.12, side: DoubleSide, ...parameters });
}
