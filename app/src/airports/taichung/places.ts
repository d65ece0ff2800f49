/*
 * Turns two fixed areas and the bus stops of a guide into one list of scene features, areas first.
 * The areas bring centres that are already scene positions, whereas each stop's geographic
 * coordinate is projected with the airport's `meta`. Shared constants supply the fields that the
 * entries of each group have in common.
 */
import { type GeoPoint, geoToScene, type SceneGeoFrame } from '../../core/geo-frame';
import type { PlanPoint } from '../../core/plan';
import type { AirportSceneData, SceneFeature } from '../../scene/contracts/scene-data';
import type { TransportGuideData } from '../../transit/buses/taichung-guide';
import { taichungPerimeterPlan } from './airfield/perimeter-plan';
import { GOLF_ID } from './surroundings/golf';
import { taichungGolfCourse } from './surroundings/golf-course';

/**
 * Both constants below spread this, so a change here reaches areas and stops alike.
 */
const PLACE = { kind: 'place', height: 0, status: 'existing' };
const AREA = { ...PLACE, label_category: 'building', focus_distance: 2000, position_quality: 'area-label' };
/**
 * Spread after the stop's own fields, so these values win over fields of the same name in the
 * guide.
 */
const STOP = { ...PLACE, label_category: 'bus', focus_distance: 450, label_height: 2.5, transport_guide: true };
/** This stop has no label, because it would cover those of the platforms next to it. */
const UNLABELLED_STOP = 'RCMQ-BUS-ROAD';

/** Returns the air base, the golf course and the stops of the transport guide as features of the scene. */
export function taichungPlaces({ meta }: Pick<AirportSceneData, 'meta'>, guide: TransportGuideData): SceneFeature[] {
  // `services` is taken out of each stop and returns as `routes`, which is an empty list if the
  // stop has none. The golf course's centre is copied, so changing the feature's array does not
  // alter the course.
  return [
    {
      ...AREA,
      id: 'RCMQ-AIR-BASE',
      name: '清泉崗空軍基地',
      center: [230.63, -1201.61],
      accuracy: '清泉崗空軍基地場區。',
      source_url: taichungPerimeterPlan.source_url,
    },
    {
      ...AREA,
      id: GOLF_ID,
      name: '清泉崗高爾夫球場',
      center: [...taichungGolfCourse.center],
      accuracy: '球場範圍、球道、果嶺與沙坑依公開圖資；地形高差為模型示意。',
      source_url: taichungGolfCourse.source.url,
    },
    ...guide.stops.map(({ services = [], ...stop }) => ({
      ...stop,
      ...STOP,
      routes: services.map(({ route, destination }) => ({ number: route, direction: destination })),
      label_visible: stop.id !== UNLABELLED_STOP,
      label_name: stop.name,
      center: busStopToScene(stop.coordinate, meta),
      accuracy: stop.note,
      source_url: guide.stop_source.url,
    })),
  ];
}

/**
 * Adds a readable message to a failed projection and keeps the first error as `cause`. Nothing
 * above catches it, so one bad coordinate costs the caller the whole list, not just that stop.
 */
function busStopToScene(coordinate: GeoPoint, frame: SceneGeoFrame): PlanPoint {
  try {
    return geoToScene(coordinate, frame);
  } catch (cause) {
    throw new Error('公車站點座標無法投影', { cause });
  }
}
