import { TRANSPORT_PAGES } from '../../core/sources';
import type { TrackPoint } from '../kit/network-data';
import { kaohsiungLinePaths, kaohsiungPathsOrigin } from './line-paths';

export type StationCorrection = { position: TrackPoint; reason: string };

const corrected = (...position: TrackPoint): StationCorrection => ({
  position,
  reason: 'Exact station code and rail mode instead of ambiguous shared station name',
});

/** Corrections to the map data of Kaohsiung's railways, and the path of each line. */
export const kaohsiungTransitCorrections = Object.freeze({
  airport: 'RCKH',
  ...kaohsiungPathsOrigin,
  official_roster: TRANSPORT_PAGES.kaohsiungMetroStations,
  /**
   * Correct positions of stations that share their name with a station of another railway. The map data have no ids
   * that would distinguish the two.
   */
  stations: {
    R16: corrected(-4240.95, -18, -12381.21),
    C14: corrected(-7651.51, 0.28, -4972.35),
    C18: corrected(-7111.44, 0.28, -7245.97),
    C21: corrected(-6478.11, 0.28, -8687.83),
  } as Readonly<Record<string, StationCorrection>>,
  /**
   * Ids of mapped buildings that are shelters of the light rail. They are left out, because the stops have their own
   * models.
   */
  station_shelters: [
    'w1056799687',
    'w1056799688',
    'w1056803901',
    'w1056803902',
    'w1056803903',
    'w1056803904',
    'w1056803905',
    'w1056803906',
    'w1056803907',
    'w1056803908',
    'w1056803916',
    'w1056803917',
    'w1056803933',
    'w1056803934',
    'w1056803937',
    'w488045301', // the building at the stop 真愛碼頭, through which the trams would run
  ] as readonly string[],
  paths: kaohsiungLinePaths,
  limits:
    'Mapped model only;12m snap / under30m endpoint joins retained; exact station-code/mode identity and split graph edges repaired. Depth/track centres remain estimated.',
});
