import { TRANSPORT_PAGES } from '../../core/sources';
import type { TrackPoint } from '../kit/network-data';
import { kaohsiungLinePaths, kaohsiungPathsOrigin } from './line-paths';

export type StationCorrection = { position: TrackPoint; reason: string };

const corrected = (...position: TrackPoint): StationCorrection => ({
  position,
  reason: 'Exact station code and rail mode instead of ambiguous shared station name',
});

/** What the map gets wrong about Kaohsiung's rails, and the course of each line. */
export const kaohsiungTransitCorrections = Object.freeze({
  airport: 'RCKH',
  ...kaohsiungPathsOrigin,
  official_roster: TRANSPORT_PAGES.kaohsiungMetroStations,
  /** Stations that share their name with one of another railway. Our map has no node numbers to name them by. */
  stations: {
    R16: corrected(-4240.95, -18, -12381.21),
    C14: corrected(-7651.51, 0.28, -4972.35),
    C18: corrected(-7111.44, 0.28, -7245.97),
    C21: corrected(-6478.11, 0.28, -8687.83),
  } as Readonly<Record<string, StationCorrection>>,
  /** Mapped buildings that are the light rail's shelters: the stops bring their own. */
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
    'w488045301', // the building of 真愛碼頭, which its trams would run through
  ] as readonly string[],
  paths: kaohsiungLinePaths,
  limits:
    'Mapped model only;12m snap / under30m endpoint joins retained; exact station-code/mode identity and split graph edges repaired. Depth/track centres remain estimated.',
});
