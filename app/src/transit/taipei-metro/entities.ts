/*
 * Resolves ids to selectable entities, each with a position, a card and a callback for selection.
 * The callbacks record the selection in one shared variable, which `updateEachSecond` reads to
 * drive the announcements and to move on from an undrawn train once it appears. Cards are
 * functions that read the feeds when called, so they show current data. Presses on rows of the
 * detail card lead back to `selectEntity`, which closes the circle.
 */
import type { SceneEntity, SelectEntity } from '../../scene/contracts/entity';
import { isCardShown } from '../../scene/selection/detail-card';
import { onRowPressed } from '../kit/cards/live-card';
import { createPlaceEntity, createStationEntity, createTrainEntity } from '../kit/metro-entities';
import { buildStationSoundRows } from '../kit/next-trains';
import type { StationAudio } from '../kit/sound/station-audio';
import type { AirportLineTrains } from './a1-feed';
import { allEstimates } from './arrivals';
import type { TaipeiFeeds } from './feeds';
import { exitCard, exitTitle, stationCard } from './place-cards';
import { AIRPORT_LINE, type TaipeiEntrance, type TaipeiStation, TERMINUS_ID, WENHU } from './rail-data';
import { airportLineTrainCard, demonstrationCard, estimatedTrainCard, undrawnTrainCard } from './train-cards';
import type { TaipeiTrain } from './train-entries';

export type StationPlayers = { airportLine: StationAudio; taipei: StationAudio };

type TaipeiEntitiesOptions = {
  selectEntity: SelectEntity;
  stations: readonly TaipeiStation[];
  exits: readonly TaipeiEntrance[];
  trains: ReadonlyMap<string, TaipeiTrain>;
  feeds: TaipeiFeeds;
  airportLineTrains: AirportLineTrains;
  players: StationPlayers;
};

/**
 * Camera distances, metres.
 */
const VIEW_M = { station: 380, stationFocus: 280, exit: 200, train: 180 };
export const EXIT_PREFIX = 'EXIT-';
/**
 * Names the terminus as an ordinary station. Airport line trains fall back to it when they are
 * gone, and undrawn trains borrow its identity.
 */
const TERMINUS_SELECTION = { kind: 'metroStation', id: TERMINUS_ID } as const;

/** Makes stations, exits and trains selectable, with their cards and station announcements. */
export function createTaipeiEntities({
  selectEntity,
  stations,
  exits,
  trains,
  feeds,
  airportLineTrains,
  players,
}: TaipeiEntitiesOptions) {
  /** The kind `undrawnTrain` is a train that is listed on the card of station A1, but not drawn in the scene. */
  let selected: { kind: 'station' | 'exit' | 'train' | 'undrawnTrain'; id: string } | undefined;

  function findStationEntity(id: string): SceneEntity | undefined {
    const station = stations.find((one) => one.id === id);
    if (!station) return undefined;
    // The two players have separate announcements, so the line decides which one supplies the
    // card's sound controls and reacts to the selection.
    const isOfAirportLine = station.line === AIRPORT_LINE;
    const player = isOfAirportLine ? players.airportLine : players.taipei;
    return createStationEntity(station, station.position, {
      viewDistanceM: VIEW_M.station,
      locateDistanceM: VIEW_M.stationFocus,
      // The facts are collected at each call, because arrivals, time and sound controls change
      // while the card is open.
      card() {
        const facts = {
          exits,
          arrivals: feeds.arrivals,
          now: feeds.now(),
          airportLineTrains,
          soundMarkup: player.markup(),
        };
        return { markup: stationCard(station, facts) };
      },
      onSelectionChange(isSelected) {
        // Deselecting clears the variable without checking what it holds, so the callback of the
        // old entity must run before that of the new one.
        selected = isSelected ? { kind: 'station', id } : undefined;
        // Stations outside the airport line limit the announcements to their own line; one without
        // a line counts as Wenhu.
        if (isSelected) player.selectStation(id, isOfAirportLine ? {} : { lines: [station.line ?? WENHU] });
        else player.cancel();
      },
    });
  }

  function findExitEntity(key: string): SceneEntity | undefined {
    // Accepts an exit's id with or without the prefix: for the id `X`, both `X` and `EXIT-X`
    // match. The entity carries the plain id.
    const exit = exits.find(({ id }) => id === key || EXIT_PREFIX + id === key);
    return (
      exit &&
      createPlaceEntity(exit.position, {
        kind: 'metroEntrance',
        id: exit.id,
        followName: () => exitTitle(exit),
        viewDistanceM: VIEW_M.exit,
        card: () => ({ markup: exitCard(exit) }),
        onSelectionChange(isSelected) {
          selected = isSelected ? { kind: 'exit', id: exit.id } : undefined;
        },
      })
    );
  }

  function trainCard(train: TaipeiTrain): string {
    // The kind narrows the type, so each card function gets the train it can read. What remains
    // after both checks is an estimated train.
    if (train.kind === 'taoyuan-a1') return airportLineTrainCard(train, airportLineTrains);
    if (train.kind === 'demonstration') return demonstrationCard(train);
    return estimatedTrainCard(train, feeds.now(), feeds.arrivals?.timing_note ?? '');
  }

  const findTrainEntity = (id: string) =>
    createTrainEntity(trains, id, (latest) => ({
      viewDistanceM: VIEW_M.train,
      // The card is null once the id has left the map, for example after a train expired or
      // dropped out of its feed.
      card: () => (trains.has(id) ? { markup: trainCard(latest()) } : null),
      onSelectionChange(isSelected) {
        selected = isSelected ? { kind: 'train', id } : undefined;
      },
      ...(latest().kind === 'taoyuan-a1' && { replacementWhenGone: TERMINUS_SELECTION }),
    }));

  /**
   * Returns an entity for a train that is listed on the card of the terminus A1, but not drawn in the scene. Selecting
   * it moves the camera to the station.
   */
  function findUndrawnTrainAtTerminus(id: string): SceneEntity | undefined {
    // Searches anew at each call, since every report replaces the previous one and a kept object
    // would go stale.
    const findLatestReport = () => airportLineTrains.feed?.trains.find((train) => train.id === id);
    if (!findLatestReport()) return undefined;
    // Supplies just the name and the position. Its selection callback is not used, so selecting an
    // undrawn train starts no station announcement.
    const terminusEntity = findStationEntity(TERMINUS_ID);
    if (!terminusEntity) return undefined;
    return {
      ...TERMINUS_SELECTION,
      followName: terminusEntity.followName,
      position: terminusEntity.position,
      viewDistanceM: VIEW_M.station,
      locateDistanceM: VIEW_M.station,
      card() {
        const report = findLatestReport();
        return report ? { markup: undrawnTrainCard(report, airportLineTrains) } : null;
      },
      onSelectionChange(isSelected) {
        // Stores the train's id, although the entity itself bears the kind and id of the terminus.
        // `updateEachSecond` needs the train's id to notice when it appears.
        selected = isSelected ? { kind: 'undrawnTrain', id } : undefined;
      },
      isGone: () => !findLatestReport(),
      replacementWhenGone: TERMINUS_SELECTION,
    };
  }

  /**
   * Returns the entity for an id that was selected as a `metroStation`. Search results also use this kind for exits,
   * and the card of the terminus A1 uses it for trains that are not drawn.
   */
  const findPlaceEntity = (id: string): SceneEntity | undefined =>
    findStationEntity(id) ?? findExitEntity(id) ?? findUndrawnTrainAtTerminus(id);

  // A visible train is selected directly. Otherwise its id is sent as a `metroStation`, which
  // `findPlaceEntity` resolves to the undrawn train after trying stations and exits.
  const openA1Report = (id: string) => selectEntity(trains.get(id)?.visible ? 'metro' : 'metroStation', id);
  const detail = document.getElementById('detail');
  onRowPressed(detail, 'data-a1-report', openA1Report);
  onRowPressed(detail, 'data-wenhu-exit', (id) => selectEntity('metroEntrance', id));

  return {
    findPlaceEntity,
    findExitEntity,
    findTrainEntity,
    // For an undrawn train this is the id of the train, not that of the terminus.
    get selectedId() {
      return selected?.id;
    },
    /** Call it once a second. */
    updateEachSecond(visible: boolean): void {
      // The train must be visible, not just registered, because entries already exist for trains
      // slightly outside the scene.
      const hasEnteredScene = selected?.kind === 'undrawnTrain' && trains.get(selected.id)?.visible === true;
      if (selected && hasEnteredScene && isCardShown()) selectEntity('metro', selected.id);
      // Read after the possible call of `selectEntity`, whose callbacks can change the selection.
      // It is undefined while an exit or a train is selected.
      const station = selected?.kind === 'station' ? selected.id : undefined;
      const time = feeds.now();
      // Both players are updated whichever station is selected, each with the rows of its own feed
      // and the matching clock.
      players.airportLine.update({
        station,
        rows: airportLineTrains.feed?.arrivals[station ?? ''],
        time: airportLineTrains.now(),
        visible,
      });
      players.taipei.update({
        station,
        rows: buildStationSoundRows(allEstimates(feeds.arrivals), station, time),
        time,
        visible,
      });
    },
  };
}
