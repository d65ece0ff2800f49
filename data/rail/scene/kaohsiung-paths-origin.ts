import { digestOf } from '../../lib/digest';
import { kaohsiungLinePaths, kaohsiungMetroNetwork, kaohsiungTransit } from './kaohsiung';
import { kaohsiungTimetable } from './kaohsiung-timetable';

/**
 * SHA-256 digests of the package files that show Kaohsiung's lines. The table of line paths in the scene's code stores
 * them, so that a test notices when the table is out of date.
 */
export const hashKaohsiungRailData = () => ({
  snapshot_sha256: digestOf(kaohsiungLinePaths()),
  source_hashes: {
    'static/data/kaohsiung-city.json': digestOf(kaohsiungTransit()),
    'data/airports/RCKH/metro-network.json': digestOf(kaohsiungMetroNetwork()),
    'static/data/kaohsiung-timetable.json': digestOf(kaohsiungTimetable()),
  },
});
