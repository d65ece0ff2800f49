import { Vector3 } from 'three';
import { expect, test, vi } from 'vitest';
import { openTraffic } from './scene-traffic.fixture';
import { midnightOf } from './taipei';

const START = midnightOf('2026-03-20') + 9 * 3600;
const PLAYED_S = 180;
const STEP_S = 0.1;

test.each(['RCTP', 'RCSS', 'RCKH'])(
  '%s shows the traffic that the host reports, and what flies or taxis glides',
  async (icao) => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const { layer, play } = openTraffic(icao, { start: START });
    const last = new Map<string, Vector3>();
    const jumps: string[] = [];
    await play(PLAYED_S, STEP_S, (time) => {
      for (const { id, object, renderState, label } of layer.flights.values()) {
        const before = last.get(id);
        const most = 1 + (2 * STEP_S * (renderState?.speed ?? 0)) / 3.6;
        const glides = renderState?.ground === false || renderState?.groundGuided;
        if (before && glides && before.distanceTo(object.position) > most) {
          jumps.push(`${label.textContent} after ${Math.round(time)} s`);
        }
        last.set(id, (before ?? new Vector3()).copy(object.position));
      }
    });
    expect(jumps).toEqual([]);
    expect(warn.mock.calls).toEqual([]);
    const shown = [...layer.flights.values()].filter(({ object }) => object.visible);
    expect(shown.length).toBeGreaterThan(0);
    expect(shown.filter(({ matchedService, label }) => matchedService && label.textContent).length).toBeGreaterThan(0);
  },
  120_000,
);
