import { createStandPlacer, type StandFit, type StandPlacer } from '../../aircraft/placement/stand-placement';
import { aircraftProfileFor } from '../../aircraft/types/profiles';
import { distance } from '../../core/plan';
import { normalizeMaxAircraft } from '../../ground/kaohsiung/layout/stand-layout';
import { type AirportSceneData, PLACED_BY_HEADING, type SceneFeature } from '../../scene/contracts/scene-data';

export type EstimatePose = StandFit & { stand_id?: string };

const BUILDING_KINDS = ['terminal', 'concourse', 'facility', 'hangar', 'building'];
/** Directions along the axes of the scene, radians. */
const AXIS_ANGLES = [0, Math.PI / 2, Math.PI, -Math.PI / 2];

/**
 * Finds and caches the poses in which an aircraft type fits an empty stand. `airportPlacer` has the airport's own
 * placement rules. If it is null, the aircraft faces the nearest building or, if it does not fit that way, along one of
 * the scene's axes.
 */
export function createEstimatePoses(data: AirportSceneData, airportPlacer: StandPlacer | null) {
  const placer = airportPlacer ?? createStandPlacer({ ...data, bridges: data.bridges ?? [] });
  const cachedPoses = new Map<string, readonly EstimatePose[]>();

  function findPoseByAirportRules(model: string, stand: SceneFeature): EstimatePose[] {
    const pose = placer.place(model, stand);
    return pose ? [pose] : [];
  }

  function findPosesInLikelyDirections(model: string, stand: SceneFeature): EstimatePose[] {
    const { span, length } = aircraftProfileFor(normalizeMaxAircraft(stand.max_aircraft));
    const likelyAngles = [angleToNearestBuilding(stand), ...AXIS_ANGLES];
    return likelyAngles.flatMap((angle) => {
      const pose = placer.place(model, {
        ...stand,
        placement: PLACED_BY_HEADING,
        stand_heading: [Math.cos(angle), Math.sin(angle)],
        max_span: span,
        max_length: length,
      });
      return pose ? [{ ...pose, stand_id: stand.id }] : [];
    });
  }

  function angleToNearestBuilding({ center }: SceneFeature): number {
    const [nearest] = data.features
      .filter(({ kind }) => BUILDING_KINDS.includes(kind))
      .sort((a, b) => distance(center, a.center) - distance(center, b.center));
    return nearest ? Math.atan2(nearest.center[1] - center[1], nearest.center[0] - center[0]) : 0;
  }

  const findNewPoses = airportPlacer ? findPoseByAirportRules : findPosesInLikelyDirections;

  return {
    isClear: placer.clear,
    findPoses(model: string, stand: SceneFeature): readonly EstimatePose[] {
      const key = `${model}|${stand.id}`;
      const poses = cachedPoses.get(key) ?? findNewPoses(model, stand);
      cachedPoses.set(key, poses);
      return poses;
    },
    clearCache: () => cachedPoses.clear(),
  };
}
