// @vitest-environment happy-dom

import { Group, Vector3 } from 'three';
import { afterEach, expect, test, vi } from 'vitest';
import { SCENE_CAPABILITIES } from '../../app/src/airports/facts';
import type { AirportCode } from '../../app/src/core/capabilities';
import { addAircraft } from '../../app/src/scene/composition/aircraft-layers';
import { addTaichungActivity } from '../../app/src/scene/composition/taichung-activity';
import { addCoaches, addMetro } from '../../app/src/scene/composition/transit-layers';
import type { EntityKind } from '../../app/src/scene/contracts/entity';
import { renderAirportPage } from '../../app/src/scene/page/airport-page';
import type { SceneContext } from '../../app/src/scene/start/scene-context';
import { openTestScene } from '../../app/src/scene/start/scene-context.fixture';
import { disableStyleSheets } from '../../app/src/simulation/taichung-page.fixture';
import { readBusNetwork } from '../../app/src/transit/buses/network';
import { addRoad } from '../../app/src/transit/buses/roads/roads.fixture';
import { expandKaohsiungMetroData } from '../../app/src/transit/kaohsiung-metro/rail-data';
import type { MetroNetworkData } from '../../app/src/transit/kit/network-data';
import { createNationalTrainEntities } from '../../app/src/transit/national-rail/entities';
import { kaohsiungMetroNetwork, kaohsiungTransit } from '../../data/rail/scene/kaohsiung';
import { kaohsiungTimetable } from '../../data/rail/scene/kaohsiung-timetable';
import { songshanMetroNetwork } from '../../data/rail/scene/songshan';
import { taoyuanMetroNetwork } from '../../data/rail/scene/taoyuan';
import { createAirportMrtResponse } from '../transit/live/airport-mrt';
import { createTaipeiMetroResponse } from '../transit/live/taipei-metro';

// In the simulated page, the address of a module is not that of a file.
vi.mock('../../data/lib/sources', () => ({ REPOSITORY: process.cwd() }));

const NOON = Date.parse('2026-12-23T12:00:00+08:00') / 1000;
const FRAME = { icao: 'RCTP', name: '測試機場', origin: { lat: 25, lon: 121 }, bearing: 90 };
const seconds = () => Date.now() / 1000;
const nextTurn = () => new Promise((done) => setImmediate(done));
const isoNow = () => new Date().toISOString();

type World = {
  airport: AirportCode;
  kind: EntityKind;
  /** Responses of the server while the entity exists, and after that. If undefined, the request fails. */
  answer?(url: string): unknown;
  answerAfter?: unknown;
  /** Adds the layer like the page does. */
  add(context: SceneContext): Promise<void> | void;
  id(context: SceneContext): string;
  /** Removes the entity, if it does not disappear by itself with time or by a response. */
  end?(context: SceneContext): void;
  /** Text of the entity's card after the entity has disappeared. If not set, the card closes. */
  last?: string;
};

const shownTrain = ({ layers }: SceneContext) => [...layers.metro!.trains].find(([, { visible }]) => visible)![0];
const metro = (data: unknown): Pick<World, 'kind' | 'add' | 'id'> => ({
  kind: 'metro',
  id: shownTrain,
  async add(context) {
    Object.assign(context, { metroData: data });
    await addMetro(context, undefined);
  },
});
const flying = {
  id: '899001',
  callsign: 'CAL100',
  model: 'A320',
  position: [900, 500, 400],
  on_ground: false,
  track: 90,
  speed_kmh: 324,
};
const coach = {
  id: 'COACH-7',
  route: '1819',
  route_uid: 'R',
  direction: 0,
  latitude: 25,
  longitude: 121,
  speed_kmh: 0,
};

const WORLDS: Record<string, World> = {
  'a coach': {
    airport: 'RCTP',
    kind: 'bus',
    answer: () => ({ stops: [], realtime: { anchors: [coach], vehicles: [{ ...coach, observed_at: seconds() }] } }),
    async add(context) {
      const east = 100_900; // metres per degree
      addRoad(context.model.groups.roads!, [
        [-0.01 * east, 0],
        [0.01 * east, 0],
      ]);
      Object.assign(context, { busNetwork: readBusNetwork({ stops: [] }) });
      addCoaches(context);
      await context.layers.coaches!.openRoads();
    },
    id: () => coach.id,
    last: '已離開顯示範圍或資料待更新',
  },
  'a train of the airport line': {
    airport: 'RCTP',
    ...metro(taoyuanMetroNetwork()),
    answer: () => createAirportMrtResponse(seconds()),
    answerAfter: { status: 'live_estimated', observed_at: NOON, trains: [] },
  },
  'a train of Taipei': {
    airport: 'RCSS',
    ...metro(songshanMetroNetwork()),
    answer: (url) => (url.endsWith('TSA') ? createTaipeiMetroResponse(seconds()) : {}),
  },
  'a train of Kaohsiung': {
    airport: 'RCKH',
    ...metro({
      ...expandKaohsiungMetroData(kaohsiungMetroNetwork() as unknown as MetroNetworkData, {
        meta: { airport: 'RCKH' },
        transit: kaohsiungTransit(),
        sources: [],
      }),
      timetable: kaohsiungTimetable(),
    }),
    last: '時刻表推估已結束',
  },
  'a train of the railways': {
    airport: 'RCTP',
    kind: 'nationalTrain',
    add({ entitySources, layers }) {
      const train = {
        serviceKey: 'THSR/1',
        serviceRow: { train: '117', destination: '左營' },
        labelPosition: new Vector3(10, 5, 10),
      };
      const activeTrains = new Map([['THSR/1', train]]);
      layers.nationalRail = { activeTrains } as never;
      entitySources.unshift(...createNationalTrainEntities(new Group(), activeTrains as never).entitySources);
    },
    id: () => 'THSR/1',
    end: ({ layers }) => layers.nationalRail!.activeTrains.clear(),
  },
  'an aircraft': {
    airport: 'RCTP',
    kind: 'flight',
    answer: (url) =>
      url.startsWith('/api/flights')
        ? { server_time: isoNow(), aircraft: [{ ...flying, observed_at: seconds() }] }
        : undefined,
    add: (context) => addAircraft(context),
    id: () => flying.id,
  },
  'an aircraft that receivers hear': {
    airport: 'RCMQ',
    kind: 'observation',
    answer: () => ({
      airport: 'RCMQ',
      observed_only: true,
      height_illustration: true,
      status: 'live',
      source: { name: 'OpenSky' },
      server_time: seconds(),
      sample_kind: 'shared-observation',
      rows: [
        {
          id: '89948d',
          callsign: 'B78952',
          observed_at: seconds(),
          latitude: 24.26,
          longitude: 120.62,
          on_ground: false,
          candidate_position: [0, 900, 5000],
          height_illustration: true,
          height_verified: false,
          reported_altitude_reference: '氣壓高度 AMSL',
          unplaced_reason: null,
        },
      ],
    }),
    async add(context) {
      Object.assign(context, { taichung: {} });
      Object.assign(context.capabilities, { timetable_simulation: false });
      await addTaichungActivity(context);
    },
    id: () => '89948d',
  },
};

afterEach(() => {
  window.dispatchEvent(new Event('pagehide'));
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each(Object.keys(WORLDS))(
  '%s is followed until it is gone; then the status bar and the card say so or close, and no text contains an id',
  async (name) => {
    const world = WORLDS[name]!;
    const { airport, kind } = world;
    vi.useFakeTimers({
      now: NOON * 1000,
      toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'],
    });
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    let isThere = true;
    vi.stubGlobal('fetch', async (url: string) => {
      const answer = isThere ? world.answer?.(url) : world.answerAfter;
      return answer ? Response.json(answer) : new Response(null, { status: 503 });
    });
    disableStyleSheets();
    const context = openTestScene([], airport);
    document.getElementById('operations-bar')!.remove(); // the page's own element already has content
    document.body.insertAdjacentHTML('beforeend', /<body[^>]*>(.*?)<script/s.exec(renderAirportPage(airport))![1]!);
    Object.assign(context, { capabilities: { ...SCENE_CAPABILITIES[airport] } });
    Object.assign(context.data, {
      meta: { ...FRAME, icao: airport },
      capabilities: SCENE_CAPABILITIES[airport],
      taxiways: [],
      aprons: [],
      stands: [],
      bridges: [],
    });
    let isAdded = false;
    const added = Promise.resolve(world.add(context)).finally(() => {
      isAdded = true;
    });
    for (; !isAdded; await nextTurn()) await vi.advanceTimersByTimeAsync(1); // long builds pause
    await added;

    const { layers, entitySelection, follow, motion } = context;
    const view = { labelsVisible: true, night: false, lightingEnabled: true };
    async function play(duration: number): Promise<void> {
      for (let second = 0; second < duration; second++) {
        await vi.advanceTimersByTimeAsync(1000);
        for (let turn = 0; turn < 3; turn++) await nextTurn(); // waits for responses
        layers.coaches?.update(view);
        layers.traffic?.update(0.1);
        layers.metro?.update(0.25);
        layers.observations?.updateLabels(true);
        layers.observations?.update();
        entitySelection.update(Date.now());
        follow.update();
        motion.updateFollowStatus();
      }
    }
    await play(3);
    const id = world.id(context);
    const text = (selector: string) => document.querySelector(selector)!.textContent;
    const bar = document.getElementById('follow-status')!;
    entitySelection.selectEntity(kind, id);
    await play(1);
    expect([bar.hidden, follow.isFollowing(kind, id)]).toEqual([false, true]);
    expect(text('#follow-target')).toMatch(/^跟隨中 · [^·]/);
    expect(text('#follow-target')).not.toContain(id);
    expect(text('#detail [data-follow]')).toBe('停止跟隨');

    isThere = false;
    world.end?.(context);
    for (let minute = 0; minute < 40 && follow.target; minute++) await play(60);
    await play(2);
    expect([bar.hidden, follow.target]).toEqual([true, null]);
    expect(document.getElementById('detail')!.hidden).toBe(world.last === undefined);
    if (world.last) expect(text('#detail')).toContain(world.last);
    for (const place of ['#follow-target', '#view-name']) expect(text(place)).not.toContain(id);
  },
);
