import type { SceneEntity, SelectEntity } from '../../scene/contracts/entity';
import { isCardShown } from '../../scene/selection/detail-card';
import { onRowPressed } from '../kit/cards/live-card';
import { createPlaceEntity, createStationEntity, createTrainEntity } from '../kit/metro-entities';
import { buildStationSoundRows } from '../kit/next-trains';
import type { StationAudio } from '../kit/sound/station-audio';
import type { A1Feed } from './a1-feed';
import { allEstimates } from './arrivals';
import type { TaipeiFeeds } from './feeds';
import { exitCard, exitTitle, stationCard } from './place-cards';
import { AIRPORT_LINE, type TaipeiEntrance, type TaipeiStation, TERMINUS_ID, WENHU } from './rail-data';
import { a1ReportCard, airportLineTrainCard, demonstrationCard, estimatedTrainCard } from './train-cards';
import type { TaipeiTrain } from './train-entries';

export type StationPlayers = { airportLine: StationAudio; taipei: StationAudio };

type TaipeiEntitiesOptions = {
  selectEntity: SelectEntity;
  stations: readonly TaipeiStation[];
  exits: readonly TaipeiEntrance[];
  trains: ReadonlyMap<string, TaipeiTrain>;
  feeds: TaipeiFeeds;
  a1: A1Feed;
  players: StationPlayers;
};

const VIEW_M = { station: 380, stationFocus: 280, exit: 200, train: 180 };
export const EXIT_PREFIX = 'EXIT-';
const TERMINUS_SELECTION = { kind: 'metroStation', id: TERMINUS_ID } as const;

/** Makes stations, exits and trains selectable, with their cards and station announcements. */
export function createTaipeiEntities({
  selectEntity,
  stations,
  exits,
  trains,
  feeds,
  a1,
  players,
}: TaipeiEntitiesOptions) {
  let selectedId: string | undefined;
  let selectedStationId: string | undefined;
  /** Id of the selected train if it is listed on A1's card, but not drawn. */
  let selectedReportId: string | undefined;

  const updateSelection = (id: string) => (isSelected: boolean) => {
    selectedId = isSelected ? id : undefined;
  };

  function findStation(id: string): SceneEntity | undefined {
    const station = stations.find((one) => one.id === id);
    if (!station) return undefined;
    const isOfAirportLine = station.line === AIRPORT_LINE;
    const player = isOfAirportLine ? players.airportLine : players.taipei;
    return createStationEntity(station, station.position, {
      viewDistanceM: VIEW_M.station,
      locateDistanceM: VIEW_M.stationFocus,
      card() {
        const facts = { exits, arrivals: feeds.arrivals, now: feeds.now(), a1, soundMarkup: player.markup() };
        return { markup: stationCard(station, facts) };
      },
      onSelectionChange(isSelected) {
        selectedId = selectedStationId = isSelected ? id : undefined;
        if (isSelected) player.selectStation(id, isOfAirportLine ? {} : { lines: [station.line ?? WENHU] });
        else player.cancel();
      },
    });
  }

  function findExit(key: string): SceneEntity | undefined {
    const exit = exits.find(({ id }) => id === key || EXIT_PREFIX + id === key);
    return (
      exit &&
      createPlaceEntity(exit.position, {
        kind: 'metroEntrance',
        id: exit.id,
        followName: () => exitTitle(exit),
        viewDistanceM: VIEW_M.exit,
        card: () => ({ markup: exitCard(exit) }),
        onSelectionChange: updateSelection(exit.id),
      })
    );
  }

  function trainCard(train: TaipeiTrain): string {
    if (train.kind === 'taoyuan-a1') return airportLineTrainCard(train, a1);
    if (train.kind === 'demonstration') return demonstrationCard(train);
    return estimatedTrainCard(train, feeds.now(), feeds.arrivals?.timing_note ?? '');
  }

  const findTrain = (id: string) =>
    createTrainEntity(trains, id, (latest) => ({
      viewDistanceM: VIEW_M.train,
      card: () => (trains.has(id) ? { markup: trainCard(latest()) } : null),
      onSelectionChange: updateSelection(id),
      ...(latest().kind === 'taoyuan-a1' && { successor: TERMINUS_SELECTION }),
    }));

  /**
   * Makes a train selectable that A1's card lists, but the scene does not draw. The camera looks at the station
   * instead.
   */
  function findUndrawnTrain(id: string): SceneEntity | undefined {
    const findLatestReport = () => a1.feed?.trains.find((train) => train.id === id);
    if (!findLatestReport()) return undefined;
    const terminusEntity = findStation(TERMINUS_ID);
    if (!terminusEntity) return undefined;
    return {
      ...TERMINUS_SELECTION,
      followName: terminusEntity.followName,
      position: terminusEntity.position,
      viewDistanceM: VIEW_M.station,
      locateDistanceM: VIEW_M.station,
      card() {
        const report = findLatestReport();
        return report ? { markup: a1ReportCard(report, a1) } : null;
      },
      onSelectionChange(isSelected) {
        selectedId = selectedReportId = isSelected ? id : undefined;
      },
      isGone: () => !findLatestReport(),
      successor: TERMINUS_SELECTION,
    };
  }

  /**
   * Finds the entity for an id of the kind `metroStation`. Search results also use this kind for exits, and the card of
   * A1 for trains that are not drawn.
   */
  const findPlace = (id: string): SceneEntity | undefined => findStation(id) ?? findExit(id) ?? findUndrawnTrain(id);

  const openA1Report = (id: string) => selectEntity(trains.get(id)?.visible ? 'metro' : 'metroStation', id);
  const detail = document.getElementById('detail');
  onRowPressed(detail, 'data-a1-report', openA1Report);
  onRowPressed(detail, 'data-wenhu-exit', (id) => selectEntity('metroEntrance', id));

  return {
    findPlace,
    findExit,
    findTrain,
    get selectedId() {
      return selectedId;
    },
    /** Call it once a second. */
    updateEachSecond(visible: boolean): void {
      if (selectedReportId && trains.get(selectedReportId)?.visible && isCardShown())
        selectEntity('metro', selectedReportId);
      const station = selectedStationId;
      const time = feeds.now();
      players.airportLine.update({ station, rows: a1.feed?.arrivals[station ?? ''], time: a1.now(), visible });
      players.taipei.update({
        station,
        rows: buildStationSoundRows(allEstimates(feeds.arrivals), station, time),
        time,
        visible,
      });
    },
  };
}
