import type { AirportCode } from '../../app/src/core/capabilities';
import {
  distance,
  lerpPlanPoint,
  nearestPointOnPolyline,
  type PlanPoint,
  type Polyline,
} from '../../app/src/core/plan';
import { runwayGeometry } from '../../app/src/home/runways/geometry';
import type { ApronArea, SceneFeature } from '../../app/src/scene/contracts/scene-data';
import { type AirfieldShape, readAirfield } from '../lib/airport-map';
import { round2, roundPoint } from '../lib/plan';
import { joinTaxiways, type TaxiLine } from './taxi-network';

/** What `runwayGeometry` does not say about a runway. Lengths are in metres. */
export type RunwayExtras = {
  displaced?: SceneFeature['displaced'];
  /**
   * How far each threshold is from the end of the runway's paving: first the threshold at the runway's first point,
   * then the one at its second point. Taoyuan's runways have `displaced` instead.
   */
  thresholdsFromEndsM?: [atFirstPoint: number, atSecondPoint: number];
};

/** Converts `thresholdsFromEndsM` into `displaced`, which lists the threshold at the runway's second point first. */
const toDisplaced = ([atFirstPoint, atSecondPoint]: [number, number]): SceneFeature['displaced'] => [
  atSecondPoint,
  atFirstPoint,
];

export function createRunwayFeatures(icao: AirportCode, extras: Record<string, RunwayExtras> = {}): SceneFeature[] {
  return runwayGeometry[icao].runways.map(({ id, name, points, width }) => {
    const [[ax, az], [bx, bz]] = points;
    const length = distance(points[0], points[1]);
    const { thresholdsFromEndsM, ...extraFields } = extras[id] ?? {};
    const endNames = name.split('/');
    const thresholds = thresholdsFromEndsM?.map((fromEndM, end) => ({
      ref: endNames[end],
      point: roundPoint(lerpPlanPoint(points[0], points[1], (end === 0 ? fromEndM : length - fromEndM) / length)),
    }));
    return {
      id,
      kind: 'runway',
      name,
      points: points.map((point) => [...point] as PlanPoint),
      center: [round2((ax + bx) / 2), round2((az + bz) / 2)],
      length: round2(length),
      width,
      ...(thresholdsFromEndsM && { thresholds, displaced: toDisplaced(thresholdsFromEndsM) }),
      ...extraFields,
    };
  });
}

export type PlacedLine = { ref: string; points: Polyline };

export type AirfieldLines = {
  /** Usual width of the taxiways in metres. `widths` has the exceptions, by taxiway name. */
  width: number;
  widths?: Record<string, number>;
  /** For a line that the map shows as under construction: returns the parts that have been opened since. */
  selectPartsInUse?: (line: PlacedLine) => PlacedLine[];
  /** Returns false for lines that belong to another airfield or no longer exist. Defaults to keeping all. */
  shouldKeep?: (line: PlacedLine) => boolean;
  /** One point on each mapped taxiway that no official chart shows. The app neither draws nor uses these taxiways. */
  unconfirmed?: Polyline;
  /**
   * Lines that the map lacks, in scene metres. If one starts where a mapped line of the same name ends, it extends that
   * line.
   */
  added?: readonly PlacedLine[];
};

/** Returns the mapped taxiways as one network, connected to the runways and to each other. */
export function readTaxiways(icao: AirportCode, options: AirfieldLines): TaxiLine[] {
  const lines: TaxiLine[] = [];
  const idCounts = new Map<string, number>();
  const selectLinesInUse = ({ kind, ref = '', points }: AirfieldShape): PlacedLine[] => {
    if (kind === 'taxiway') return [{ ref, points }];
    if (kind === 'construction') return options.selectPartsInUse?.({ ref, points }) ?? [];
    return [];
  };
  for (const mapped of readAirfield(icao).lines) {
    for (const { ref, points } of selectLinesInUse(mapped)) {
      if (options.shouldKeep?.({ ref, points }) === false) continue;
      const id = `TWY-${mapped.id}`;
      const count = idCounts.get(id) ?? 0;
      idCounts.set(id, count + 1);
      const width = options.widths?.[ref] ?? options.width;
      lines.push({ id: count ? `${id}:${count}` : id, ...(ref && { ref }), points: [...points], width });
    }
  }
  for (const [index, { ref, points }] of (options.added ?? []).entries()) {
    const continuedLine = lines.find((line) => (line.ref ?? '') === ref && endsAt(points[0], line.points));
    if (continuedLine) {
      extendLine(continuedLine.points, points);
      continue;
    }
    lines.push({
      id: `TWY-ADDED-${index + 1}`,
      ref,
      points: [...points],
      width: options.widths?.[ref] ?? options.width,
    });
  }
  for (const line of lines) {
    const isUnconfirmed = options.unconfirmed?.some((point) => nearestPointOnPolyline(line.points, point).distance < 2);
    if (isUnconfirmed) line.current_status = UNCONFIRMED;
  }
  const runways = runwayGeometry[icao].runways.map(({ points }) => points.map((point) => [...point] as PlanPoint));
  return joinTaxiways(lines, runways);
}

/** Status of taxiways that the app neither draws nor uses. */
export const UNCONFIRMED = 'unconfirmed-alternate-bend-not-current-paving';

const MAX_GAP_M = 1;

const endsAt = (point: PlanPoint, line: Polyline): boolean =>
  distance(line[0], point) < MAX_GAP_M || distance(line.at(-1)!, point) < MAX_GAP_M;

/** Extends `line` by the points of another line, which starts at one of its ends. */
function extendLine(line: PlanPoint[], [start, ...others]: Polyline): void {
  if (distance(line.at(-1)!, start) < MAX_GAP_M) line.push(...others);
  else line.unshift(...others.toReversed());
}

export function readAprons(icao: AirportCode, shouldKeep: (ring: Polyline) => boolean = () => true): ApronArea[] {
  return readAirfield(icao)
    .areas.filter(({ kind, points }) => kind === 'apron' && shouldKeep(points))
    .map(({ id, points, ref }) => ({ id: `APRON-${id}`, points, ...(ref && { name: ref }) }));
}
