import { p4AnnexLayout } from '../../../app/src/airports/taoyuan/terminals/terminal-frames';
import { centroid, type PlanPoint, pointInPolygon } from '../../../app/src/core/plan';
import type { ParkingArea, SceneFeature } from '../../../app/src/scene/contracts/scene-data';
import { roundPoint } from '../../lib/plan';
import type { MappedBuilding } from '../mapped-buildings';
import { localToScene, rectangle } from './structures';

const { center, size, linkCenter, linkSize, frontageCenter, frontageWidth, frontageDepth } = p4AnnexLayout;

// The numbered car parks between the terminals. The map has the fourth as a building and only the drives of the others.
// Their outlines follow the roads around them.
const P1: PlanPoint[] = [
  [852, -168],
  [905, -172],
  [958, -177],
  [1000, -158],
  [1030, -130],
  [1046, -92],
  [1046, -52],
  [1032, -14],
  [1008, 14],
  [972, 34],
  [866, 31],
  [858, -60],
];

/** Returns the airport's numbered car parks: their outlines, and the annex and the coach bays of car park 4. */
export function createCarParks(mapped: readonly MappedBuilding[]): ParkingArea[] {
  const p4 = mapped.find(({ name, points }) => name === '四號停車場' && pointInPolygon(points, -187, 3));
  if (!p4) throw new Error('The outline of car park 4 is missing from the mapped buildings');
  return [
    { id: 'PARK-1', name: '1號停車場', type: 'surface', points: P1 },
    { id: 'PARK-2', name: '2號停車場', type: 'surface', points: localToScene('T1', rectangle(-287, -126, -94, 96)) },
    {
      id: 'PARK-395947062',
      name: '3號停車場',
      type: 'surface',
      points: localToScene('T2', rectangle(109, 203, -108, 112)),
    },
    {
      id: 'PARK-4',
      name: '4號停車場',
      type: 'surface',
      points: p4.points,
      annex: {
        local_center: [...center],
        width: size[0],
        depth: size[2],
        local_link_center: [...linkCenter],
        link_width: linkSize[0],
        link_depth: linkSize[2],
        frontage_bar: { local_center: [...frontageCenter], width: frontageWidth, depth: frontageDepth },
      },
      coachParking: {
        frame: 'T2',
        local_bounds: [-294, -212, 34, 78],
        row_z: [46, 66],
        first_x: -287,
        last_x: -219,
        pitch: 5.2,
        angle_degrees: 65,
        bay_length: 13,
        bay_width: 3.6,
        accuracy: '遊覽車區位置與車格為示意',
      },
    },
  ];
}

/** Returns the car parks as features, so that users can select and search them. */
export function createParkingFeatures(parking: readonly ParkingArea[]): SceneFeature[] {
  return parking.map(({ id, name, type, points, annex }) => ({
    id,
    kind: 'parking',
    name,
    type,
    points,
    center: roundPoint(centroid(points)),
    height: 0,
    ...(annex && { annex: true }),
    accuracy: '範圍依開放地圖道路與輪廓；車格與停放車輛為示意',
  }));
}
