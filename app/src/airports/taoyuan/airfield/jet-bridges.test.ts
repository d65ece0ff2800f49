import { type BoxGeometry, Group, Mesh, type Object3D, Raycaster, Vector3 } from 'three';
import { expect, test } from 'vitest';
import type { Polyline } from '../../../core/plan';
import { mergeFixedBridges } from '../../../scene/blocks/airfield/joined-bridges';
import { withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import type { AirportSceneData, BridgeLine, SceneFeature } from '../../../scene/contracts/scene-data';
import { createBuildOperations, type TaoyuanSite } from '../build-operations';
import { createTaoyuanMaterials, paletteMaterial } from '../palette';
import { buildGateGroups, buildJetBridgesInSlices } from './jet-bridges';

const buildJetBridges = withoutPauses(buildJetBridgesInSlices);

const gate = (ref: string, terminal: string, changes: Partial<SceneFeature> = {}): SceneFeature => ({
  id: `GATE-${ref}`,
  kind: 'gate',
  name: `${ref} 登機門`,
  ref,
  terminal,
  center: [0, 0],
  ...changes,
});
const line = (ref: string, ...points: Polyline): BridgeLine => ({
  id: `BRIDGE-${ref}`,
  gate_id: `GATE-${ref}`,
  points,
});

function siteWith(features: SceneFeature[], bridges: BridgeLine[]): TaoyuanSite {
  const mats = createTaoyuanMaterials();
  const data = { meta: { icao: 'RCSS' }, features, bridges } as unknown as AirportSceneData;
  return {
    ...createBuildOperations(mats.yellow),
    data,
    mats,
    groups: { gates: new Group() } as unknown as TaoyuanSite['groups'],
    features: new Map(),
    selectables: [],
    planned: [],
    buildingSteel: mats.steel,
    jetBridgeWindows: paletteMaterial(0),
  };
}
const marked = (object: Object3D, mark: 'boardingSegment' | 'boardingTip') =>
  object.children.filter(({ userData }) => userData[mark]) as Mesh<BoxGeometry>[];

test('builds segments that two gates share only once, and skips those without length', () => {
  const site = siteWith(
    [gate('C1', 'T2'), gate('C2', 'T2'), gate('C3', 'T2')],
    [
      line('C1', [0, 0], [0, 10], [8, 20]),
      line('C2', [0.001, 10.001], [0, 0], [-9, 3]),
      line('C3', [99, 0], [99, 0.05]),
    ],
  );
  buildJetBridges(site);
  const [first, second, third] = site.groups.gates.children;
  const counts = [first, second, third].map((group) => [
    marked(group, 'boardingSegment').length,
    marked(group, 'boardingTip').length,
  ]);
  expect(counts).toEqual([
    [8, 9],
    [4, 3],
    [0, 0],
  ]);
  expect(second.children.every(({ userData, castShadow }) => userData.featureId === 'GATE-C2' && !castShadow)).toBe(
    true,
  );
});

test('makes the first tunnel at Terminal 3 red with small windows, and the others plain', () => {
  const site = siteWith([gate('N1', 'T3N', { status: 'planned' })], [line('N1', [0, 0], [10, 0], [20, 0], [40, 0])]);
  const { mats, jetBridgeWindows, planned, selectables, features } = site;
  buildJetBridges(site);
  const [group] = site.groups.gates.children;
  expect([planned, selectables, features.size]).toEqual([[group], [group], 0]);
  const sections = marked(group, 'boardingSegment');
  expect(sections.map(({ material }) => material)).toEqual([
    ...[mats.t3bridge, mats.t3bridge, jetBridgeWindows, jetBridgeWindows],
    ...[mats.bridge, mats.roof, jetBridgeWindows, jetBridgeWindows],
    ...[mats.bridge, mats.roof, jetBridgeWindows, jetBridgeWindows],
  ]);
  expect([2, 6, 10].map((i) => sections[i].geometry.parameters.width)).toEqual([2.2, 9.5, 19.5]);
  expect(sections.slice(2, 4).map(({ position }) => position.z)).toEqual([-2.14, 2.14]);
  expect(sections[0].position.toArray()).toEqual([5, 11, 0]);
});

test('makes every gate selectable, and paints markings for those with a stand', () => {
  const site = siteWith([gate('A9', 'T1', { stand: [30, 5], side: -1 }), gate('R1', 'T1', { status: 'planned' })], []);
  buildGateGroups(site);
  const [group, bare] = site.groups.gates.children;
  expect([...site.features.values()]).toEqual(site.selectables);
  expect([bare.children.length, site.planned]).toEqual([0, [bare]]);
  const [leadIn, disc] = group.children as Mesh[];
  leadIn.geometry.computeBoundingBox();
  expect(leadIn.geometry.boundingBox!.min.z).toBeCloseTo(5 - 23);
  expect(disc.position.toArray()).toEqual([30, 0.27, 5]);
});

test('draws the permanent parts of all bridges together, and still finds the gate that the user selects', () => {
  const gates = [gate('C1', 'T2'), gate('C2', 'T2'), gate('N1', 'T3N', { status: 'planned' })];
  const site = siteWith(gates, [
    line('C1', [0, 0], [0, 20]),
    line('C2', [50, 0], [50, 20]),
    line('N1', [99, 0], [99, 20]),
  ]);
  buildJetBridges(site);
  const [first] = site.groups.gates.children;
  for (const tip of marked(first, 'boardingTip')) tip.visible = false;
  mergeFixedBridges(site);
  const drawn: Object3D[] = [];
  site.groups.gates.traverseVisible((object) => object instanceof Mesh && drawn.push(object));
  expect(drawn).toHaveLength(4 + 4); // tunnel, roofs, windows and steel; at Terminal 3 the roof has the tunnel's red
  expect(site.planned).toHaveLength(1 + 4);

  const hitAt = (x: number) => {
    const down = new Raycaster(new Vector3(x, 50, 10), new Vector3(0, -1, 0));
    return down.intersectObjects(site.selectables, false)[0]?.object.userData.featureId;
  };
  expect([0, 50, 99, 25].map(hitAt)).toEqual(['GATE-C1', 'GATE-C2', 'GATE-N1', undefined]);
});
