import { flightLabel } from '../../flights/flight-identity';
import { featureDisplayName } from '../contracts/scene-model';
import { nationalTrainName, syncNationalTrainFollowButton } from '../selection/national-train';
import type { FollowedScene } from '../start/scene-context';
import { type FollowKind, type FollowTarget, withId } from './follow';

const NAMES: Record<FollowKind, (context: FollowedScene, id: string) => string | null | undefined> = {
  bus: ({ layers }, id) => layers.coaches?.followName(id),
  'scheduled-apron': ({ layers }, id) => layers.apronEstimates?.followName(id),
  feature({ featureIndex, model }, id) {
    const feature = featureIndex.get(id);
    return feature && featureDisplayName(model, feature);
  },
  metroStation({ metroData }, id) {
    const name = withId(metroData.stations, id)?.name ?? id;
    return name.endsWith('站') ? name : `${name}站`;
  },
  metroEntrance({ metroData }, id) {
    const entrance = withId(metroData.entrances, id);
    return `${entrance?.station || 'R4'} 出口 ${entrance?.ref || id}`;
  },
  apmStation: ({ layers }, id) => layers.apm?.stations.get(id)?.name,
  'runway-demo': contextAircraftName,
  'context-aircraft': contextAircraftName,
  parked: ({ layers }, id) => `${layers.traffic?.parked.get(id)?.flight?.code || id} · 推估模型`,
  apm({ layers }, id) {
    const label = layers.apm?.trains.get(id)?.userData['label'] as HTMLElement | undefined;
    return label?.textContent || '桃園機場 航廈電車';
  },
  'taichung-simulation': ({ layers }) => layers.simulation?.name(),
  observation: ({ layers }, id) => layers.observations?.name(id),
  flight({ layers }, id) {
    const flight = layers.traffic?.flights.get(id);
    return flight && flightLabel(flight);
  },
  nationalTrain: ({ layers: { nationalRail } }, id) =>
    nationalTrainName(nationalRail?.root.visible ? nationalRail.activeTrains.get(id) : undefined),
  metro({ layers }, id) {
    const train = layers.metro?.trains.get(id);
    return train?.label?.textContent || train?.report?.vehicle_no;
  },
};

function contextAircraftName({ layers }: FollowedScene, id: string): string | undefined {
  return layers.apronContext?.followName?.(id);
}

export const nameOfFollowed = (context: FollowedScene, { kind, id }: FollowTarget): string =>
  NAMES[kind](context, id) || id;

const idIfKind = (target: FollowTarget | null, kind: FollowKind) => (target?.kind === kind ? target.id : null);

/**
 * Returns `updateFollowStatus`: the bar that names what the camera follows, and the follow buttons of all layers.
 * It runs every frame and writes to the page only what has changed.
 */
export function createFollowStatus(context: FollowedScene): () => void {
  const { follow, followTargets, layers, session } = context;
  const bar = document.getElementById('follow-status');
  const line = document.getElementById('follow-target');
  const stop = document.getElementById('stop-follow');
  let shownText: string | undefined;

  function write(attribute: string, value = ''): void {
    if (bar && bar.dataset[attribute] !== value) bar.dataset[attribute] = value;
  }

  function show(text: string): void {
    if (!line || text === shownText) return;
    shownText = text;
    line.textContent = text;
  }

  function syncFollowButtons(): void {
    const { target } = follow;
    layers.observations?.syncFollow();
    layers.simulation?.syncFollow();
    layers.apronEstimates?.syncFollow();
    layers.coaches?.syncFollow(idIfKind(target, 'bus'));
    layers.traffic?.syncFollow(idIfKind(target, 'flight'));
    layers.metro?.syncFollow(idIfKind(target, 'metro'));
    layers.apm?.syncFollow(idIfKind(target, 'apm'));
    if (session.selection?.type === 'nationalTrain') syncNationalTrainFollowButton(target, session.selection);
  }

  return function updateFollowStatus() {
    const { target } = follow;
    const overview = layers.flightCarousel?.overviewTarget ?? null;
    const shown = target ?? overview;
    const presentation = shown && layers.traffic?.presentationForTarget(shown);
    write('followActive', String(shown !== null));
    write('followKind', shown?.kind);
    write('followId', shown?.id);
    write('presentationKind', presentation?.kind);
    write('presentationPhase', presentation?.phase);
    syncFollowButtons();

    if (bar && bar.hidden !== !shown) bar.hidden = !shown;
    if (stop && stop.hidden !== !shown) stop.hidden = !shown;
    if (!target) {
      if (overview) show(`輪播中 · ${overview.label}`);
      return;
    }
    const mode = layers.flightCarousel?.owns(target) ? '輪播中' : '跟隨中';
    const name = nameOfFollowed(context, target);
    const isSeen = followTargets.followTargetPosition(target) !== null;
    show(isSeen ? `${mode} · ${name}` : `${mode} · ${name} · 暫無畫面位置`);
  };
}
