import { buildTaoyuan } from '../../app/src/airports/taoyuan/build-taoyuan';
import { addTaoyuanParkingLighting } from '../../app/src/airports/taoyuan/parking/lighting';
import { attachTaoyuanSurroundings } from '../../app/src/airports/taoyuan/surroundings/surroundings';
import { type TerminalFrameName, terminalToScene } from '../../app/src/airports/taoyuan/terminals/terminal-frames';
import type { ScenarioName } from '../../app/src/core/capabilities';
import { buildPerimeterWall } from '../../app/src/scene/blocks/airfield/perimeter-wall';
import { addMotorwayLighting } from '../../app/src/scene/blocks/lights/motorway-lighting';
import type { AirportSceneData } from '../../app/src/scene/contracts/scene-data';
import type { StageScene, StageView } from '../model-picture/page';
import { chooseViews } from '../model-picture/stage-views';

// Taoyuan's whole airport. Needs the files of `npm run data`. Settings of `npm run model`:
// - `--set view=t1,t2-p4`: only some of the views below; `all` shows every one
// - `--set at=x,y,z,targetX,targetY,targetZ`: position and target of the camera, scene metres
// - `--set scenario=current`: the airport as it is today; by default with its planned buildings
// - `--set around=1`: adds the surroundings with their motorways, but without their buildings
// - `--night`

type Point = [number, number, number];

const terminalToScenePoint = (frame: TerminalFrameName, [x, y, z]: Point): Point => {
  const [sceneX, sceneZ] = terminalToScene(frame, x, z);
  return [sceneX, y, sceneZ];
};
const terminalView = (frame: TerminalFrameName, position: Point, target: Point = [0, 12, 0]) => ({
  position: terminalToScenePoint(frame, position),
  target: terminalToScenePoint(frame, target),
});

const VIEWS: Record<string, Omit<StageView, 'name'>> = {
  airport: { position: [300, 1900, 2600], target: [100, 0, 100] },
  terminals: { position: [300, 520, 900], target: [0, 0, -60] },
  t1: terminalView('T1', [230, 90, 210]),
  't1-back': terminalView('T1', [-230, 90, -210]),
  't1-end': terminalView('T1', [20, 25, 260], [0, 15, 0]),
  t2: terminalView('T2', [260, 110, 260]),
  't2-p4': terminalView('T2', [-300, 90, 200]),
  't2-end': terminalView('T2', [20, 60, 380]),
  t3: terminalView('T3', [300, 110, 260]),
  't3-back': terminalView('T3', [-300, 90, -240]),
  't3-side': terminalView('T3', [-40, 12, 215], [10, 22, 60]),
  't3-end': terminalView('T3', [330, 20, 90], [180, 20, -20]),
  't3-inside': terminalView('T3', [60, 22.8, 60], [-20, 27, -20]),
  runway: { position: [-1950, 60, 980], target: [-1500, 0, 895] },
  'runway-end': { position: [2300, 160, 640], target: [1850, 0, 668] },
  taxiway: { position: [700, 90, -560], target: [400, 0, -420] },
  apron: { position: [1240, 70, -420], target: [1060, 5, -260] },
  landside: { position: [400, 330, 380], target: [300, 0, -40] },
  tower: { position: [560, 90, 180], target: [400, 30, 20] },
};
const DEFAULT_VIEWS = ['airport', 'terminals', 't1', 't2', 't3', 'runway', 'apron'];

export default async function taoyuanStage({
  night,
  query,
}: {
  night: boolean;
  query: URLSearchParams;
}): Promise<StageScene> {
  const data = (await (await fetch('/build/packages/RCTP/airport.json')).json()) as AirportSceneData;
  const { perimeterPlan } = await import(/* @vite-ignore */ `${location.origin}/build/static/data/perimeter-RCTP.js`);
  const startedAt = performance.now();
  // Leaves out the buildings around the airport. The airport's page does the same at first, and adds them later.
  const model = buildTaoyuan({ ...data, context: [] });
  console.log(`buildTaoyuan: ${Math.round(performance.now() - startedAt)} ms`);
  buildPerimeterWall(model, perimeterPlan);
  addTaoyuanParkingLighting(model, data);
  if (query.has('around')) {
    const surroundings = await (await fetch('/build/static/data/taoyuan-surroundings.json')).json();
    attachTaoyuanSurroundings(model, data, { ...surroundings, buildings: [] });
    const { roadCount, lamps } = addMotorwayLighting(model, data);
    console.log(`${roadCount} pieces of motorway, ${lamps.length} lamps`);
  }
  model.scenario((query.get('scenario') as ScenarioName | null) ?? 'planned');
  model.night(night);

  const tower = data.features.find((feature) => feature.kind === 'tower');
  if (tower) {
    const [x, z] = tower.center;
    Object.assign(VIEWS.tower, { position: [x + 130, 75, z + 130], target: [x, 32, z] });
  }
  const views = chooseViews(query, VIEWS, DEFAULT_VIEWS);
  return { object: model.root, views, shadowReach: 500 };
}
