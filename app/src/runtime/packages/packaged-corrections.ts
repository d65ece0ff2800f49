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

/** Features that all packages of Kaohsiung have. Newer packages also have `ground`, the simulated ground traffic. */
const READY_IN_KAOHSIUNG = ['scene', 'schedule', 'traffic', 'observed-ground'];
const KAOHSIUNG_PACKAGE: PackageContext = { airport: 'RCKH', rendererContract: 'airport-scene-v2' };
const KAOHSIUNG_CAPABILITIES = { airport: 'RCKH', scene_builder: 'kaohsiung', schedule_provider: 'kaohsiung' };
/** Values of newer packages: simulated aircraft are shown too, and reported ones stay after their last report. */
const GROUND_TRAFFIC_CAPABILITIES = { observed_only: false, retain_last_seen: true };

/** Switches the simulated ground traffic on in older packages of Kaohsiung, which show only reported aircraft. */
export function patchKaohsiungGroundCapability<Data>(data: Data, installed: PackageContext): Data {
  const { meta, capabilities } = asRecord(data);
  const packagedCapabilities = asRecord(capabilities);
  const { ready } = packagedCapabilities;
  const readyParts = Array.isArray(ready) ? ready : [];
  const canBeCorrected =
    isExpectedPackage(installed, meta, KAOHSIUNG_PACKAGE) &&
    hasKaohsiungCapabilities(packagedCapabilities) &&
    READY_IN_KAOHSIUNG.every((part) => readyParts.includes(part));
  if (!canBeCorrected) return data;

  const hasGroundTraffic =
    readyParts.includes('ground') && matchesFields(packagedCapabilities, GROUND_TRAFFIC_CAPABILITIES);
  if (hasGroundTraffic) return data;
  const readyWithGround = [...new Set([...readyParts, 'ground'])];
  const corrected = { ...packagedCapabilities, ready: readyWithGround, ...GROUND_TRAFFIC_CAPABILITIES };
  return { ...data, capabilities: corrected };
}

const hasKaohsiungCapabilities = (capabilities: Fields): boolean =>
  matchesFields(capabilities, KAOHSIUNG_CAPABILITIES) &&
  capabilities['preview'] !== true &&
  (capabilities['schedule_time_basis'] ?? 'dated') === 'dated'; // "dated" is the default

export const patchPackagedAirport = <Data>(data: Data, installed: PackageContext): Data =>
  correctConcourseA(dropSongshanFillBuilding(data, installed), installed);

const SONGSHAN_PACKAGE: PackageContext = { airport: 'RCSS', rendererContract: 'airport-scene-v2' };

/** Removes the building in older packages of Songshan that does not exist in reality. */
function dropSongshanFillBuilding<Data>(data: Data, installed: PackageContext): Data {
  const { meta, context: buildings, context_meta: buildingCounts } = asRecord(data);
  if (!isExpectedPackage(installed, meta, SONGSHAN_PACKAGE) || !Array.isArray(buildings)) return data;
  const nonexistentBuilding = buildings.find((building) => matchesFields(asRecord(building), NONEXISTENT_BUILDING));
  if (!nonexistentBuilding) return data;
  const remainingBuildings = buildings.filter((building) => building !== nonexistentBuilding);
  const corrected = { ...data, context: remainingBuildings };
  if (!buildingCounts) return corrected;
  const remainingCounts = subtractNonexistentBuilding(asRecord(buildingCounts), remainingBuildings.length);
  return { ...corrected, context_meta: remainingCounts };
}

/**
 * Returns the package's building counts without `NONEXISTENT_BUILDING`. `beimen_ximen_fill` counts the buildings that
 * fill a gap in the map around Beimen and Ximen. The removed building was one of them, so this count decreases, too.
 */
function subtractNonexistentBuilding(buildingCounts: Fields, remainingBuildingCount: number): Fields {
  const remainingCounts = { ...buildingCounts, count: remainingBuildingCount };
  const gapFilling = asRecord(buildingCounts['beimen_ximen_fill']);
  const { count: countBefore } = gapFilling;
  if (!Number.isInteger(countBefore)) return remainingCounts;
  return { ...remainingCounts, beimen_ximen_fill: { ...gapFilling, count: Math.max(0, Number(countBefore) - 1) } };
}

const TAOYUAN_PACKAGE: PackageContext = { airport: 'RCTP', rendererContract: 'airport-scene-v3' };

function correctConcourseA<Data>(data: Data, installed: PackageContext): Data {
  const { meta, features } = asRecord(data);
  if (!isExpectedPackage(installed, meta, TAOYUAN_PACKAGE) || !Array.isArray(features)) return data;
  const concourse = features.find((feature) => feature?.id === 'A' && feature.kind === 'concourse');
  const { points, center } = asRecord(concourse);
  const isOutdated =
    isSameValueOrList(points, OLD_CONCOURSE_A.points) && isSameValueOrList(center, OLD_CONCOURSE_A.center);
  if (!isOutdated) return data;
  const corrected = { ...concourse, ...structuredClone(CONCOURSE_A) };
  return { ...data, features: features.map((feature) => (feature === concourse ? corrected : feature)) };
}

/** Whether the installed package is the expected one, and the data in it is for the same airport. */
const isExpectedPackage = (installed: PackageContext, meta: unknown, expected: PackageContext): boolean =>
  installed.airport === expected.airport &&
  installed.rendererContract === expected.rendererContract &&
  asRecord(meta)['icao'] === expected.airport;

const matchesFields = (record: Fields, expected: Fields): boolean =>
  Object.entries(expected).every(([key, value]) => isSameValueOrList(record[key], value));

/** Compares numbers, strings and nested lists of them. */
function isSameValueOrList(value: unknown, expected: unknown): boolean {
  if (!Array.isArray(expected)) return value === expected;
  if (!Array.isArray(value) || value.length !== expected.length) return false;
  return expected.every((item, i) => isSameValueOrList(value[i], item));
}

/** Returns compact JSON with sorted keys, so that the digest of a metro network does not depend on their order. */
function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalJson).join()}]`;
  if (typeof value !== 'object' || value === null) return JSON.stringify(value);
  const record = asRecord(value);
  const pairs = Object.keys(record)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${canonicalJson(record[key])}`);
  return `{${pairs.join()}}`;
}
