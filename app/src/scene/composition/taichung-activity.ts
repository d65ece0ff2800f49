import type { OfficialDisplaySchedule } from '../../flights/schedule-payload';
import { finishInSlices } from '../blocks/geometry/build-steps';
import type { SceneContext } from '../start/scene-context';
import { lighting } from './aircraft-layers';
import { followCallbacks } from './follows';
import { selectFromLayer } from './selections';

const NEAR_M = 350;
const LOCATE_M = 500;
/** The first request for the board can time out while a slow device builds the scene; a minute is too long to wait then. */
const SECOND_TRY_MS = 15_000;

/** Taichung's aircraft: those observed around it and, between them, a day from the timetable. */
export async function addTaichungActivity(context: SceneContext): Promise<void> {
  const { capabilities, data, model, camera, layers, motion, viewport, taichung, aircraftGroup: group } = context;
  if (!taichung) return;
  const { surroundings } = taichung;
  const panel = document.getElementById('flight-list');
  const onLocate = (point: readonly [number, number, number]) => motion.moveCamera(point, LOCATE_M);
  const simulated = capabilities.timetable_simulation;
  let refreshSchedule = () => {};

  const { createObservationPreview } = await import('../../simulation/observations/preview');
  layers.observations = createObservationPreview({
    data,
    context: surroundings,
    group,
    camera,
    panel,
    tools: document.querySelector<HTMLElement>('.scene-tools'),
    autoStart: true,
    showTool: false,
    activity: simulated
      ? {
          refresh: () => refreshSchedule(),
          snapshot: () => layers.simulation?.operationsSnapshot(),
          select: (key) => layers.simulation?.select(key),
        }
      : undefined,
    terrainHeight: model.terrainHeight,
    roofCeiling: [...(surroundings?.buildings ?? []), ...data.features].reduce(
      (highest, { height = 0 }) => Math.max(highest, height),
      0,
    ),
    viewport: () => viewport,
    ...lighting(context),
    ...followCallbacks(context, 'observations'),
    onLocate,
    onSelect({ id }, follows) {
      const follow = follows ? ({ kind: 'observation', id } as const) : undefined;
      selectFromLayer(context, 'observations', { selection: { kind: 'observation', id }, follow });
      const place = follows && layers.observations?.followPosition(id);
      if (place) motion.moveCamera(place.toArray(), NEAR_M, true);
    },
  });
  if (!simulated || !surroundings) return;

  const { registerServiceStructureSteps } = await import('../../ground/routing/static-collision');
  await finishInSlices(registerServiceStructureSteps(data, model.groups.buildings));
  const { createSimulationScheduleContext } = await import('../../simulation/timetable/schedule-context');
  const { createTaichungSimulationSteps } = await import('../../simulation/timetable/taichung-simulation');
  const schedule = createSimulationScheduleContext();
  refreshSchedule = schedule.refresh;
  setTimeout(() => schedule.snapshot() ?? schedule.refresh(), SECOND_TRY_MS);
  const steps = createTaichungSimulationSteps({
    data,
    context: surroundings,
    group,
    camera,
    panel,
    getBoard: () => latestBoard([layers.flightBoard?.snapshot(), schedule.snapshot()]),
    getObserved: () => layers.observations?.snapshot() ?? [],
    ...lighting(context),
    ...followCallbacks(context, 'simulation'),
    onLocate,
    onSelect(point) {
      const follow = { kind: 'taichung-simulation', id: 'RCMQ-SIM' } as const;
      selectFromLayer(context, 'simulation', { selection: follow, follow });
      motion.moveCamera(point, NEAR_M, true);
      motion.updateFollowStatus();
    },
  });
  layers.simulation = await finishInSlices(steps);
  await finishInSlices(layers.simulation.prepareSteps());
}

const WITHOUT_ROWS = ['loading', 'unavailable'];

/** Of the boards that have rows, the one that was fetched last. */
export function latestBoard(
  boards: readonly (OfficialDisplaySchedule | null | undefined)[],
): OfficialDisplaySchedule | undefined {
  let latest: OfficialDisplaySchedule | undefined;
  for (const board of boards) {
    if (!board || WITHOUT_ROWS.includes(board.status ?? '')) continue;
    if (!latest || fetchedAt(board) > fetchedAt(latest)) latest = board;
  }
  return latest;
}

const fetchedAt = ({ fetched_at: time }: OfficialDisplaySchedule): number => Date.parse(time ?? '') || 0;
