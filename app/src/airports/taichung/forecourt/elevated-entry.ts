/*
 * Builds the raised roadway in front of the terminals from two planned courses, each a list of
 * cross-sections with a point, a direction and a width. Neighbouring sections are joined into road
 * surface, deck underside, edges and parapets, which collect in three sheets until these are
 * finished. Columns and beams are derived from the same sections and drawn as instances of a unit
 * box. The returned object holds the deck outlines and descriptive data about both roads.
 */
import { BoxGeometry, MathUtils, type Matrix4, Vector3 } from 'three';
import { boundsRing, type PlanPoint, type Polyline, segmentsOf } from '../../../core/plan';
import { addInstances, atHeight, createSheet, lowerPoint, placementMatrix, toPlanPoint } from '../sheets';
import { FACADE_SHARE } from '../terminals/roof-shape';
import type { TerminalBuild } from '../terminals/terminal-build';
import { EXIT_ROAD, MOUTH, planExitRoad, planUphillRoad } from './elevated-course';
import { addLaneSurface, extrudeLaneEdge, LANE_SIDES, type LaneSection, laneEdge, laneOutline } from './lanes';
import { FORECOURT_Y, isOnCarriageway } from './layout';
import type { ForecourtLayout } from './outlines';
import { type EntrancePlatform, SLAB_M } from './platform';

export const PARAPET = { minHeight: 0.12, growth: 0.68, fullHeightAtM: 0.8, thickness: 0.22 };
const SUPPORTS = {
  sectionInterval: 12,
  minHeightM: 4,
  edgeDistanceM: 0.6,
  size: 0.35,
  roomM: 0.4, // free distance from a column's centre to each side
  beamHeight: 0.2,
  beamExtraM: 1.6,
  beamAboveUndersideM: 0.025, // of the beam's centre: its upper part lies in the deck
};
const ON_GROUND_M = 0.03;
const MIN_DECK_HEIGHT_M = 0.08;

/**
 * Builds the road up to the entrance level, the road from there past both terminals to the street, and the walkway
 * between this road and the terminals.
 */
export function buildElevatedEntry(build: TerminalBuild, forecourt: ForecourtLayout, platform: EntrancePlatform) {
  const { root, parameters, materials } = build;
  const uphillRoad = planUphillRoad(parameters, forecourt, platform);
  const exitRoad = planExitRoad(parameters, platform);
  const road = createSheet(root, 'Estimated uphill vehicle carriageway', materials.road);
  const deck = createSheet(root, 'Estimated uphill deck underside and fascia', materials.portico);
  const parapets = createSheet(root, 'Estimated uphill vehicle parapets', materials.portico);
  // Pairs are formed within a course, so no segment links the end of one road to the start of the
  // other.
  for (const [from, to] of [uphillRoad, exitRoad].flatMap(segmentsOf)) {
    addLaneSurface(road, from, to);
    const undersideEdge = (section: LaneSection, side: 1 | -1) => lowerPoint(laneEdge(section, side), SLAB_M);
    deck.quad(undersideEdge(from, -1), undersideEdge(to, -1), undersideEdge(to, 1), undersideEdge(from, 1));
    const [fromX, fromY] = from.point;
    const [, toY] = to.point;
    // Where the exit road is flush with the street, a parapet would cut the two off from each
    // other. The test on x confines the exception to this end, so that other low stretches keep
    // their parapet.
    const isLevelWithStreet = fromX <= EXIT_ROAD.groundX && Math.max(fromY, toY) < ON_GROUND_M;
    for (const side of LANE_SIDES) {
      extrudeLaneEdge(deck, from, to, side, fasciaProfile);
      if (!isLevelWithStreet) extrudeLaneEdge(parapets, from, to, side, parapetProfile);
    }
  }
  for (const sheet of [road, deck, parapets]) sheet.finish();
  const supports = [uphillRoad, exitRoad].flatMap((course) => placeSupports(course, forecourt));
  addInstances(root, 'Estimated elevated entry supports', new BoxGeometry(), materials.frame, supports);
  addWalkway(build, platform);

  const { top, entryX, entryZ, exitX, exitZ } = platform.elevatedEntrancePlatform;
  const shared = { estimated: true, operationalNetwork: false, platformContact: [exitX, top, exitZ] };
  return {
    /** Outlines of the parts of both roads that are above the ground. */
    decks: [uphillRoad, exitRoad].map((course) =>
      laneOutline(
        course.filter(({ point }) => point[1] > MIN_DECK_HEIGHT_M),
        0,
      ),
    ),
    uphillVehicleEntry: {
      ...shared,
      width: parameters.forecourt_lane_width_m,
      mouthWidth: parameters.forecourt_lane_width_m + MOUTH.extraWidthM,
      height: parameters.elevated_entry_height_m,
      slabThickness: SLAB_M,
      samples: uphillRoad.map(({ point }) => point),
      platformEntryContact: [entryX, top, entryZ],
      turnRadius: entryX - exitX,
    },
    longElevatedRoad: {
      ...shared,
      samples: exitRoad.map(({ point }) => point),
      northExitDirection: 'tangent-near-carriageway',
      northMergeSource: '491706490',
      northMergePoint: atHeight(EXIT_ROAD.mergeAt, FORECOURT_Y.road),
      northEndHeightStatus: 'estimated; not surveyed',
    },
  };
}

/** Returns the profile of the deck's edge. */
const fasciaProfile = (deckY: number): [number, number][] => [
  [0, deckY],
  [0, deckY - SLAB_M],
];
/** Returns the profile of a parapet, which is taller the higher the deck is. */
function parapetProfile(deckY: number): [number, number][] {
  const { minHeight, growth, fullHeightAtM, thickness } = PARAPET;
  // The height grows linearly with the deck's height above the road. On the ground it is 0.12 m,
  // at 0.4 m it is 0.12 + 0.68 × 0.5 = 0.46 m, and from 0.8 m upwards it stays at 0.8 m.
  const top = deckY + minHeight + growth * MathUtils.clamp((deckY - FORECOURT_Y.road) / fullHeightAtM, 0, 1);
  return [
    [0, deckY],
    [0, top],
    [thickness, top],
    [thickness, deckY - SLAB_M],
    [0, deckY - SLAB_M],
  ];
}

/**
 * Places columns on both sides of the deck, except where they would stand in a lane of the forecourt. A beam lies
 * across each pair.
 */
function placeSupports(course: readonly LaneSection[], forecourt: ForecourtLayout): Matrix4[] {
  const { sectionInterval, minHeightM, edgeDistanceM } = SUPPORTS;
  // The interval counts sections, not metres, so supports stand closer where the course is sampled
  // more densely. The index counts low sections too, so the height test doesn't shift the pattern.
  const supportedSections = course
    .slice(0, -1)
    .filter(({ point }, i) => i % sectionInterval === 0 && point[1] > minHeightM);
  return supportedSections.flatMap((section) => {
    const feet = LANE_SIDES.map((side) => toPlanPoint(laneEdge(section, side, edgeDistanceM)));
    const freeFeet = feet.filter((foot) => hasRoomForColumn(foot, forecourt));
    // One free foot is enough: it gets a single column, and the beam still spans the full width.
    // With none, the beam is dropped too.
    if (freeFeet.length === 0) return [];
    return [...freeFeet.map((foot) => columnMatrix(foot, section)), supportBeamMatrix(section)];
  });
}

function hasRoomForColumn([x, z]: PlanPoint, forecourt: ForecourtLayout): boolean {
  const { roomM } = SUPPORTS;
  const centreAndCorners: Polyline = [[x, z], ...boundsRing([x - roomM, x + roomM, z - roomM, z + roomM])];
  return !centreAndCorners.some((point) => isOnCarriageway(forecourt, point));
}

function columnMatrix(foot: PlanPoint, { point: [, deckY] }: LaneSection): Matrix4 {
  // The unit box is centred on its origin, so raising it by half its height puts the foot at y = 0
  // and the top at the deck's underside.
  const height = deckY - SLAB_M;
  return placementMatrix(atHeight(foot, height / 2)).scale(new Vector3(SUPPORTS.size, height, SUPPORTS.size));
}

function supportBeamMatrix({ point, tangent, width }: LaneSection): Matrix4 {
  // Turns the box's z axis parallel to the road, so that its long x axis lies across it. For the
  // exit road's tangent [-1, 0] the yaw is π/2.
  const yaw = Math.atan2(-tangent[0], -tangent[1]);
  const size = new Vector3(width + SUPPORTS.beamExtraM, SUPPORTS.beamHeight, SUPPORTS.size);
  // Of the beam's height of 0.2 m, 0.075 m shows below the deck, and the columns' tops end inside
  // it.
  return placementMatrix(lowerPoint(point, SLAB_M - SUPPORTS.beamAboveUndersideM), yaw).scale(size);
}

function addWalkway({ root, parameters, materials }: TerminalBuild, platform: EntrancePlatform): void {
  const { top, underside, exitX, exitZ } = platform.elevatedEntrancePlatform;
  const { roof_plan_width_m: roofWidth, forecourt_lane_width_m: laneWidth } = parameters;
  const { roof_start_road_m: hallXAtRoad, rear_deck_road_m: domesticXAtRoad } = parameters;
  // The walkway ends where the exit road starts to descend, because the slab has one height
  // throughout and would part from the road beyond.
  const [platformX, walkwayEndX] = [exitX, EXIT_ROAD.levelEndX];
  const [hallFrontZ, domesticFrontZ] = [(FACADE_SHARE * roofWidth) / 2, roofWidth / 2];
  // The road's edge on the side of the terminals, so that walkway and road meet without a gap.
  const kerbZ = exitZ - laneWidth / 2;
  const walkway = createSheet(root, 'Estimated elevated frontage walkway', materials.portico);
  // biome-ignore format: round the outline
  walkway.slab([
    [platformX, hallFrontZ], [hallXAtRoad, hallFrontZ], [domesticXAtRoad, domesticFrontZ], [walkwayEndX, domesticFrontZ],
    [walkwayEndX, kerbZ], [platformX, kerbZ],
  ], underside, top);
  walkway.finish();
}
