import { Vector3 } from 'three';
import { expect, test, vi } from 'vitest';
import { footprintsTouch } from '../../app/src/aircraft/ground-obstacles';
import { aircraftFootprintOf } from '../../app/src/aircraft/model-placement';
import type { TrafficLayer } from '../../app/src/traffic/traffic-layer';
import { openTraffic } from './scene-traffic.fixture';
import { midnightOf } from './taipei';

const START = midnightOf('2026-03-20') + 9 * 3600;
const PLAYED_S = 180;
const STEP_S = 0.1;
const FRAMES_PER_LOOK = 20;
/** From one frame to the next, also where a model takes an aircraft over or gives it back. */
const LARGEST_CHANGE_MS = 6;
const SILENT_S = 40; // whoever has flown out of reach is carried on for some seconds, and then stops

/** Everything that is drawn on the ground, reported or put there by the board; what only fades away doesn't count. */
function onGround({ flights, parked }: TrafficLayer) {
  const reported = [...flights.values()].flatMap(({ object, renderState, modelType, flight_code: code }) =>
    object.visible && renderState?.ground && !renderState.lastObserved
      ? [{ code, isMarker: object.userData['modelOccluded'], footprint: aircraftFootprintOf(object, modelType) }]
      : [],
  );
  const inferred = [...parked.values()].flatMap(({ object, model, flight, groundHold }) =>
    object.visible && !groundHold
      ? [{ code: flight.code, isMarker: false, footprint: aircraftFootprintOf(object, model) }]
      : [],
  );
  return [...reported, ...inferred];
}

function faultsOnGround(layer: TrafficLayer): string[] {
  const everyone = onGround(layer);
  return everyone.flatMap(({ code, isMarker, footprint }, index) => [
    ...(isMarker ? [`${code} stands in a building`] : []),
    ...everyone
      .slice(index + 1)
      .flatMap((other) => [
        ...(code && code === other.code ? [`${code} is in two places`] : []),
        ...(footprintsTouch(footprint, other.footprint) ? [`${code} touches ${other.code}`] : []),
      ]),
  ]);
}

test.each(['RCTP', 'RCSS', 'RCKH'])(
  '%s shows the traffic that the host reports: it glides, and everybody has a place of his own',
  async (icao) => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const { layer, play } = openTraffic(icao, { start: START });
    const last = new Map<string, Vector3>();
    const speeds = new Map<string, number>();
    const faults = new Set<string>();
    let frames = 0;
    await play(PLAYED_S, STEP_S, (time) => {
      for (const { id, object, renderState, label, observed_at } of layer.flights.values()) {
        const before = object.visible ? last.get(id) : undefined;
        const most = 1 + (2 * STEP_S * (renderState?.speed ?? 0)) / 3.6;
        const step = before ? before.distanceTo(object.position) : Number.NaN;
        if (step > most) faults.add(`${label.textContent} jumps after ${Math.round(time)} s`);
        const speed = step / STEP_S;
        const isHeard = START + time - observed_at < SILENT_S;
        if (isHeard && Math.abs(speed - speeds.get(id)!) > LARGEST_CHANGE_MS) {
          faults.add(`${label.textContent} changes its speed at once after ${Math.round(time)} s`);
        }
        speeds.set(id, speed);
        last.set(id, (before ?? new Vector3()).copy(object.position));
      }
      if (frames++ % FRAMES_PER_LOOK === 0) for (const fault of faultsOnGround(layer)) faults.add(fault);
    });
    expect([...faults]).toEqual([]);
    expect(warn.mock.calls).toEqual([]);
    const shown = [...layer.flights.values()].filter(({ object }) => object.visible);
    expect(shown.length).toBeGreaterThan(0);
    expect(shown.filter(({ matchedService, label }) => matchedService && label.textContent).length).toBeGreaterThan(0);
  },
  180_000,
);
