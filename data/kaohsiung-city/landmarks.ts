import type { KaohsiungLandmark, KaohsiungLandmarkData } from '../../app/src/airports/kaohsiung/city/records';
import type { PlanPoint, Polyline } from '../../app/src/core/plan';
import { digestOf } from '../lib/digest';
import { roundPoint } from '../lib/plan';
import { sourcesOf } from '../lib/records';
import { findLandmarkOutline, kaohsiungLandmarkOutlines, LANDMARKS_RECORD, mapPageOf } from './sites';

const MODEL_NOTE = '建築體量、立面構件、屋頂細節及燈光為外觀重建估計，非測量模型或即時照明狀態。';
const ACCURACY = `位置與基地輪廓依 OSM；${MODEL_NOTE}`;

const STATION: PlanPoint = [-4904.31, -6957.69];
/** OpenStreetMap id of the station's canopy. The map dates from 2021, when only the western half had been built. */
const MAPPED_CANOPY = 'w624228418';

// Estimated by eye, in metres from the station's centre. `planLandmarks` rounds the corners.
// biome-ignore format: one outline
const CANOPY: PlanPoint[] = [
  [-345, -50], [-250, -52], [-150, -56], [-100, -80], [-55, -104], [10, -96], [70, -92], [125, -62], [185, -48], [205, -8],
  [165, 30], [118, 58], [80, 96], [15, 102], [-30, 86], [-72, 58], [-125, 30], [-175, 6], [-230, -26], [-345, -40],
];
const CORNER_CUTS = 2;
// biome-ignore format: one well a line
const WELLS: [x: number, z: number, width: number, depth: number, corners: number][] = [
  [-146, -22, 26, 17, 27],
  [-95, -8, 24, 18, 22],
  [-50, -78, 14, 10, 18],
  [-42, 46, 9, 9, 19],
  [60, -55, 26, 17, 26],
  [76, 42, 24, 16, 26],
  [22, 74, 16, 12, 19],
  [0, 0, 55, 30, 50],
  [129, -10, 28, 18, 25],
];

/**
 * Outline of the old station with its wide eaves, in metres from the new station's centre. The building now stands on
 * its original site again, with both wings. The map is older and has only its middle part.
 */
// biome-ignore format: one outline
const OLD_STATION: PlanPoint[] = [
  [-28, 112.5], [-9, 112.5], [-9, 110.5], [9, 110.5], [9, 112.5], [28, 112.5],
  [28, 132.5], [9, 132.5], [9, 134.5], [-9, 134.5], [-9, 132.5], [-28, 132.5],
];

const toScene = ([x, z]: PlanPoint) => roundPoint([STATION[0] + x, STATION[1] + z]);

export function planLightWells(): Polyline[] {
  return WELLS.map(([x, z, width, depth, corners]) =>
    Array.from({ length: corners }, (_, i) => {
      const turn = (2 * Math.PI * i) / corners;
      return toScene([x + (width / 2) * Math.cos(turn), z + (depth / 2) * Math.sin(turn)]);
    }),
  );
}

/** Rounds a ring: cuts off each corner at a quarter of its edges, and repeats that `times` times. */
function cutCorners(ring: Polyline, times: number): Polyline {
  if (times === 0) return ring;
  const cut = ring.flatMap(([x, z], i) => {
    const [nextX, nextZ] = ring[(i + 1) % ring.length];
    return [0.25, 0.75].map((share): PlanPoint => [x + (nextX - x) * share, z + (nextZ - z) * share]);
  });
  return cutCorners(cut, times - 1);
}

type Site = Pick<KaohsiungLandmark, 'id' | 'name' | 'landmark_type' | 'center'> & Partial<KaohsiungLandmark>;

const createMappedPart = (id: string) => ({ osm_id: id, points: findLandmarkOutline(id).points });

function createLandmark(osmId: string, site: Site): KaohsiungLandmark {
  return {
    kind: 'landmark',
    city_landmark: true,
    status: 'current',
    height_status: 'visual-estimate',
    accuracy: ACCURACY,
    source_url: mapPageOf(osmId),
    osm_id: osmId,
    points: site.points ?? findLandmarkOutline(osmId).points,
    parts: [],
    ...site,
  };
}

export function planLandmarks(): KaohsiungLandmarkData {
  return {
    airport: 'RCKH',
    source_snapshot_sha256: digestOf(kaohsiungLandmarkOutlines()),
    osm_base: sourcesOf(LANDMARKS_RECORD)[0].date,
    features: [
      createLandmark('w34170948', {
        id: 'KHH-85',
        name: '高雄85大樓',
        landmark_type: 'sky85',
        center: [-5151.53, -3859.66],
        height: 378,
        height_status: 'source-reference',
        focus_distance: 1000,
        focus_height: 170,
        architecture: '雙塔支撐中央高塔、中央挑空與層疊冠頂；378 m 含天線參考觀光署資料。',
      }),
      createLandmark('r14940189', {
        id: 'KHH-STATION',
        name: '高雄車站',
        landmark_type: 'station',
        center: STATION,
        points: cutCorners(CANOPY, CORNER_CUTS).map(toScene),
        parts: [{ osm_id: '', points: OLD_STATION.map(toScene) }],
        height: 18,
        focus_distance: 850,
        focus_height: 8,
        architecture: '雲朵天棚、綠之丘、中央天井與花托支柱；保留南側舊車站外觀。',
        accuracy: `地圖僅收錄天棚西半部與舊站中段，完整天棚、天井與舊站輪廓為目測繪製；${MODEL_NOTE}`,
        source_url: mapPageOf(MAPPED_CANOPY),
      }),
      createLandmark('w913343429', {
        id: 'KHH-MUSIC',
        name: '高雄流行音樂中心',
        landmark_type: 'music',
        center: [-6312.1, -4572.3],
        parts: [createMappedPart('w660815346')],
        height: 70,
        focus_distance: 750,
        focus_height: 25,
        architecture: '高低音浪塔、蜂巢立面與珊瑚礁群，夜間以藍紫色立面光呈現。',
      }),
      createLandmark('r6464911', {
        id: 'KHH-KEC',
        name: '高雄展覽館',
        landmark_type: 'exhibition',
        center: [-5325.97, -3437.72],
        height: 27,
        focus_distance: 700,
        focus_height: 12,
        architecture: '南北兩館與中央公共通廊，波浪形薄殼屋頂與外露桁架，參考展館建築師的設計。',
      }),
    ],
  };
}
