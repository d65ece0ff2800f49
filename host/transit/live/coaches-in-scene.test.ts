import { Raycaster, Vector3 } from 'three';
import { expect, test } from 'vitest';
import { buildTaoyuan } from '../../../app/src/airports/taoyuan/build-taoyuan';
import { terminalToScene } from '../../../app/src/airports/taoyuan/terminals/terminal-frames';
import { geoToScene } from '../../../app/src/core/geo-frame';
import { distance } from '../../../app/src/core/plan';
import { finishNow, withoutPauses } from '../../../app/src/scene/blocks/geometry/sliced-build';
import type { AirportSceneData } from '../../../app/src/scene/contracts/scene-data';
import { readBusNetwork } from '../../../app/src/transit/buses/network';
import { cachedDistances } from '../../../app/src/transit/buses/roads/road-pose';
import { createCoachRoadRouterInSlices } from '../../../app/src/transit/buses/roads/router';
import { readGeneratedFile } from '../../../data/lib/made-files';
import { createBusResponse } from './buses';

/** Most routes begin where the lane begins. */
const BEGINS_WITHIN_M = 10;

const createCoachRoadRouter = withoutPauses(createCoachRoadRouterInSlices);

const data: AirportSceneData = JSON.parse(readGeneratedFile('build/packages/RCTP/airport.json').toString());
const model = buildTaoyuan(data);

test("every route follows Taoyuan's real roads for 300 m past a stop, and coaches use the underground lane of Terminal 1", () => {
  const { paths, anchors: places = [] } = readBusNetwork(
    createBusResponse('RCTP', Date.parse('2026-12-23T02:00Z') / 1000),
  ).realtime!;
  const anchors = places.map((place) => geoToScene(place, data.meta));
  const router = createCoachRoadRouter(model.groups.roads, { anchors });
  const matched = paths.map((path) => ({
    route: `${path.subroute_uid}/${path.direction}`,
    pieces: finishNow(
      router.matchRouteToRoadsInSlices({ points: path.points.map((place) => geoToScene(place, data.meta)) }),
    ).filter(
      ({ points }) =>
        cachedDistances(points).at(-1)! >= 300 &&
        points.some((point) => anchors.some((stop) => distance(point, stop) < 40)),
    ),
  }));
  expect(matched.length).toBeGreaterThan(10);
  expect(matched.filter(({ pieces }) => pieces.length === 0).map(({ route }) => route)).toEqual([]);

  const lane = [
    terminalToScene('T1', -160, 106.9),
    terminalToScene('T1', -104, 0),
    terminalToScene('T1', -166, -105.4),
  ];
  const dives = matched
    .flatMap(({ pieces }) => pieces)
    .map(({ points, elevations }) =>
      lane.map(
        (place, i) => elevations[points.findIndex((point) => distance(point, place) < (i ? 1 : BEGINS_WITHIN_M))],
      ),
    )
    .filter((heights) => heights[1] !== undefined);
  expect(dives.length).toBeGreaterThan(10);
  for (const heights of dives) expect(heights).toEqual([0, -2.33, 0].map((y) => expect.closeTo(y, 0)));
});

test('nothing covers the lane and its ramps, and the light panels glow only at night', () => {
  model.root.updateMatrixWorld();
  const top = (x: number, z: number) => {
    const [sceneX, sceneZ] = terminalToScene('T1', x, z);
    return new Raycaster(new Vector3(sceneX, 60, sceneZ), new Vector3(0, -1, 0)).intersectObject(model.root)[0].point.y;
  };
  for (const z of [-80, -30, 20, 85]) expect(top(-104, z)).toBeCloseTo(-2.33);
  for (const z of [-103.5, 106.8]) expect(top(-135, z)).toBeCloseTo(-1.1, 0);

  const panels = model.t1BusStation!.station.getObjectByName('Light panels');
  model.night(true);
  expect(panels).toMatchObject({ material: { emissiveIntensity: 0.85 } });
  model.night(false);
  expect(panels).toMatchObject({ material: { emissiveIntensity: 0 } });
});
