import type { AirportCode } from '../../app/src/core/capabilities';
import type { DataStep } from '../lib/steps';
import { buildMetroNetwork } from './metro-network';
import { buildNationalRail } from './national-rail';

const AIRPORTS: readonly AirportCode[] = ['RCTP', 'RCSS', 'RCKH', 'RCMQ'];

/** Lines and stations near each airport, and its list of bus stops, which is still empty. */
export const railStep: DataStep = {
  name: 'rail',
  inputs: ['data/rail', 'data/surroundings/map-shapes.ts', 'data/sources/rail', 'data/sources/osm'],
  run(output) {
    for (const icao of AIRPORTS) {
      const metro = buildMetroNetwork(icao);
      if (metro) output.packageFile(icao, 'metro-network.json', '/api/metro/network', metro);
      output.packageFile(icao, 'bus.json', '/api/bus', { airport: icao, stops: [], sources: [] });
      output.staticFile(`data/national-rail-${icao}.json`, buildNationalRail(icao));
    }
    // Stands in for packages whose network is known to be wrong.
    output.staticFile('data/native-metro-network.json', buildMetroNetwork('RCTP'));
  },
};
