import { aircraftProfileFor } from '../../app/src/aircraft/types/profiles';
import { type PlanPoint, type PolygonSet, type Polyline, pointInPolygon, signedArea } from '../../app/src/core/plan';
import type { SceneFeature, StandLine } from '../../app/src/scene/contracts/scene-data';
import { bufferLines, intersectPolygons, offsetPolygons, subtractPolygons, unionPolygons } from '../lib/offset';
import { simplifyRing } from '../lib/plan';
import type { ParkedGate } from './gate-check';
import { besideStop } from './gate-geometry';

type Line = { points: Polyline; width: number };

export type CrewGround = {
  /** All that is paved already. */
  aprons: PolygonSet;
  taxiways: readonly Line[];
  leadIns: readonly StandLine[];
  parked: readonly ParkedGate[];
  features: readonly SceneFeature[];
  /** More that is to be paved. */
  yards?: PolygonSet;
};

const BUILDINGS = new Set(['terminal', 'concourse', 'hangar', 'facility', 'building']);
const FRONTS = new Set(['terminal', 'concourse']);
const NOSE = 0.16; // of the length, ahead of the nose wheel
/** A marshal before the nose, and a fuel truck beside the wing tip. */
const AROUND_M = { ahead: 12, beside: 6 };
/** An aircraft is pushed so far along its taxiway, nose and tug included; they need a shoulder beside it. */
const LANE = { reachM: 90, leadInM: 23 };
export const SHOULDER_M = 4;
/** Grass that is narrower than twice this between pavings and a terminal's front is paved. */
const CLOSED_M = 16;
const FROM_STANDS_M = 45;
const FROM_RUNWAY_M = 30;
const OVERLAP_M = 0.3;
const CRUMB_M2 = 0.5;
const SMOOTHED_M = 0.2;

/**
 * Where ground crews work and the map has no apron: up to the terminals' fronts, and over the lanes behind the stands,
 * on which a pushback ends. Vehicles and crews keep to aprons, and a taxiway is none.
 */
export function paveForCrews({ aprons, taxiways, leadIns, parked, features, yards = [] }: CrewGround): PolygonSet {
  const outlines = (kinds: ReadonlySet<string>): PolygonSet =>
    features.flatMap(({ kind, points, status }) =>
      kinds.has(kind) && points && status !== 'planned' ? [[points]] : [],
    );
  const inUse = parked.filter(({ gate }) => gate.status !== 'planned');
  const around = (metres: number) =>
    unionPolygons(
      inUse.map((gate) => [groundAround(gate, metres)]),
      yards,
    );
  const lines = leadIns.filter(({ status }) => status !== 'planned');
  const ways = smoothed(bufferLines(lines.map(({ points }) => ({ points, width: LANE.leadInM }))));
  const reach = unionPolygons(lines.map(({ points }) => [squareAround(points.at(-1)!, LANE.reachM)]));
  const shouldered = bufferLines(taxiways.map(({ points, width }) => ({ points, width: width + 2 * SHOULDER_M })));
  const lanes = intersectPolygons(shouldered, reach);
  const region = unionPolygons(around(FROM_STANDS_M), reach);
  const worked = intersectPolygons(unionPolygons(aprons, around(0), ways, lanes, outlines(FRONTS)), region);
  const closed = offsetPolygons(smoothed(offsetPolygons(smoothed(worked), CLOSED_M)), OVERLAP_M - CLOSED_M);
  const runways = features.flatMap(({ kind, points, width }) =>
    kind === 'runway' ? [{ points: points!, width: width! + 2 * FROM_RUNWAY_M }] : [],
  );
  const wanted = subtractPolygons(closed, outlines(BUILDINGS), bufferLines(runways));
  // What lies behind a terminal is not the apron's.
  const airside = wanted.filter(([outline]) => inUse.some(({ stop }) => pointInPolygon(outline, ...stop)));
  const added = subtractPolygons(airside, aprons).filter(([outline]) => Math.abs(signedArea(outline)) > CRUMB_M2);
  return smoothed(offsetPolygons(added, OVERLAP_M));
}

/** Every corner that is left out spares the next offset a fan of new ones. */
const smoothed = (surface: PolygonSet): PolygonSet =>
  surface.map((rings) => rings.map((ring) => simplifyRing(ring, SMOOTHED_M) ?? ring));

const squareAround = ([x, z]: PlanPoint, half: number): Polyline => [
  [x - half, z - half],
  [x + half, z - half],
  [x + half, z + half],
  [x - half, z + half],
];

function groundAround({ stop, heading, largest }: ParkedGate, more: number): Polyline {
  const { length, span } = aircraftProfileFor(largest);
  const [ahead, behind] = [NOSE * length + AROUND_M.ahead + more, -length - more];
  const beside = span / 2 + AROUND_M.beside + more;
  const corner = (along: number, right: number) => besideStop({ stop, heading }, along, right);
  return [corner(ahead, -beside), corner(ahead, beside), corner(behind, beside), corner(behind, -beside)];
}
