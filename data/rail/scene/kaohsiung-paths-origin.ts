import { digestOf } from '../../lib/digest';
import { kaohsiungLinePaths, kaohsiungMetroNetwork, kaohsiungTransit } from './kaohsiung';
import { kaohsiungTimetable } from './kaohsiung-timetable';

/** Digests of the package data of Kaohsiung's lines. The scene's table of line paths records them as its origin. */
export const kaohsiungPathsOrigin = () => ({
  snapshot_sha256: digestOf(kaohsiungLinePaths()),
  source_hashes: {
    'static/data/kaohsiung-city.json': digestOf(kaohsiungTransit()),
    'data/airports/RCKH/metro-network.json': digestOf(kaohsiungMetroNetwork()),
    'static/data/kaohsiung-timetable.json': digestOf(kaohsiungTimetable()),
  },
});
