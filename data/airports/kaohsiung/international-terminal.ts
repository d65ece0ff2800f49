import type { FeaturePart, KaohsiungFeature } from '../../../app/src/airports/kaohsiung/scene-data';
import { frameToScene } from '../../../app/src/airports/kaohsiung/terminals/detail-frame';
import { rearAnnexes } from '../../../app/src/airports/kaohsiung/terminals/rear-facades';
import type {
  ConcourseDetail,
  ConnectorDimensions,
  DetailFrame,
  FacadeDimensions,
  FacadeRegion,
  TerminalDetail,
  WingShellDimensions,
} from '../../../app/src/airports/kaohsiung/terminals/records';
import type { PlanPoint, Polyline } from '../../../app/src/core/plan';
import { roundPoint } from '../../lib/plan';

// The terminal's plan follows its mapped outline, but with right angles and without the stubs of the boarding bridges.
// All heights are estimated by eye.

/** Axes of the international terminal. u points east along its front, and v towards the city. */
export const TERMINAL_AXES = { u: [0.99946, 0.03298] as PlanPoint, v: [-0.03298, 0.99946] as PlanPoint };

/** The origin is the north-western corner of the western pier. */
export const TERMINAL_FRAME: DetailFrame = {
  origin: [-1155.3, 372.2],
  u_axis: TERMINAL_AXES.u,
  v_axis: TERMINAL_AXES.v,
};

const VISUAL_ESTIMATE = 'visual-estimate';
const PIERS = { west: [0, 31], east: [267.77, 298.77], eaves: 6.4, rise: 6 };
const CONNECTOR = { minU: PIERS.west[0], maxU: PIERS.east[1], minV: 189, maxV: 216, height: 12 };
/**
 * The main hall. Its front is far enough from the departure road's centre line for a kerb and five lanes on the deck.
 */
export const HALL = { minU: 85.5, maxU: 220.5, minV: 219, maxV: 264, height: 18, upperHeight: 10 };
const UPPER = { minU: 135, maxU: 171 };
/** The parts of the front beside the upper storey. They rise above the roof of the hall. */
const SIDE_FACADE = { widthM: 32, top: 24.5, windowBottom: 18.7, windowTop: 23.4 };
const PORTICO = { maxV: 294.7, base: 17, height: 1 };

export const terminalToScene = (u: number, v: number): PlanPoint => roundPoint(frameToScene(TERMINAL_FRAME, u, v));

const toRing = (...corners: Polyline) => corners.map(([u, v]) => terminalToScene(u, v));
/** Returns the scene outline of a rectangle in the terminal's own coordinates. */
const createRectangle = (minU: number, maxU: number, minV: number, maxV: number) =>
  toRing([minU, minV], [maxU, minV], [maxU, maxV], [minU, maxV]);

/**
 * Returns the terminal's wall that faces the road, from east to west: the connector's wall, which steps forward to
 * `hallFrontV` along the width of the hall.
 */
const traceLandsideWall = (hallFrontV: number): Polyline => [
  [CONNECTOR.maxU, CONNECTOR.maxV],
  [HALL.maxU, CONNECTOR.maxV],
  [HALL.maxU, hallFrontV],
  [HALL.minU, hallFrontV],
  [HALL.minU, CONNECTOR.maxV],
  [CONNECTOR.minU, CONNECTOR.maxV],
];

/** Outlines of the annexes on the terminal's road side. The app's 3D model of the terminal includes them. */
export const REAR_ANNEXES = rearAnnexes.map(({ u_min, u_max, v_min, v_max }) =>
  createRectangle(u_min, u_max, v_min, v_max),
);

const OUTLINE = toRing(
  [PIERS.west[0], 0],
  [PIERS.west[1], 0],
  [PIERS.west[1], CONNECTOR.minV],
  [PIERS.east[0], CONNECTOR.minV],
  [PIERS.east[0], 0],
  [PIERS.east[1], 0],
  ...traceLandsideWall(HALL.maxV),
);

export const CONCOURSES: ConcourseDetail = {
  status: VISUAL_ESTIMATE,
  frame: TERMINAL_FRAME,
  wings: (['west', 'east'] as const).map((name) => ({
    name,
    u_min: PIERS[name][0],
    u_max: PIERS[name][1],
    v_min: 0,
    v_max: CONNECTOR.minV,
    eaves_height: PIERS.eaves,
    roof_rise: PIERS.rise,
    roof_profile: 'estimated-continuous-transverse-arch',
    roof_bays: 12,
    mullion_spacing: 6,
    glazing_bottom: 3.4,
    glazing_height: 2.6,
  })),
};

const PARTS: FeaturePart[] = [
  ...CONCOURSES.wings.map((wing) => ({
    name: `${wing.name}-wing`,
    points: createRectangle(wing.u_min, wing.u_max, wing.v_min, wing.v_max),
    height: wing.eaves_height,
  })),
  {
    name: 'transverse-connector',
    points: toRing([CONNECTOR.minU, CONNECTOR.minV], [CONNECTOR.maxU, CONNECTOR.minV], ...traceLandsideWall(HALL.minV)),
    height: CONNECTOR.height,
  },
  { name: 'central-hall', points: createRectangle(HALL.minU, HALL.maxU, HALL.minV, HALL.maxV), height: HALL.height },
  {
    name: 'departure-portico',
    points: createRectangle(HALL.minU, HALL.maxU, HALL.maxV, PORTICO.maxV),
    base_height: PORTICO.base,
    height: PORTICO.height,
  },
];

const HALL_DETAIL: TerminalDetail = {
  status: VISUAL_ESTIMATE,
  frame: TERMINAL_FRAME,
  hall_height: HALL.height,
  upper_height: HALL.upperHeight,
  upper_u_min: UPPER.minU,
  upper_u_max: UPPER.maxU,
  upper_v_min: 242,
  upper_v_max: HALL.maxV,
  hall_split_v: HALL.minV,
  connector_height: CONNECTOR.height,
  upper_louver_spacing: 1.2,
  upper_fin_spacing: 6,
  connector_glazing: { u_min: PIERS.west[1], u_max: PIERS.east[0], v: CONNECTOR.minV - 0.1, bottom: 6.5, top: 11 },
  frontage: [terminalToScene(HALL.minU, HALL.maxV), terminalToScene(HALL.maxU, HALL.maxV)],
  // Windows of the arrivals floor, the floor above, and the departures floor above the deck.
  frontage_glazing: [
    { bottom: 0.6, top: 5 },
    { bottom: 6.6, top: 10.2 },
    { bottom: 12.4, top: 16.6 },
  ],
  frieze_u_min: UPPER.minU - SIDE_FACADE.widthM,
  frieze_u_max: UPPER.maxU + SIDE_FACADE.widthM,
  frieze_v: HALL.maxV,
  frieze_height: 6.5,
  frieze_bays: 12,
};

const createSideFacade = (side: FacadeRegion['side'], minU: number): FacadeRegion => ({
  side,
  u_min: minU,
  u_max: minU + SIDE_FACADE.widthM,
  v: HALL.maxV,
  bottom: HALL.height,
  top: SIDE_FACADE.top,
  count: 4, // windows
  window_bottom: SIDE_FACADE.windowBottom,
  window_top: SIDE_FACADE.windowTop,
});

/**
 * Details for the terminal's 3D model that the app expects at the top level of the airport's data, not in `features`.
 */
export const TERMINAL_REVISIONS: {
  wing_shell_revision: WingShellDimensions;
  connector_revision: ConnectorDimensions;
  terminal_facade_revision: FacadeDimensions;
} = {
  wing_shell_revision: {
    status: VISUAL_ESTIMATE,
    profile: 'photo-informed-elliptical-shell',
    eaves_height: PIERS.eaves,
    roof_rise: PIERS.rise,
    // biome-ignore format: three stretches
    glass_intervals: [[0.13, 0.25], [0.46, 0.56], [0.8, 0.96]],
    roof_glass_intervals: [[0.92, 0.96]],
    mullion_spacing: 3.2,
    frame_width: 0.16,
    porthole_height: 8.4,
    porthole_spacing: 6,
    porthole_radius: 0.65,
  },
  connector_revision: {
    status: VISUAL_ESTIMATE,
    profile: 'barrel-roof-arched-gabled-ends',
    u_min: CONNECTOR.minU,
    u_max: CONNECTOR.maxU,
    v_min: CONNECTOR.minV,
    v_max: CONNECTOR.maxV,
    spring_height: CONNECTOR.height,
    roof_rise: 7.5,
    frame_width: 0.2,
    rib_spacing: 9,
    window_bottom: 6,
    end_inset: 0.8,
  },
  terminal_facade_revision: {
    status: VISUAL_ESTIMATE,
    face: 'S',
    profile: 'central-arch-four-per-side',
    frame_width: 0.22,
    upper_profile: 'flat-roof-rounded-nose',
    upper_front_v: HALL.maxV,
    rounded_front_depth: 9,
    louver_spacing: 1.2,
    fin_spacing: 4.5,
    canopy_bow: 10,
    louver_rows: 7,
    blade_height: 0.42,
    blade_projection: 0.55,
    central_canopy_height: 18.3,
    side_canopy_height: 17.2,
    regions: [createSideFacade('left', UPPER.minU - SIDE_FACADE.widthM), createSideFacade('right', UPPER.maxU)],
  },
};

export const INTERNATIONAL_TERMINAL: Partial<KaohsiungFeature> = {
  points: OUTLINE,
  height: HALL.height + HALL.upperHeight,
  parts: PARTS,
  concourse_detail: CONCOURSES,
  terminal_detail: HALL_DETAIL,
};
