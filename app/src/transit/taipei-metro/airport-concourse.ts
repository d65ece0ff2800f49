/*
 * Builds box geometry for an underground concourse and for the exits above it. The rooms take the
 * station's position and rotation, while corridors and shafts are derived from the positions of
 * the exits. The caller gets one group with all the parts, and a map that leads from an exit's id
 * to its object.
 */
import type { Object3D } from 'three';
import { matte, type NetworkMaterials } from '../kit/network/materials';
import { namedBox, namedGroup } from '../kit/network/track-parts';
import { SONGSHAN_AIRPORT, type TaipeiEntrance } from './rail-data';

/**
 * Heights on the y axis, metres. They are negative because the floors lie below y = 0, where the
 * exit shafts end.
 */
const FLOOR = { B1: -6, B2: -12 };
const PASSAGE_M = 4.2;

/**
 * Builds the two floors of the airport station BR13, its corridors and its exits. The layout follows the station's map,
 * but all sizes are estimates.
 */
export function buildAirportConcourse(
  station: Object3D,
  exits: readonly TaipeiEntrance[],
  materials: NetworkMaterials,
) {
  // visible only in the underground view, where it must stand out against the pale forecourt
  const concrete = matte(0x0b7f8c);
  const { x, z } = station.position;
  const yaw = station.rotation.y;
  const group = namedGroup('BR13 illustrative B2 concourse and exit corridors', { metroStation: SONGSHAN_AIRPORT });
  group.add(namedBox('BR13 estimated B2 concourse', [60, 0.35, 12], [x, FLOOR.B2, z], concrete, yaw));

  // Passages are not rotated with the station, so their sizes run along the x and z axes.
  function addPassage(middle: { x: number; z: number }, size: { x: number; z: number }): void {
    group.add(
      namedBox('BR13 B1 passage', [size.x, 0.25, size.z], [middle.x, FLOOR.B1, middle.z], concrete),
      namedBox('BR13 B1 passage roof', [size.x, 0.2, size.z], [middle.x, -3.2, middle.z], concrete),
    );
  }
  const [exit1, exit2, exit3] = ['1', '2', '3'].map((number) => {
    const exit = exits.find(({ ref }) => ref === number);
    return exit && { x: exit.position[0], z: exit.position[2] };
  });
  // The hall and the connection between the floors also depend on all three exits; if one is
  // missing, only the B2 concourse and the shafts are built.
  if (exit1 && exit2 && exit3) {
    // For exits at x = 10 and x = 50, the passage is centred at 30 and is 40 long.
    const mainPassage = { x: (exit1.x + exit2.x) / 2, z: (exit1.z + exit2.z) / 2 };
    addPassage(mainPassage, { x: Math.abs(exit1.x - exit2.x), z: PASSAGE_M });
    // Each branch runs along z from the exit to the main passage: an exit at z = 20 and a passage
    // at z = 8 give a centre of 14 and a length of 12.
    for (const exit of [exit3, exit1, exit2])
      addPassage({ x: exit.x, z: (exit.z + mainPassage.z) / 2 }, { x: PASSAGE_M, z: Math.abs(exit.z - mainPassage.z) });
    // The connection is 6 m high and centred at −9, so it reaches exactly from B2 at −12 to B1 at
    // −6.
    group.add(
      namedBox('BR13 B1 hall', [60, 0.3, 12], [x, FLOOR.B1, z], concrete, yaw),
      namedBox(
        'BR13 B2 to B1 connection',
        [PASSAGE_M, FLOOR.B1 - FLOOR.B2, PASSAGE_M],
        [exit3.x, (FLOOR.B1 + FLOOR.B2) / 2, z],
        concrete,
      ),
    );
  }

  const entrances = new Map<string, Object3D>();
  for (const exit of exits) {
    const { id, ref, position } = exit;
    const shaft = namedBox(
      `BR13 B1 exit shaft ${ref}`,
      [2.8, -FLOOR.B1, 2.8],
      [position[0], FLOOR.B1 / 2, position[2]],
      concrete,
    );
    // The same key as on the exit built below, so both objects carry the same id.
    shaft.userData['metroEntrance'] = id;
    const built = buildExit(exit, materials);
    group.add(shaft, built);
    entrances.set(id, built);
  }
  return { group, entrances };
}

/** Builds an exit. Returns an empty group if the airport's model already has this exit. */
function buildExit(
  { id, ref, position, source_node, existing_feature, accuracy }: TaipeiEntrance,
  { glass, concrete, lamp }: NetworkMaterials,
): Object3D {
  const exit = namedGroup(`BR13 exit ${ref}`, {
    metroEntrance: id,
    sourceNode: source_node,
    existingFeature: existing_feature,
    accuracy,
  });
  exit.position.fromArray(position);
  // The empty group still has its position and data, so the returned map has an entry for this
  // exit too.
  if (existing_feature) return exit;
  return exit.add(
    namedBox('exit-canopy', [5.4, 0.2, 3.4], [0, 2.8, 0], glass),
    ...[-2.5, 2.5].flatMap((x) =>
      [-1.5, 1.5].map((z) => namedBox('exit-post', [0.16, 2.8, 0.16], [x, 1.4, z], concrete)),
    ),
    namedBox('exit-stairs', [3.8, 0.3, 2.4], [0, 0.15, 0], matte(0x252c30)),
    namedBox('exit-sign', [2.1, 0.6, 0.1], [0, 2.25, 1.6], matte(0x1768b3)),
    namedBox('exit-light', [4.6, 0.08, 0.2], [0, 2.65, 0], lamp),
  );
}
