import { Box3, InstancedMesh, Mesh, type Object3D, Vector3 } from 'three';
import type { SceneFeature } from '../../scene/contracts/scene-data';
import type { SceneModel } from '../../scene/contracts/scene-model';
import type { TaipeiLandmarkGroup } from './landmarks/taipei-landmarks';
import type { TaipeiSkylineContext } from './skyline/taipei-skyline';

type Direction = readonly [x: number, y: number, z: number];
/** A landmark of the city, and the direction from which it is seen best. */
export type LandmarkReviewEntry = {
  object: Object3D;
  label: string;
  status?: string;
  direction?: Direction;
  key?: string;
};

/** Key and label of each landmark, by the name of its three.js group in the skyline. */
const SKYLINE_LANDMARKS: Record<string, { key: string; label: string }> = {
  臺北車站: { key: 'main-station', label: '臺北車站' },
  新光人壽保險摩天大樓: { key: 'shinkong', label: '新光摩天大樓' },
  台北101: { key: '101', label: '台北101' },
  台北雙星C1: { key: 'twin-star-c1', label: '台北雙星 C1' },
  台北雙星D1: { key: 'twin-star-d1', label: '台北雙星 D1' },
  臺北圓山大飯店: { key: 'grand-hotel', label: '圓山大飯店' },
  臺北南山廣場: { key: 'nanshan', label: '臺北南山廣場' },
};
const SITE_DIRECTIONS: Record<string, Direction> = {
  'twtc-one': [0.02, 1, 0.22],
  ticc: [-0.85, 0.73, 0.58],
  'grand-hyatt': [0.37, 0.6, -1],
  'taipei-dome': [-0.92, 0.47, 0.46],
  'cathay-landmark': [-0.59, 0.47, -0.9],
};
const AIRPORT_SIGHTS: readonly ({ id: string } & Omit<LandmarkReviewEntry, 'object'>)[] = [
  { id: 'T1', label: '松山機場第一航廈機坪側', direction: [0.25, 0.58, -1] },
  { id: 'MIRAMAR', label: '美麗華摩天輪' },
];
const ARCHITECTURE_OF_SITE: Record<string, string> = {
  'ximen-red-house':
    '面向成都路與漢中街口的是兩層紅磚八角樓，八面山牆下以拱窗及淺色飾帶分節。後方相連的十字樓保留了市場的十字形平面。',
};
const ARCHITECTURE_OF_STATUS: Record<string, string> = {
  'construction-one-third': '圓形樓板與裸露鋼構，顯示約三分之一高度。',
  'architect-design': '依公開設計資料重建外觀。',
};
/** Seen from the usual direction, the tower would hide its mall. */
const MALL_DIRECTION: Direction = [-1, 0.9, -1];
const SITE_WITHOUT_FEATURE = 'four-seasons';

type Skyline = Pick<TaipeiSkylineContext, 'root' | 'taipei101Mall'>;

/**
 * Lists all landmarks. The mall must come before its tower, because both objects have the tower's `featureId` at first.
 * If the tower were registered first, `addCityLandmarkFeatures` would find the mall's `featureId` already in use, and
 * skip the mall.
 */
export function listLandmarks(
  { buildings }: Pick<TaipeiLandmarkGroup, 'buildings'>,
  { root, taipei101Mall }: Skyline,
  features: SceneModel['features'],
): LandmarkReviewEntry[] {
  const sites = [...buildings].map(([id, object]) => ({
    object,
    label: object.name,
    status: object.userData.status,
    ...(SITE_DIRECTIONS[id] && { direction: SITE_DIRECTIONS[id] }),
  }));
  const mall = taipei101Mall ? [{ object: taipei101Mall, label: '台北101購物中心' }] : [];
  const towers = root.children
    .filter(({ name }) => name in SKYLINE_LANDMARKS)
    .map((object) => ({ object, ...SKYLINE_LANDMARKS[object.name] }));
  const airportSights = AIRPORT_SIGHTS.filter(({ id }) => features.has(id)).map(({ id, ...sight }) => ({
    object: features.get(id)!,
    ...sight,
  }));
  return [...sites, ...mall, ...towers, ...airportSights];
}

/** Registers the landmarks as features of the scene, so that the user can search for and select them. */
export function addCityLandmarkFeatures(
  review: readonly LandmarkReviewEntry[],
  { taipei101Mall }: Skyline,
  { features, selectables }: Pick<SceneModel, 'features' | 'selectables'>,
): SceneFeature[] {
  return review.flatMap(({ object, label, status = '', key }): SceneFeature[] => {
    const { landmarkId, featureId } = object.userData;
    if (landmarkId === SITE_WITHOUT_FEATURE || features.has(featureId)) return [];
    const bounds = visibleBounds(object);
    if (bounds.isEmpty()) return [];

    const isMall = object === taipei101Mall;
    let id = `TAIPEI-LANDMARK-${landmarkId ?? key}`;
    if (label === '台北101') id = 'TAIPEI101';
    if (isMall) id = 'TAIPEI101-MALL';
    if (!isMall) selectables.push(object); // the mall is a part of its tower, which is selectable
    object.userData.featureId = id;
    features.set(id, object);

    const { min, max } = bounds;
    const [middle, size] = [bounds.getCenter(new Vector3()), bounds.getSize(new Vector3())];
    const architecture = ARCHITECTURE_OF_SITE[landmarkId] ?? ARCHITECTURE_OF_STATUS[status];
    return [
      {
        id,
        name: label,
        kind: 'landmark',
        city_landmark: true,
        label_visible: false,
        center: [middle.x, middle.z],
        points: [
          [min.x, min.z],
          [max.x, min.z],
          [max.x, max.z],
          [min.x, max.z],
        ],
        parts: [],
        height: Math.max(0, Math.round(size.y)),
        focus_height: middle.y,
        focus_distance: Math.max(40, 1.5 * Math.max(size.x, size.z), 1.65 * size.y),
        height_status: 'visual-estimate',
        ...(isMall && { focus_direction: MALL_DIRECTION }),
        ...(architecture && { architecture }),
        accuracy: '依公開圖資與照片重建外觀，部分尺寸為估計。',
      },
    ];
  });
}

function visibleBounds(object: Object3D): Box3 {
  const [bounds, partBounds] = [new Box3(), new Box3()];
  object.updateWorldMatrix(true, true);
  object.traverseVisible((part) => {
    if (!(part instanceof Mesh) || part.userData.runtimeLighting) return;
    const bounded = part instanceof InstancedMesh ? part : part.geometry;
    if (!bounded.boundingBox) bounded.computeBoundingBox();
    bounds.union(partBounds.copy(bounded.boundingBox).applyMatrix4(part.matrixWorld));
  });
  return bounds;
}
