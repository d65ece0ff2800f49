// Coordinates are in the station's frame: x along the line, z across it, y up from the rails.

import type { Object3D } from 'three';
import { extrudeOutline } from '../../../scene/blocks/geometry/extrude-outline';
import { createMergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import type { NetworkMaterials } from './materials';
import type { Platform, PlatformLayout } from './platform-layout';
import { namedBox, namedMesh } from './track-parts';

type StationHall = { length: number; underground: boolean };

/**
 * The underside is at 0.375 - 0.95 = -0.575, exactly the top of the station base, so a change here
 * must be matched there.
 */
const PLATFORM = { top: 0.375, thickness: 0.95 };

/** Adds platforms with warning strips, a floor and lamps. Underground stations also get columns and a ceiling. */
export function addPlatformLevel(
  station: Object3D,
  { platforms, width }: PlatformLayout,
  hall: StationHall,
  materials: NetworkMaterials,
): void {
  const { length, underground } = hall;
  for (const platform of platforms) addPlatform(station, platform, hall, materials);
  station.add(namedBox('station-base', [length + 5, 0.55, width], [0, -0.85, 0], materials.concrete));
  if (underground) {
    station.add(namedBox('station-ceiling', [length + 4, 0.25, width], [0, 5.4, 0], materials.glass));
    return;
  }
  // The lamps hang just inside the roof edge: a flat roof reaches 1.05 m beyond the platform, and
  // a lamp's outer face 1.02 m.
  const roofEdge = Math.max(...platforms.map((platform) => Math.abs(platform.z) + platform.width / 2)) + 0.98;
  for (const side of [-1, 1]) {
    station.add(namedBox('canopy-light', [length - 3, 0.18, 0.08], [0, 5.43, side * roofEdge], materials.lamp));
  }
}

function addPlatform(
  station: Object3D,
  { type, z, width, edges, points }: Platform,
  { length, underground }: StationHall,
  materials: NetworkMaterials,
): void {
  const shape = extrudeOutline(points, PLATFORM.thickness, PLATFORM.top - PLATFORM.thickness);
  const slab = namedMesh('platform', shape, materials.platform);
  slab.userData = { platformType: type, platformNumbers: edges.map(({ number }) => number) };
  station.add(slab);

  for (const edge of edges) {
    // The strip at 0.39 and the band at 0.41 lie slightly above the platform top at 0.375 and at
    // different heights, so that the surfaces do not flicker.
    station.add(namedMesh('platform-edge', buildRibbonGeometry(edge.points, 0.22, 0.39), materials.yellow));
    if (edge.service !== 'commuter' && edge.service !== 'express') continue;
    // For a platform centred on 12.85 with its edge at 10.65, the sign is positive: the strip at
    // 10.83 gives a band at 11.13. Across the line, both signs turn round.
    const inwards = Math.sign(z - edge.z) * 0.3; // from the warning strip towards the middle of the platform
    const line = edge.points.map(([x, across]): [number, number] => [x, across + inwards]);
    station.add(namedMesh('service-band', buildRibbonGeometry(line, 0.28, 0.41), materials[edge.service]));
  }
  for (const offset of type === 'island' ? [-0.3 * width, 0.3 * width] : [0]) {
    station.add(namedBox('platform-light', [length - 5, 0.12, 0.24], [0, 5.38, z + offset], materials.lamp));
  }
  if (!underground) return;
  const columns = createMergedShapes(station);
  // Columns reach from -0.2, inside the slab, to 5.4, inside the ceiling. A length of 118 m gives
  // eight of them, from x = -52 to 53.
  for (let x = -length / 2 + 7; x < length / 2; x += 15) columns.box(0.36, 5.6, 0.36, x, 2.6, z, materials.concrete);
  columns.finish();
}
