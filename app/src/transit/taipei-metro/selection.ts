/*
 * Keeps the one current selection of the Taipei layer and brings card, camera and station sounds
 * into line with it. Public calls look up the id first and then go through `select`, which tells
 * the caller, clears the old state, stores the new selection and opens and fills the card. `tick`
 * runs the upkeep: it drops or replaces selected trains that are gone, updates both sound players
 * and renders the card again. Rendering reads the stored selection and the live feeds, so the
 * state must be set before it is called.
 */
import { isCardShown, onRowPressed, openTransitCard, renderTransitCard } from '../kit/cards/live-card';
import { nameView } from '../kit/cards/metro-panel';
import type { MetroLayerOptions, MetroSelectionKind } from '../kit/metro-layer';
import { buildStationSoundRows } from '../kit/next-trains';
import type { StationAudio } from '../kit/sound/station-audio';
import type { A1Feed } from './a1-feed';
import { allEstimates } from './arrivals';
import type { TaipeiFeeds } from './feeds';
import { exitCard, exitTitle, stationCard } from './place-cards';
import { type TaipeiEntrance, type TaipeiStation, TERMINUS, WENHU } from './rail-data';
import { a1ReportCard, airportLineTrainCard, demonstrationCard, estimatedTrainCard } from './train-cards';
import type { TaipeiTrain } from './train-entries';

export type StationPlayers = { airportLine: StationAudio; taipei: StationAudio };

type TaipeiSelectionOptions = Pick<MetroLayerOptions, 'moveCamera' | 'onClose' | 'onSelect' | 'onFollow'> & {
  stations: readonly TaipeiStation[];
  exits: readonly TaipeiEntrance[];
  trains: ReadonlyMap<string, TaipeiTrain>;
  feeds: TaipeiFeeds;
  a1: A1Feed;
  players: StationPlayers;
};

const VIEW_M = { station: 380, stationFocus: 280, exit: 200, train: 180 };
/**
 * `selectStation` accepts exit ids that begin with this and passes them on to `selectEntrance`.
 */
export const EXIT_PREFIX = 'EXIT-';

/** What the user has chosen of the metro, with its card and its sounds. */
export function createTaipeiSelection({
  stations,
  exits,
  trains,
  feeds,
  a1,
  players,
  moveCamera,
  onClose,
  onSelect,
  onFollow,
}: TaipeiSelectionOptions) {
  // The extra type `a1-report` stands for a train that the A1 feed reports but that is not visible
  // in the scene, so it has a card and no position to fly to.
  let selection: { type: MetroSelectionKind | 'a1-report'; id: string } | undefined;
  // A copy of the followed train's id, set through `syncFollow`. It affects only what the train
  // card shows.
  let followed: string | null = null;
  const stationOf = (id: string) => stations.find((station) => station.id === id);
  const exitOf = (id: string) => exits.find((exit) => exit.id === id);
  const playerAt = (id: string) => (id === TERMINUS ? players.airportLine : players.taipei);
  const show = (markup: string, buttons: Record<string, () => void>) =>
    renderTransitCard(markup, { 'close-detail': onClose, ...buttons });

  // The id must belong to a known station, as the lookup is not checked. Height is raised to at
  // least 0, so a station at y = -16 is viewed from a target at ground level.
  function flyToStation(id: string, distance: number): void {
    const [x, y, z] = stationOf(id)!.position;
    moveCamera([x, Math.max(0, y), z], distance);
  }

  function trainCard(train: TaipeiTrain): string {
    const following = followed === train.id;
    if (train.kind === 'taoyuan-a1') return airportLineTrainCard(train, a1, following);
    if (train.kind === 'demonstration') return demonstrationCard(train, following);
    return estimatedTrainCard(train, feeds.now(), feeds.arrivals?.timing_note ?? '', following);
  }

  function renderTaipeiMetroCard(): void {
    // A closed card is left alone, which lets `tick` call this each time without opening it again.
    if (!selection || !isCardShown()) return;
    const { type, id } = selection;
    const train = trains.get(id);
    // `open: false` keeps a repeated render from announcing the selection again and clearing it.
    // The call may still switch to the train or to the terminus if the report's state has changed.
    if (type === 'a1-report') openA1Report(id, { open: false });
    else if (type === 'entrance')
      show(exitCard(exitOf(id)!), { 'wenhu-focus': () => moveCamera(exitOf(id)!.position, VIEW_M.exit) });
    else if (type === 'station') {
      const facts = { exits, arrivals: feeds.arrivals, now: feeds.now(), a1, soundMarkup: playerAt(id).markup() };
      show(stationCard(stationOf(id)!, facts), { 'wenhu-focus': () => flyToStation(id, VIEW_M.stationFocus) });
    } else if (train) {
      // The position is read when the button is pressed, not when the card is rendered, so the
      // camera goes to where the train is by then.
      const focus = () => moveCamera(train.position.toArray(), VIEW_M.train);
      show(trainCard(train), { 'follow-metro': () => onFollow(id), 'metro-focus': focus, 'wenhu-entry-focus': focus });
    }
  }

  // Both players are cancelled, because the selection alone does not tell which of them may still
  // have something pending.
  function clearSelection(): void {
    selection = undefined;
    players.airportLine.cancel();
    players.taipei.cancel();
  }

  function select(type: MetroSelectionKind, id: string): void {
    onSelect(type, id); // first: it takes back every selection, this layer's too
    clearSelection();
    selection = { type, id };
    // Away from the terminus the player is limited to the station's own line, with the Wenhu line
    // as the default.
    if (type === 'station')
      playerAt(id).selectStation(id, id === TERMINUS ? {} : { lines: [stationOf(id)!.line ?? WENHU] });
    // The card has to be open first, since rendering returns early while it is hidden.
    openTransitCard();
    renderTaipeiMetroCard();
  }

  function selectStation(id: string): void {
    if (id.startsWith(EXIT_PREFIX)) selectEntrance(id);
    if (!stationOf(id)) return;
    select('station', id);
    flyToStation(id, VIEW_M.station);
  }

  function selectEntrance(key: string): void {
    // Tries the key as it stands, then without the prefix: `EXIT-1` becomes `1`. From here on
    // `exit.id` is used, so later renders find the exit directly.
    const exit = exitOf(key) ?? exitOf(key.slice(EXIT_PREFIX.length));
    if (!exit) return;
    select('entrance', exit.id);
    moveCamera(exit.position, VIEW_M.exit);
    nameView(exitTitle(exit));
  }

  function selectTrain(id: string): void {
    const train = trains.get(id);
    if (!train) return;
    select('train', id);
    if (train.position.lengthSq() > 0) moveCamera(train.position.toArray(), VIEW_M.train); // else it was never in the scene
  }

  /** The camera stays, and a closed card stays closed. */
  function fallBackToTerminus(): void {
    // Sets the selection directly instead of calling `select`, which would notify the caller and
    // open the card.
    selection = { type: 'station', id: TERMINUS };
    players.airportLine.selectStation(TERMINUS);
    renderTaipeiMetroCard();
  }

  function openA1Report(id: string, { open = true } = {}): void {
    const report = a1.feed?.trains.find((train) => train.id === id);
    // The order matters: a train visible in the scene gets its full train card, an id that has
    // left the feed leads to the terminus, and only what remains gets the report card.
    if (trains.get(id)?.visible) selectTrain(id);
    else if (!report) fallBackToTerminus();
    else {
      if (open) {
        onSelect('station', TERMINUS);
        clearSelection();
        openTransitCard();
      }
      // Has to follow `clearSelection`, which would otherwise erase it.
      selection = { type: 'a1-report', id };
      show(a1ReportCard(report, a1), { 'metro-focus': () => flyToStation(TERMINUS, VIEW_M.station) });
    }
  }

  const detail = document.getElementById('detail');
  onRowPressed(detail, 'data-a1-report', openA1Report);
  onRowPressed(detail, 'data-wenhu-exit', selectEntrance);

  return {
    selectStation,
    selectEntrance,
    selectTrain,
    clearSelection,
    // A getter, so each read gives the current selection; a plain property would keep the value
    // from creation.
    get id() {
      return selection?.id;
    },
    syncFollow(id: string | null): void {
      if (id === followed) return;
      followed = id;
      if (selection?.type === 'train') renderTaipeiMetroCard();
    },
    /** Once a second. `expired` are the Taipei trains that have just been removed. */
    tick(expired: readonly string[], visible: boolean): void {
      // An expired Taipei train closes the card. Clearing the selection here also keeps the next
      // check, meant for other trains that have vanished, from opening the terminus instead.
      if (selection?.type === 'train' && expired.includes(selection.id)) {
        clearSelection();
        onClose();
      }
      if (selection?.type === 'train' && !trains.has(selection.id)) fallBackToTerminus();
      // Read after the checks above, because they can change the selection to the terminus or to
      // nothing. Without a selected station both players receive undefined.
      const station = selection?.type === 'station' ? selection.id : undefined;
      const time = feeds.now();
      // Each player gets the clock of its own feed, so its arrival times are compared with the
      // matching time.
      players.airportLine.update({ station, rows: a1.feed?.arrivals[TERMINUS], time: a1.now(), visible });
      players.taipei.update({
        station,
        rows: buildStationSoundRows(allEstimates(feeds.arrivals), station, time),
        time,
        visible,
      });
      // Comes last, so the card includes the sound markup as it stands after both updates.
      renderTaipeiMetroCard();
    },
  };
}
