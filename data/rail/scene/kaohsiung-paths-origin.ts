import { digestOf } from '../../lib/digest';
import { kaohsiungLinePaths, kaohsiungMetroNetwork, kaohsiungTransit } from './kaohsiung';
import { kaohsiungTimetable } from './kaohsiung-timetable';

/** What the packages held of Kaohsiung's lines when the scene's own paths were written: the two can age apart. */
export const kaohsiungPathsOrigin = () => ({
  snapshot_sha256: digestOf(kaohsiungLinePaths()),
  source_hashes: {
    'static/data/kaohsiung-city.json': digestOf(kaohsiungTransit()),
    'data/airports/RCKH/metro-network.json': digestOf(kaohsiungMetroNetwork()),
    'static/data/kaohsiung-timetable.json': digestOf(kaohsiungTimetable()),
  },
});
