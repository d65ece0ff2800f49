import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { NetworkEdge, OfflineMetroNetwork } from '../../app/src/journeys/transit/offline-network';
import { isMetroSystem } from '../../app/src/journeys/transit/stations';
import { RECORDS, readRecord } from '../lib/records';
import { REPOSITORY } from '../lib/sources';
import type { DataStep } from '../lib/steps';
import { NETWORK_RECORD, type RailPattern, railNetwork, stationOf } from './network';

const IMPORT_RECORD = 'rail/imported.json';
const RETAINED_S = 180 * 86_400;

/**
 * This file is committed, because the page's code imports it. The other results of `npm run data` are not part of the
 * code.
 */
export const OFFLINE_NETWORK_FILE = join(REPOSITORY, 'app/src/journeys/transit/offline-network.json');

const sha256 = (bytes: Buffer | string): string => createHash('sha256').update(bytes).digest('hex');

/** Returns null for estimated times, because the file holds only the operators' own. */
const toNetworkEdge = ({ runS, stopS, basis }: RailPattern['hops'][number]): NetworkEdge | null =>
  basis === 'estimated' ? null : [runS, stopS, basis === 'published' ? 'published' : 'reverse_direction_reference'];

/** The metro lines to the airports, made from the same records as the server's responses. */
export function buildOfflineNetwork(): OfflineMetroNetwork {
  const patterns = railNetwork()
    .patterns.filter(({ system }) => isMetroSystem(system))
    .map(({ id, system, line, direction, service, stations, hops }) => {
      return {
        id,
        system,
        route: id.split(':')[1]!,
        line,
        direction,
        service,
        stations,
        edges: hops.map(toNetworkEdge),
      };
    });
  const stations = [...new Set(patterns.flatMap(({ stations }) => stations))]
    .sort()
    .map(stationOf)
    .map(({ id, name, position: [longitude, latitude] }) => [id, { id, name, latitude, longitude }]);
  const fetchedAt = Date.parse(`${readRecord<string>(IMPORT_RECORD).content}T00:00:00+08:00`) / 1000;
  const receipts = [NETWORK_RECORD, IMPORT_RECORD].map((name) => [
    name,
    sha256(readFileSync(join(REPOSITORY, RECORDS, name))),
  ]);
  const record = {
    schema: 1 as const,
    source: 'TDX Station / StationOfRoute / StoppingPattern / S2STravelTime',
    fetched_at: fetchedAt,
    retain_until: fetchedAt + RETAINED_S,
    stations: Object.fromEntries(stations),
    patterns,
    receipts: Object.fromEntries(receipts),
  };
  return { ...record, revision: sha256(JSON.stringify(record)).slice(0, 20) };
}

/** Formats the file as JSON with one station or pattern on each line. */
export function formatOfflineNetwork(network: OfflineMetroNetwork): string {
  const { stations, patterns, receipts, revision, ...head } = network;
  const headFields = JSON.stringify(head).slice(1, -1);
  const stationLines = Object.entries(stations).map(([id, station]) => `"${id}":${JSON.stringify(station)}`);
  const patternLines = patterns.map((pattern) => JSON.stringify(pattern));
  return [
    `{${headFields},"stations":{`,
    `${stationLines.join(',\n')}},`,
    '"patterns":[',
    `${patternLines.join(',\n')}],`,
    `"receipts":${JSON.stringify(receipts)},"revision":"${revision}"}`,
    '',
  ].join('\n');
}

export const offlineNetworkStep: DataStep = {
  name: 'offline-network',
  inputs: ['data/rail/offline-network.ts', `${RECORDS}/${NETWORK_RECORD}`, `${RECORDS}/${IMPORT_RECORD}`],
  run() {
    const text = formatOfflineNetwork(buildOfflineNetwork());
    if (!existsSync(OFFLINE_NETWORK_FILE) || readFileSync(OFFLINE_NETWORK_FILE, 'utf8') !== text)
      writeFileSync(OFFLINE_NETWORK_FILE, text);
  },
};

/** Returns a warning if the network is so old that the app no longer uses it, and otherwise an empty text. */
export const offlineNetworkWarning = (now = Date.now()): string =>
  now / 1000 < buildOfflineNetwork().retain_until
    ? ''
    : 'The offline metro network is more than 180 days old and the app no longer uses it: import newer rail tables.';
