import { buildSongshan } from '../../app/src/airports/songshan/build-songshan';
import { taipeiRiverBridges } from '../../app/src/airports/songshan/city/tables';
import type { StageScene, StageView } from '../model-picture/page';
import { chooseViews } from '../model-picture/stage-views';

// Songshan's airport in Taipei. Needs the files of `npm run data`. Settings of `npm run model`:
// - `--set view=t1,caa`: only some of the views below; `bridges` shows the seven river bridges that are more than a
//   plain beam
// - `--set at=x,y,z,targetX,targetY,targetZ`: position and target of the camera, scene metres
// - `--night`

type View = Omit<StageView, 'name'>;

const VIEWS: Record<string, View> = {
  t1: { position: [40, 34, 800], target: [-60, 8, 680] },
  t2: { position: [-200, 16, 760], target: [-232, 6, 684] },
  exit: { position: [-62, 12, 706], target: [-98, 4, 748] },
  caa: { position: [-30, 16, 795], target: [-54, 8, 860] },
  clock: { position: [-100, 13, 915], target: [-116, 10, 880] },
  p3: { position: [50, 22, 830], target: [105, 8, 765] },
  miramar: { position: [560, 75, -1310], target: [485, 45, -1510] },
  apron: { position: [-30, 60, 400], target: [-100, 4, 585] },
  forecourt: { position: [-40, 190, 1000], target: [-60, 0, 770] },
  approach: { position: [-2500, 80, -84], target: [-1300, 0, -36] },
  flyovers: { position: [-2200, 260, 100], target: [-2700, 0, -500] },
  portal: { position: [760, 32, 5970], target: [790, 12, 6106] },
  squares: { position: [-3500, 320, 4250], target: [-3330, 0, 3770] },
  dadaocheng: { position: [-4900, 160, 1750], target: [-4550, 0, 1450] },
  city: { position: [600, 1500, 4200], target: [-300, 0, 300] },
};
const DEFAULT_VIEWS = ['t1', 't2', 'exit', 'caa', 'clock', 'p3', 'miramar', 'apron', 'forecourt'];

/** Returns views of the bridges from the river, a little above their decks. */
function createBridgeViews(): StageView[] {
  const bridges = taipeiRiverBridges.filter(({ style }) => style !== 'beam');
  return bridges.map(({ style, water: [[startX, startZ], [endX, endZ]] }) => {
    const [middleX, middleZ] = [(startX + endX) / 2, (startZ + endZ) / 2];
    const [alongX, alongZ] = [endX - startX, endZ - startZ];
    const cameraX = middleX + 0.6 * alongX + 1.5 * alongZ;
    const cameraZ = middleZ + 0.6 * alongZ - 1.5 * alongX;
    return { name: style, position: [cameraX, 45, cameraZ], target: [middleX, 14, middleZ] };
  });
}

export default async function songshanStage({
  night,
  query,
}: {
  night: boolean;
  query: URLSearchParams;
}): Promise<StageScene> {
  const fetchJson = async (path: string) => (await fetch(path)).json();
  const { sites } = await fetchJson('/build/static/data/taipei-landmark-sites.json');
  const model = buildSongshan(await fetchJson('/build/packages/RCSS/airport.json'), { landmarkSites: sites });
  model.scenario('planned');
  model.night(night);

  const views = chooseViews(query, VIEWS, DEFAULT_VIEWS).flatMap((view) =>
    view.name === 'bridges' ? createBridgeViews() : view,
  );
  return { object: model.root, views, shadowReach: 400 };
}
