/*
 * Builds the Kaohsiung airport model and returns it with cameras placed around the international
 * terminal. The fetched airport data is one shared object: a shape variant may rewrite it first,
 * then the model and its lighting are built from it. Camera points are written in the terminal's
 * own directions and pass through the frame stored in that same data. The stage returns only after
 * three's default loading manager reports that its loads are done.
 */
import { DefaultLoadingManager } from 'three';
import { addKaohsiungAirportLighting } from '../../app/src/airports/kaohsiung/airport-lighting';
import { buildKaohsiung } from '../../app/src/airports/kaohsiung/build-kaohsiung';
import type { KaohsiungFeature, KaohsiungSceneData } from '../../app/src/airports/kaohsiung/scene-data';
import { frameToScene } from '../../app/src/airports/kaohsiung/terminals/detail-frame';
import type { StageScene, StageView } from '../model-picture/page';

// Kaohsiung's two terminals and the building between them. Needs the files of `npm run data`.
// Settings of `npm run model`:
// - `--set view=nose,pier`: only some of the views below
// - `--set form=plain`, `flat` or `bowed`: shapes of the international terminal that the app can build, but that the
//   airport's data do not use
// - `--night`

/** A point in metres: u and v are measured along the sides of the international terminal. */
type TerminalPoint = readonly [u: number, height: number, v: number];
const VIEWS: Record<string, { position: TerminalPoint; target: TerminalPoint }> = {
  runway: { position: [120, 22, 60], target: [149, 10, 189] },
  road: { position: [205, 30, 350], target: [153, 16, 264] },
  above: { position: [330, 190, 400], target: [149, 0, 150] },
  pier: { position: [-32, 18, -42], target: [15, 6, 22] },
  portholes: { position: [-26, 22, 62], target: [3, 8, 70] },
  node: { position: [-38, 30, 245], target: [15, 13, 203] },
  nose: { position: [182, 29, 296], target: [153, 23, 260] },
  entrance: { position: [186, 3, 305], target: [179, 3, 280] },
  walkways: { position: [560, 12, 195], target: [600, 3, 245] },
  domestic: { position: [630, 9, 365], target: [612, 5, 320] },
  link: { position: [390, 45, 400], target: [340, 8, 275] },
};

/**
 * Each variant changes the fetched data in place and returns nothing of use, so it has to run
 * before the model is built. The keys are the values that the `form` setting accepts.
 */
const SHAPE_VARIANTS: Record<string, (data: KaohsiungSceneData, terminal: KaohsiungFeature) => void> = {
  plain(data, { concourse_detail, terminal_detail, parts }) {
    const { frame, upper_u_min, upper_u_max, upper_v_min, upper_v_max, hall_height, upper_height } = terminal_detail!;
    const corners = [
      [upper_u_min, upper_v_min],
      [upper_u_max, upper_v_min],
      [upper_u_max, upper_v_max],
      [upper_u_min, upper_v_max],
    ];
    // The four limits are u and v values in the terminal's frame, while the part added below takes
    // scene points. The corners run round the rectangle in order, so the outline does not cross
    // itself.
    const points = corners.map(([u, v]) => frameToScene(frame, u, v));
    parts!.push({ points, base_height: hall_height, height: upper_height, render_profile: 'bowed-louver-block' });
    data.wing_shell_revision = undefined;
    concourse_detail!.wings[1].roof_profile = 'bays';
    Object.assign(data.terminal_facade_revision!, {
      profile: 'landside-triangle-outlines',
      upper_profile: '',
      face_offset: 0.3,
    });
  },
  flat: (data) =>
    Object.assign(data.terminal_facade_revision!, { upper_profile: 'flat-front-side-arch', side_roof_rise: 3 }),
  bowed: (data) =>
    Object.assign(data.terminal_facade_revision!, { upper_profile: 'bowed', crown_rise: 3, front_bow: 4 }),
};

export default async function terminalsStage({
  night,
  query,
}: {
  night: boolean;
  query: URLSearchParams;
}): Promise<StageScene> {
  const data = await (await fetch('/build/packages/RCKH/airport.json')).json();
  const terminal: KaohsiungFeature = data.features.find(({ id }: KaohsiungFeature) => id === 'INT');
  // With no `form`, or with one that is not a key, the lookup gives undefined and the data stay as
  // fetched.
  SHAPE_VARIANTS[query.get('form') ?? '']?.(data, terminal);
  // The handler is set before the build starts the loads, because a load that finished earlier
  // would not be noticed. The manager calls it only once something has been loaded, so the wait
  // below relies on the model loading at least one file through it.
  const signsLoaded = new Promise<void>((resolve) => (DefaultLoadingManager.onLoad = resolve));
  const model = buildKaohsiung(data);
  addKaohsiungAirportLighting(model, data);
  model.night(night);
  await signsLoaded;
  function toScenePoint([u, height, v]: TerminalPoint): StageView['position'] {
    const [x, z] = frameToScene(terminal.terminal_detail!.frame, u, v);
    return [x, height, z];
  }
  // Names keep the order of the setting: `nose,pier` gives two views, nose first. Each name must
  // be a key of `VIEWS`, since its position is read without a check.
  const names = query.get('view')?.split(',') ?? Object.keys(VIEWS);
  const views = names.map((name) => ({
    name,
    position: toScenePoint(VIEWS[name].position),
    target: toScenePoint(VIEWS[name].target),
  }));
  return { object: model.root, views, shadowReach: 250 };
}
