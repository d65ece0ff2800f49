/*
 * Fetches two data files, builds Taichung's airport and surroundings from them in a single call,
 * and returns the model with the chosen cameras. The surroundings are fetched first, then the
 * airport, and the build starts when both are there. Day or night is set on the finished model.
 */
import { buildTaichung } from '../../app/src/airports/taichung/build-taichung';
import type { StageScene, StageView } from '../model-picture/page';
import { chooseViews } from '../model-picture/stage-views';

// Taichung's airport and its surroundings. Needs the files of `npm run data`. Settings of `npm run model`:
// - `--set view=annex,street`: only some of the views below
// - `--set at=x,y,z,targetX,targetY,targetZ`: position and target of the camera, scene metres
// - `--night`

type View = Omit<StageView, 'name'>;

/**
 * Heights are scene heights and not heights above the ground. That is why `motorway` and `coast`
 * aim at points below zero, at -20 and -200.
 */
const VIEWS: Record<string, View> = {
  apron: { position: [1190, 55, 2045], target: [1100, 6, 2215] },
  roofs: { position: [1290, 130, 2240], target: [1060, 6, 2210] },
  road: { position: [1060, 45, 2375], target: [1090, 6, 2235] },
  annex: { position: [1300, 26, 2410], target: [1235, 6, 2303] },
  forecourt: { position: [1190, 130, 2420], target: [1262, 0, 2310] },
  domestic: { position: [840, 40, 1960], target: [900, 5, 2120] },
  extension: { position: [745, 20, 2030], target: [815, 4, 2080] },
  bridges: { position: [1180, 16, 2150], target: [1140, 6, 2195] },
  street: { position: [1010, 14, 2290], target: [1150, 2, 2330] },
  carparks: { position: [1240, 60, 2540], target: [1190, 0, 2440] },
  tower: { position: [-300, 30, -1400], target: [-192, 18, -1487] },
  hangars: { position: [880, 40, -1200], target: [960, 5, -1310] },
  golf: { position: [-1950, 220, 60], target: [-2440, 0, -480] },
  runway: { position: [-2020, 40, 90], target: [-1700, 0, 10] },
  motorway: { position: [-1560, 40, 2640], target: [-1640, -20, 2400] },
  west: { position: [400, 700, 6500], target: [200, 0, 1500] },
  coast: { position: [-1500, 400, 8800], target: [-800, -200, 6500] },
};

export default async function taichungStage({
  night,
  query,
}: {
  night: boolean;
  query: URLSearchParams;
}): Promise<StageScene> {
  const fetchJson = async (path: string) => (await fetch(path)).json();
  // The file is compressed, but `json()` reads plain text. This works only if the server marks the
  // response as gzip-encoded, so that the browser unpacks it first.
  const surroundings = await fetchJson('/build/static/airports/RCMQ/surroundings.json.gz');
  const model = buildTaichung(await fetchJson('/build/packages/RCMQ/airport.json'), { surroundings });
  model.night(night);

  const views = chooseViews(query, VIEWS);
  return { object: model.root, views, shadowReach: 400 };
}
