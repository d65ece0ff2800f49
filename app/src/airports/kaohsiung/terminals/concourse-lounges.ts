/*
 * Turns the lounge positions planned from the boarding bridges into boxes, all in one group that
 * carries the concourse's frame. Body and roof are centred on the planned point, whereas the
 * window band and its mullions are measured outwards from the wing's wall. A change to the lounge
 * size therefore needs matching changes to those two distances.
 */
import type { Group, Material, Object3D } from 'three';
import { evenlySpaced } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import type { BridgeLine } from '../../../scene/contracts/scene-data';
import type { KaohsiungMaterials } from '../materials';
import { addAlignedBox, addFrameGroup } from './detail-frame';
import { LOUNGE, planLounges } from './lounge-plan';
import { concourseGlass } from './materials';
import type { ConcourseDetail } from './records';

// Metres. `fromWall` is the distance from the wing's side wall.
const ROOF = { overhang: 0.3, thickness: 0.5 };
/**
 * Spans heights 5.25 to 8.75 and distances 8.87 to 9.05 from the wall.
 */
const BAND = { fromWall: 8.96, y: 7, thickness: 0.18, height: 3.5, length: 16.8 };
/**
 * Spans 9.0 to 9.2 m from the wall, so a mullion bites 0.05 m into the glass and stands 0.15 m
 * proud.
 */
const MULLION = { fromWall: 9.1, across: 0.2, along: 0.16, panes: 6 };

/** Builds the gate lounges that project from the concourse wings, one where each boarding bridge starts. */
export function buildConcourseLounges(
  parent: Object3D,
  detail: ConcourseDetail,
  bridges: readonly BridgeLine[],
  materials: KaohsiungMaterials,
): Group {
  const group = addFrameGroup(parent, 'projecting-concourse-lounges', detail.frame, {
    accuracy: 'Photo-informed visual estimate; source bridge roots locate bays, no gate/stand assignment',
  });
  const { building, roof } = materials;
  const glass = concourseGlass(materials);
  const { acrossM, heightM, alongM } = LOUNGE;
  for (const { bridgeId, wallX, outwardSign, x, z } of planLounges(detail, bridges)) {
    const addPart = (part: string, size: Point, centre: Point, material: Material) =>
      addAlignedBox(group, `lounge-${part}-${bridgeId}`, size, centre, material);
    // The body stands on height 0, and it alone records which bridge it came from.
    addPart('body', [acrossM, heightM, alongM], [x, heightM / 2, z], building).userData.sourceBridge = bridgeId;
    const roofSize: Point = [acrossM + 2 * ROOF.overhang, ROOF.thickness, alongM + 2 * ROOF.overhang];
    addPart('roof', roofSize, [x, heightM + ROOF.thickness / 2, z], roof);
    addPart(
      'window-band',
      [BAND.thickness, BAND.height, BAND.length],
      [wallX + outwardSign * BAND.fromWall, BAND.y, z],
      glass,
    );
    // Six panes over 16.8 m put the mullions 2.8 m apart.
    for (const mullionZ of evenlySpaced(z - BAND.length / 2, z + BAND.length / 2, MULLION.panes)) {
      addPart(
        'mullion',
        [MULLION.across, BAND.height, MULLION.along],
        [wallX + outwardSign * MULLION.fromWall, BAND.y, mullionZ],
        building,
      );
    }
  }
  return group;
}
