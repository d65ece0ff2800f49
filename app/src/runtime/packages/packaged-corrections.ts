import { asRecord, type Fields } from '../../core/readers';
import {
  CONCOURSE_A,
  NONEXISTENT_BUILDING,
  OLD_CONCOURSE_A,
  OUTDATED_METRO_NETWORKS,
} from './packaged-corrections-data';

// This module corrects known faults in older map packages, which stay installed on devices. Each correction applies to
// one fault and returns a corrected copy. It returns all other data unchanged.

export type PackageContext = { airport: string; rendererContract: string };

export async function isKnownOutdatedMetroNetwork(
  network: unknown,
  outdatedDigests: ReadonlySet<string> = OUTDATED_METRO_NETWORKS,
): Promise<boolean> {
  if (outdatedDigests.size === 0) return false; // avoids serializing a large file
  const bytes = new TextEncoder().encode(canonicalJson(network));
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes));
  return outdatedDigests.has(Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join(''));
}

/**
 * Older packages of Kaohsiung wrongly switch off the simulated ground traffic, and remove aircraft whose reports have
 * ended. Corrects both.
 */
export function patchKaohsiungGroundCapability<Data>(data: Data, context: PackageContext): Data {
  const { meta, capabilities } = asRecord(data);
  const packagedCapabilities = asRecord(capabilities);
  const ready = Array.isArray(packagedCapabilities['ready']) ? packagedCapabilities['ready'] : [];
  const isExpectedPackage =
    isPackageOf(meta, context, 'RCKH', 'airport-scene-v2') &&
    packagedCapabilities['preview'] !== true &&
    packagedCapabilities['airport'] === 'RCKH' &&
    packagedCapabilities['scene_builder'] === 'kaohsiung' &&
    packagedCapabilities['schedule_provider'] === 'kaohsiung' &&
    (packagedCapabilities['schedule_time_basis'] ?? 'dated') === 'dated' &&
    ['scene', 'schedule', 'traffic', 'observed-ground'].every((part) => ready.includes(part));
  const isCorrected =
    ready.includes('ground') &&
    packagedCapabilities['observed_only'] === false &&
    packagedCapabilities['retain_last_seen'] === true;
  if (!isExpectedPackage || isCorrected) return data;
  const corrected = { ready: [...new Set([...ready, 'ground'])], observed_only: false, retain_last_seen: true };
  return { ...data, capabilities: { ...packagedCapabilities, ...corrected } };
}

export const patchPackagedAirport = <Data>(data: Data, context: PackageContext): Data =>
  correctConcourseA(dropSongshanFillBuilding(data, context), context);

/** Removes a building that was added to fill a gap in the map and does not exist in reality. */
function dropSongshanFillBuilding<Data>(data: Data, context: PackageContext): Data {
  const { meta, context: buildings, context_meta: counts } = asRecord(data);
  if (!isPackageOf(meta, context, 'RCSS', 'airport-scene-v2') || !Array.isArray(buildings)) return data;
  const nonexistentBuilding = buildings.find((building) =>
    Object.entries(NONEXISTENT_BUILDING).every(([key, value]) => isDeepEqual(asRecord(building)[key], value)),
  );
  if (!nonexistentBuilding) return data;
  const remaining = buildings.filter((building) => building !== nonexistentBuilding);
  return {
    ...data,
    context: remaining,
    ...(counts ? { context_meta: countsAfterRemoval(asRecord(counts), remaining.length) } : {}),
  };
}

/** Returns the package's building counts after one of the added buildings was removed. */
function countsAfterRemoval(counts: Fields, remainingCount: number): Fields {
  const addedBuildings = asRecord(counts['beimen_ximen_fill']);
  const addedCount = addedBuildings['count'];
  if (!Number.isInteger(addedCount)) return { ...counts, count: remainingCount };
  const addedAfterRemoval = { ...addedBuildings, count: Math.max(0, Number(addedCount) - 1) };
  return { ...counts, count: remainingCount, beimen_ximen_fill: addedAfterRemoval };
}

function correctConcourseA<Data>(data: Data, context: PackageContext): Data {
  const { meta, features } = asRecord(data);
  if (!isPackageOf(meta, context, 'RCTP', 'airport-scene-v3') || !Array.isArray(features)) return data;
  const index = features.findIndex((feature) => feature?.id === 'A' && feature.kind === 'concourse');
  const { points, center } = asRecord(features[index]);
  if (!isDeepEqual(points, OLD_CONCOURSE_A.points) || !isDeepEqual(center, OLD_CONCOURSE_A.center)) return data;
  const corrected = { ...features[index], ...structuredClone(CONCOURSE_A) };
  return { ...data, features: features.map((feature, i) => (i === index ? corrected : feature)) };
}

const isPackageOf = (meta: unknown, context: PackageContext, airport: string, contract: string): boolean =>
  context.airport === airport && context.rendererContract === contract && asRecord(meta)['icao'] === airport;

/** Compares numbers, strings and nested lists of them. */
function isDeepEqual(value: unknown, known: unknown): boolean {
  if (!Array.isArray(known)) return value === known;
  return Array.isArray(value) && value.length === known.length && known.every((item, i) => isDeepEqual(value[i], item));
}

/** Returns compact JSON with sorted keys, so that equal networks have equal digests. */
function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalJson).join()}]`;
  if (typeof value !== 'object' || value === null) return JSON.stringify(value);
  const record = asRecord(value);
  const pairs = Object.keys(record)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${canonicalJson(record[key])}`);
  return `{${pairs.join()}}`;
}
