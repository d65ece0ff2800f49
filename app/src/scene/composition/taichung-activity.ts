/*
 * Builds the aircraft layers of the Taichung scene in two stages: first the observation layer and
 * then, if the airport has timetable simulation and its surroundings are loaded, the simulation.
 * The observation layer exists first, so its callbacks look up the simulation and the schedule at
 * the moment they are called. The simulation in turn reads the observed aircraft from the first
 * layer, and takes its timetable from whichever of two boards `latestBoard` picks. Both layers put
 * their entity sources at the front of the scene's shared list.
 */
import type { OfficialDisplaySchedule } from '../../flights/schedule-payload';
import { pageClock } from '../../runtime/requests/page-clock';
import { finishInSlices } from '../blocks/geometry/sliced-build';
import type { SceneContext } from '../start/scene-context';
import { lightingOptions } from './aircraft-layers';

/**
 * On a slow device the first request for the flight board can time out while the scene is built. The next regular one
 * would come only after a minute.
 */
const SCHEDULE_RETRY_MS = 15_000;

/** Adds Taichung's aircraft: observed ones, and simulated ones that follow the timetable. */
export async function addTaichungActivity(context: SceneContext): Promise<void> {
  const {
    capabilities,
    data,
    model,
    camera,
    layers,
    entitySources,
    entitySelection,
    viewport,
    taichung,
    aircraftGroup: group,
  } = context;
  const { selectEntity } = entitySelection;
  if (!taichung) return;
  const { surroundings } = taichung;
  const panel = document.getElementById('flight-list');
  const isSimulated = capabilities.timetable_simulation;
  // Does nothing until the schedule exists further down. The panel's `refresh` calls it through an
  // arrow function, so it picks up the later assignment. Passing the variable itself would hand
  // over this empty function for good.
  let refreshSchedule = () => {};

  const { createObservationPreview } = await import('../../simulation/observations/layer');
  layers.observations = createObservationPreview({
    data,
    context: surroundings,
    group,
    camera,
    panel,
    tools: document.querySelector<HTMLElement>('.scene-tools'),
    autoStart: true,
    showTool: false,
    activity: isSimulated
      ? {
          refresh: () => refreshSchedule(),
          // Yields undefined until the simulation has been built, as `layers.simulation` is set
          // only near the end.
          snapshot: () => layers.simulation?.operationsSnapshot(),
          select: (key) => selectEntity('taichung-simulation', key),
        }
      : undefined,
    terrainHeight: model.terrainHeight,
    roofCeiling: [...(surroundings?.buildings ?? []), ...data.features].reduce(
      (maxHeight, { height = 0 }) => Math.max(maxHeight, height),
      0,
    ),
    viewport: () => viewport,
    ...lightingOptions(context),
    selectEntity,
  });
  entitySources.unshift(...layers.observations.entitySources);
  // The observation layer stays in place even when no simulation follows.
  if (!isSimulated || !surroundings) return;

  const { registerServiceStructuresInSlices } = await import('../../ground/routing/static-collision');
  await finishInSlices(registerServiceStructuresInSlices(data, model.groups.buildings));
  const { createSimulationScheduleContext } = await import('../../simulation/timetable/schedule-context');
  const { createTaichungSimulationInSlices } = await import('../../simulation/timetable/taichung-simulation');
  const schedule = createSimulationScheduleContext();
  refreshSchedule = schedule.refresh;
  // Runs once, and requests the board again only if there is still no snapshot by then.
  setTimeout(() => schedule.snapshot() ?? schedule.refresh(), SCHEDULE_RETRY_MS);
  const simulationBuild = createTaichungSimulationInSlices({
    data,
    context: surroundings,
    group,
    camera,
    // Evaluated on each call, so a board that arrives after the build is taken into account.
    getBoard: () => latestBoard([layers.flightBoard?.snapshot(), schedule.snapshot()]),
    getObserved: () => layers.observations?.snapshot() ?? [],
    groundLook: model.groundLook,
    now: pageClock.nowS,
    ...lightingOptions(context),
    selectEntity,
  });
  layers.simulation = await finishInSlices(simulationBuild);
  entitySources.unshift(...layers.simulation.entitySources);
  // The layer and its entity sources are already registered while this preparation runs in slices.
  await finishInSlices(layers.simulation.prepareInSlices());
}

const STATUSES_WITHOUT_ROWS = ['loading', 'unavailable'];

/** Returns the board that was fetched last, leaving out those without rows. */
export function latestBoard(
  boards: readonly (OfficialDisplaySchedule | null | undefined)[],
): OfficialDisplaySchedule | undefined {
  let latest: OfficialDisplaySchedule | undefined;
  for (const board of boards) {
    // A board without a status is compared like the others, since the empty string is not in the
    // list.
    if (!board || STATUSES_WITHOUT_ROWS.includes(board.status ?? '')) continue;
    // With equal times the earlier entry of the list stays, which for the simulation is the flight
    // board's.
    if (!latest || fetchedAt(board) > fetchedAt(latest)) latest = board;
  }
  return latest;
}

/**
 * A missing or unreadable time counts as 0, so such a board loses to one with a valid recent time.
 * As NaN it would make each comparison false, and a first board without a time could never be
 * replaced.
 */
const fetchedAt = ({ fetched_at: time }: OfficialDisplaySchedule): number => Date.parse(time ?? '') || 0;
