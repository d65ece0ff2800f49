import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Window } from 'happy-dom';
import { Group, PerspectiveCamera, Vector3 } from 'three';
import { expect, test, vi } from 'vitest';
import type { AirportSceneData } from '../../app/src/scene/scene-data';
import { createTrafficLayer } from '../../app/src/traffic/traffic-layer';
import { REPOSITORY } from '../../data/lib/sources';
import { answerApi } from './answers';
import { midnightOf } from './taipei';

const START = midnightOf('2026-03-20') + 9 * 3600;
const PLAYED_S = 180;
const POLL_S = 15;
const STEP_S = 0.1;

/** The page's traffic layer over the host's answers, without anything that draws. */
function openTraffic(icao: string, clock: () => number) {
  const window = new Window({ width: 1200, height: 800 });
  const page = { window, document: window.document, innerWidth: 1200, innerHeight: 800 };
  for (const [name, value] of Object.entries(page)) vi.stubGlobal(name, value);
  document.body.innerHTML = '<div id="labels"></div><button id="traffic-refresh"></button>';

  const file = join(REPOSITORY, 'build/packages', icao, 'airport.json');
  const data: AirportSceneData = JSON.parse(readFileSync(file, 'utf8'));
  return createTrafficLayer({
    data,
    group: new Group(),
    camera: new PerspectiveCamera(),
    async fetcher(asked) {
      const { pathname: path, searchParams: query } = new URL(String(asked), 'http://host');
      const request = { method: 'GET', path, query, body: undefined, headers: {}, weather: 'day' as const };
      return Response.json((await answerApi({ ...request, now: clock() * 1000 })).json);
    },
    deviceNow: clock,
    wallClock: () => clock() * 1000,
    pause: async () => {},
    moveCamera() {},
    onClose() {},
    onGate() {},
    onSelect() {},
    onFollow() {},
  });
}

test.each(['RCTP', 'RCSS', 'RCKH'])(
  '%s shows the traffic that the host reports, and what flies or taxis glides',
  async (icao) => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    let now = START;
    const layer = openTraffic(icao, () => now);
    const last = new Map<string, Vector3>();
    const jumps: string[] = [];
    for (let frame = 0; frame < PLAYED_S / STEP_S; frame += 1) {
      if (frame % (POLL_S / STEP_S) === 0) {
        document.getElementById('traffic-refresh')!.click();
        for (let turn = 0; turn < 20; turn += 1) await new Promise((done) => setImmediate(done));
      }
      now += STEP_S;
      layer.update(STEP_S);
      for (const { id, object, renderState, label } of layer.flights.values()) {
        const before = last.get(id);
        const most = 1 + (2 * STEP_S * (renderState?.speed ?? 0)) / 3.6;
        const glides = renderState?.ground === false || renderState?.groundGuided;
        if (before && glides && before.distanceTo(object.position) > most) {
          jumps.push(`${label.textContent} after ${Math.round(now - START)} s`);
        }
        last.set(id, (before ?? new Vector3()).copy(object.position));
      }
    }
    expect(jumps).toEqual([]);
    expect(warn.mock.calls).toEqual([]);
    const shown = [...layer.flights.values()].filter(({ object }) => object.visible);
    expect(shown.length).toBeGreaterThan(0);
    expect(shown.filter(({ matchedService, label }) => matchedService && label.textContent).length).toBeGreaterThan(0);
  },
  120_000,
);
