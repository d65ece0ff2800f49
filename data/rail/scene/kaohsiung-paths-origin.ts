import { digestOf } from '../../lib/digest';
import { kaohsiungLinePaths, kaohsiungMetroNetwork, kaohsiungTransit } from './kaohsiung';
import { kaohsiungTimetable } from './kaohsiung-timetable';

/**
 * SHA-256 digests of Kaohsiung's railway lines, and of the package files that contain them. The scene's table of these
 * lines (`line-paths.ts`) stores the digests, so that a test fails when the table is out of date.
 */
export const hashKaohsiungRailData = () => ({
  snapshot_sha256: digestOf(kaohsiungLinePaths()),
  source_hashes: {
    'static/data/kaohsiung-city.json': digestOf(kaohsiungTransit()),
    'data/airports/RCKH/metro-network.json': digestOf(kaohsiungMetroNetwork()),
    'static/data/kaohsiung-timetable.json': digestOf(kaohsiungTimetable()),
  },
});
