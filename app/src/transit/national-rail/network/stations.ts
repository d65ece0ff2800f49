/*
 * Turns a station and its track into a three.js group with platforms and yellow edge strips. The
 * group sits on the track with local x along it and z across it, so tracks and outlines are
 * converted into that frame before any shape is made. Platform outlines come first, either mapped
 * ones or ones derived from tunnel tracks. Only when there are none are plain boxes placed in the
 * free slots between tracks.
 */
import { BoxGeometry, type BufferGeometry, Group, Matrix4, Vector3 } from 'three';
import { type PlanPoint, signedArea } from '../../../core/plan';
import { extrudeOutline } from '../../../scene/blocks/geometry/extrude-outline';
import { mergeAndDispose } from '../../../scene/blocks/geometry/join-geometries';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { trackYaw } from '../../kit/track-path';
import { type NationalRailStation, RAIL_SYSTEMS } from '../rail-data';
import type { RailPath } from './paths';
import {
  deriveSidePlatforms,
  findPlatformSlots,
  type PlatformRing,
  type Segment,
  type ZRange,
} from './platform-places';
import type { RailMeshFactory } from './tracks';

/** Underground stations with one platform on each side. The map lacks these platforms. */
const SIDE_PLATFORM_STATIONS = ['TRA-5622257947', 'TRA-5622257949', 'TRA-5981431121'];
const COLOURS = { platform: 0xb1aca0, edge: 0xe8bf55 };
const RING = { baseM: 0.12, heightM: 0.9 };
/**
 * `heightM` is slightly more than `RING.baseM + RING.heightM` (0.12 + 0.9 = 1.02), which keeps the
 * strip from coinciding with the platform's top. `alongShare` is the cosine of the largest angle
 * to the track, about 27°.
 */
const EDGE = { widthM: 0.23, insetM: 0.23, heightM: 1.036, minM: 4, alongShare: 0.89 };
const TRACK_SEARCH_M = 60; // tracks farther than this from a platform's ends and sides cannot overlap it

/** Creates a station's group, turned to the heading and the slope of its track. */
function createStationGroup({ id, system, name, distance }: NationalRailStation, path: RailPath): Group {
  const group = new Group();
  group.name = `${RAIL_SYSTEMS[system].name} ${name}站`;
  group.userData = { featureId: id };
  const before = path.sample(distance - 5);
  const after = path.sample(distance + 5);
  const pitch = Math.atan2(after[1] - before[1], Math.hypot(after[0] - before[0], after[2] - before[2]));
  group.position.fromArray(path.sample(distance));
  // With the order YZX, the pitch turns about the group's own z axis before the yaw is applied, so
  // local x follows the slope whatever the heading.
  group.rotation.set(0, trackYaw(path, distance, 5), pitch, 'YZX');
  // The caller inverts `group.matrix` right away, before any render would refresh it. Without this
  // update it would invert an identity matrix.
  group.updateMatrix();
  return group;
}

/**
 * Builds a station, positioned and rotated to match its track. `allPaths` are the tracks that platforms must not
 * overlap.
 */
export function buildNationalStation(
  station: NationalRailStation,
  path: RailPath,
  allPaths: readonly RailPath[],
  createRailMesh: RailMeshFactory,
): Group {
  const { id, system, platforms } = station;
  const group = createStationGroup(station, path);
  const toStation = new Matrix4().copy(group.matrix).invert();
  const length = Math.min(RAIL_SYSTEMS[system].platformM, path.length);

  function findNearbySegments(paths: readonly RailPath[]): Segment[] {
    // Only the plan distance from the station to a segment's second point counts. For a 160 m
    // platform the limit is 80 + 60 = 140 m.
    const isNear = ([x, , z]: readonly number[]) =>
      Math.hypot(x - group.position.x, z - group.position.z) < length / 2 + TRACK_SEARCH_M;
    const toLocalPoint = (point: readonly number[]) => new Vector3().fromArray(point).applyMatrix4(toStation);
    return paths.flatMap(({ points }) =>
      points.flatMap((point, index): Segment[] =>
        index && isNear(point) ? [[toLocalPoint(points[index - 1]), toLocalPoint(point)]] : [],
      ),
    );
  }

  function addMesh(shape: BufferGeometry, part: keyof typeof COLOURS, userData = {}): void {
    const mesh = createRailMesh(shape, COLOURS[part], path.level === 'tunnel');
    const partName = part === 'edge' ? 'rail-platform-edge' : 'rail-platform';
    group.add(
      Object.assign(mesh, {
        name: partName,
        receiveShadow: part === 'platform',
        userData: { featureId: id, ...userData },
      }),
    );
  }

  function addPlatformInSlot({ from, to }: ZRange): void {
    // The group's origin is on the station's own track, so the strip goes on the side of the slot
    // nearer z = 0. A slot from 2 to 8 gives a box 6 m wide centred at z = 5, with its strip
    // centred at 2.18. A slot from −8 to −2 has the strip at −2.18.
    addMesh(new BoxGeometry(length, 1.05, to - from).translate(0, 0.5, (from + to) / 2), 'platform');
    addMesh(new BoxGeometry(length, 0.06, 0.28).translate(0, 1.05, from >= 0 ? from + 0.18 : to - 0.18), 'edge');
  }

  const hasSidePlatforms = SIDE_PLATFORM_STATIONS.includes(id);
  const toStationFrame = ([x, z]: PlanPoint): PlanPoint => {
    // Outlines have no height, so they are taken at the station's own height before the transform.
    const point = new Vector3(x, group.position.y, z).applyMatrix4(toStation);
    return [point.x, point.z];
  };
  function findPlatformRings(): PlatformRing[] {
    // An empty `platforms` list also ends here. It yields no rings, so the station falls through
    // to the slots below.
    if (platforms) return platforms.map((platform) => ({ ...platform, ring: platform.ring.map(toStationFrame) }));
    if (!hasSidePlatforms) return [];
    const tunnels = allPaths.filter((other) => other.system === system && other.level === 'tunnel');
    return deriveSidePlatforms(findNearbySegments(tunnels), length);
  }

  const rings = findPlatformRings();
  for (const { ring, source, ref } of rings) {
    addMesh(extrudeOutline(ring, RING.heightM, RING.baseM), 'platform', { sourceWay: source, platformNumber: ref });
  }
  const edges = rings.flatMap(buildBoardingEdges);
  if (edges.length) addMesh(mergeAndDispose(edges), 'edge');
  if (rings.length) return group;

  // Reached only without outlines. Here tracks of both systems and all levels count as obstacles,
  // unlike the tunnel filter above. A side-platform station takes the first slot on each side of
  // its track, any other station just the first slot. Where no slot fits, nothing is added.
  const slots = findPlatformSlots(findNearbySegments(allPaths), length);
  const chosen = hasSidePlatforms ? [slots.find(({ to }) => to <= 0), slots.find(({ from }) => from >= 0)] : [slots[0]];
  for (const slot of chosen) if (slot) addPlatformInSlot(slot);
  return group;
}

/**
 * Makes a strip for each ring edge at which trains stop. If the ring states a count, its first
 * edges are taken in order. Otherwise an edge must be at least 4 m long and run roughly along x:
 * one of 10 m with an x extent of 9 m passes (0.9), the short end across the track does not (0).
 */
function buildBoardingEdges({ ring, boardingSegments: boardingEdgeCount }: PlatformRing): BufferGeometry[] {
  const inward = Math.sign(signedArea(ring));
  return ring.flatMap(([fromX, fromZ], index) => {
    const [toX, toZ] = ring[(index + 1) % ring.length];
    const length = Math.hypot(toX - fromX, toZ - fromZ);
    const runsAlongTrack = length >= EDGE.minM && Math.abs(toX - fromX) / length >= EDGE.alongShare;
    const isBoardingEdge = boardingEdgeCount === undefined ? runsAlongTrack : index < boardingEdgeCount;
    if (!isBoardingEdge) return [];
    // The edge's normal is (−dz, dx) / length, and the sign of the ring's area turns it inwards
    // for either winding. With a positive area, the edge from (0, 0) to (10, 0) moves to z = 0.23.
    const insetX = ((fromZ - toZ) / length) * inward * EDGE.insetM;
    const insetZ = ((toX - fromX) / length) * inward * EDGE.insetM;
    const line: PlanPoint[] = [
      [fromX + insetX, fromZ + insetZ],
      [toX + insetX, toZ + insetZ],
    ];
    return buildRibbonGeometry(line, EDGE.widthM, EDGE.heightM);
  });
}
