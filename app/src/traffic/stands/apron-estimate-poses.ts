import { createStandPlacer, type StandFit, type StandPlacer } from '../../aircraft/placement/stand-placement';
import { aircraftProfileFor } from '../../aircraft/types/profiles';
import { distance } from '../../core/plan';
import { normalizeMaxAircraft } from '../../ground/kaohsiung/layout/stand-layout';
import type { AirportSceneData, SceneFeature } from '../../scene/contracts/scene-data';

export type EstimatePose = StandFit & { stand_id?: string };

const BUILDING_KINDS = ['terminal', 'concourse', 'facility', 'hangar', 'building'];
const AXIS_ANGLES = [0, Math.PI / 2, Math.PI, -Math.PI / 2];

/**
 * Finds and caches the poses in which an aircraft type fits an empty stand. If the airport has no placement rules of
 * its own (`layout` is null), the poses follow from the size and the surroundings of the mapped stand.
 */
export function createEstimatePoses(data: AirportSceneData, airportPlacer: StandPlacer | null) {
  const placer = airportPlacer ?? createStandPlacer({ ...data, bridges: data.bridges ?? [] });
  const cachedPoses = new Map<string, EstimatePose[]>();

  function findPosesByMap(model: string, stand: SceneFeature): EstimatePose[] {
    const { span, length } = aircraftProfileFor(normalizeMaxAircraft(stand.max_aircraft));
    const [x, z] = stand.center;
    const [building] = data.features
      .filter(({ kind }) => BUILDING_KINDS.includes(kind))
      .map(({ center }) => center)
      .sort((one, other) => distance(stand.center, one) - distance(stand.center, other));
    const angleToBuilding = building ? Math.atan2(building[1] - z, building[0] - x) : 0;
    return [angleToBuilding, ...AXIS_ANGLES].flatMap((angle) => {
      const limits = { placement: 'ins', max_span: span, max_length: length } as const;
      const fit = placer.place(model, { ...stand, ...limits, stand_heading: [Math.cos(angle), Math.sin(angle)] });
      return fit ? [{ ...fit, stand_id: stand.id }] : [];
    });
  }

  return {
    isClear: placer.clear,
    findPoses(model: string, stand: SceneFeature): readonly EstimatePose[] {
      const key = `${model}|${stand.id}`;
      let poses = cachedPoses.get(key);
      if (!poses)
        cachedPoses.set(
          key,
          (poses = airportPlacer ? [airportPlacer.place(model, stand) ?? []].flat() : findPosesByMap(model, stand)),
        );
      return poses;
    },
    clearCache: () => cachedPoses.clear(),
  };
}
