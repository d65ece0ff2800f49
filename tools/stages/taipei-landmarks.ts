import { Box3, Group, Mesh, MeshStandardMaterial, type Object3D, PlaneGeometry, Vector3 } from 'three';
import { skylineRecords } from '../../app/src/airports/songshan/city/context';
import { fitFootprintFrame } from '../../app/src/airports/songshan/landmarks/kit';
import { buildTaipeiLandmarksInSlices } from '../../app/src/airports/songshan/landmarks/taipei-landmarks';
import type { LandmarkSite } from '../../app/src/airports/songshan/scene-data';
import { buildTaipeiSkylineInSlices } from '../../app/src/airports/songshan/skyline/taipei-skyline';
import { withoutPauses } from '../../app/src/scene/blocks/geometry/sliced-build';
import { computeCityLighting } from '../../app/src/scene/blocks/lights/city-lighting';
import type { StageScene, StageView } from '../model-picture/page';

const buildTaipeiSkyline = withoutPauses(buildTaipeiSkylineInSlices);
const buildTaipeiLandmarks = withoutPauses(buildTaipeiLandmarksInSlices);

// Taipei's landmarks and skyline on flat ground. Needs the files of `npm run data`. Settings of `npm run model`:
// - `--set sites=beimen,ticc`: only these landmarks, or one of these groups: `modelled` (landmarks with models of their
//   own, the default), `background` (plain towers) or `skyline` (landmark towers such as Taipei 101)
// - `--set from=front,above,back,far`: directions to look from
// - `--set scenario=planned`: with `sites=skyline`, shows towers under construction as if they were finished
// - `--night`: as at 20:00

/**
 * Where the camera stands for each view: its rotation about the building from the front, and its elevation, both in
 * radians, and its distance in multiples of the building's size.
 */
const CAMERA_POSITIONS: Record<string, readonly [rotation: number, elevation: number, distance: number]> = {
  front: [0.45, 0.25, 1.25],
  above: [-0.6, 1.1, 1.55],
  back: [3.6, 0.3, 1.25],
  far: [0.45, 0.03, 7],
};
const EVENING = new Date('2026-12-30T20:00:00+08:00');

function createView(name: string, object: Object3D, frontAngle: number, cameraPosition: string): StageView {
  const bounds = new Box3().setFromObject(object);
  const centre = bounds.getCenter(new Vector3());
  const { x, y, z } = bounds.getSize(new Vector3());
  const [rotation, elevation, distance] = CAMERA_POSITIONS[cameraPosition];
  const cameraOffset = new Vector3().setFromSphericalCoords(
    distance * Math.max(x, 1.2 * y, z),
    Math.PI / 2 - elevation,
    frontAngle + rotation,
  );
  return { name: `${name}-${cameraPosition}`, position: cameraOffset.add(centre).toArray(), target: centre.toArray() };
}

export default async function taipeiLandmarksStage({
  night,
  query,
}: {
  night: boolean;
  query: URLSearchParams;
}): Promise<StageScene> {
  const fetchJson = async (path: string) => (await fetch(path)).json();
  const root = new Group();
  const ground = new Mesh(
    new PlaneGeometry(20_000, 20_000, 100, 100).rotateX(-Math.PI / 2).translate(0, -0.05, 0),
    new MeshStandardMaterial({ color: 0x77807a }),
  );
  root.add(ground);
  const state = computeCityLighting({ date: EVENING, altitude: night ? -30 : 40 });
  const requestedSites = (query.get('sites') ?? 'modelled').split(',');
  let landmarks: { name: string; model: Object3D; frontAngle: number }[];

  if (requestedSites.includes('skyline')) {
    const skyline = buildTaipeiSkyline(root, skylineRecords(await fetchJson('/build/packages/RCSS/airport.json')));
    skyline.scenario(query.get('scenario') ?? 'current');
    skyline.lighting(state);
    landmarks = [...skyline.root.children, skyline.taipei101Mall!].map((model, i) => ({
      name: `skyline-${i}`,
      model,
      frontAngle: 0,
    }));
  } else {
    const { sites }: { sites: LandmarkSite[] } = await fetchJson('/build/static/data/taipei-landmark-sites.json');
    const shownSites = sites.filter(
      ({ id, tiers }) => requestedSites.includes(id) || requestedSites.includes(tiers ? 'background' : 'modelled'),
    );
    const { root: landmarkGroup, lighting } = buildTaipeiLandmarks(root, shownSites, () => 0);
    lighting(state);
    landmarks = shownSites.map(({ id, rings, facing }, i) => ({
      name: id,
      model: landmarkGroup.children[i],
      frontAngle: -fitFootprintFrame(rings[0], facing).angle,
    }));
  }
  const directions = (query.get('from') ?? 'front,above').split(',');
  const views = landmarks.flatMap(({ name, model, frontAngle }) =>
    directions.map((direction) => createView(name, model, frontAngle, direction)),
  );
  return { object: root, views, shadowReach: 200 };
}
