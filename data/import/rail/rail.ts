/*
 * Turns the rail source files into the records of one import subject. The network is read first,
 * because the readers of metro and railway times match their rows against its patterns and
 * stations. The tracks do not depend on the network and are written once per airport, each in that
 * airport's own frame.
 */
import type { AirportCode } from '../../../app/src/core/capabilities';
import { RAIL_BOUNDS } from '../../rail/scene/mapped-rail';
import type { Subject } from '../importer';
import { OPEN_STREET_MAP, RAIL_OPERATORS, TAIPEI_METRO_EXITS } from '../origins';
import { readNetwork } from './network';
import { readMetroTimes, readRailwayTrains } from './times';
import { readMappedRail } from './tracks';

/**
 * Date of the import. Change it with every import, because the app uses its built-in copy of the metro network for only
 * 180 days from this date.
 */
const IMPORTED_ON = '2026-12-26';

export const railSubject: Subject = {
  name: 'rail',
  run(files, write) {
    const network = readNetwork(files);
    const sources = [RAIL_OPERATORS];
    write.text('imported', { about: 'The day on which these tables were taken in.', sources }, IMPORTED_ON);
    write.packed(
      'network',
      {
        about: 'Stations, lines, stopping patterns, changes and exits of the metros and both railways.',
        sources: [RAIL_OPERATORS, TAIPEI_METRO_EXITS, OPEN_STREET_MAP],
      },
      network,
    );
    write.packed(
      'metro-times',
      { about: 'The times that the metros publish.', sources },
      readMetroTimes(files, network),
    );
    write.packed(
      'railway-times',
      { about: "One day's trains of both railways.", sources },
      readRailwayTrains(files, network),
    );
    // Object.keys returns plain strings, hence the cast. An airport added to RAIL_BOUNDS gets a
    // record of its own here, such as tracks-rcss for RCSS.
    for (const icao of Object.keys(RAIL_BOUNDS) as AirportCode[]) {
      const head = { about: `Tracks and platforms round ${icao}, in its frame.`, sources: [OPEN_STREET_MAP] };
      write.packed(`tracks-${icao.toLowerCase()}`, head, readMappedRail(files, icao));
    }
  },
};
