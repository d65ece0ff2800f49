/*
 * Draws two stations and the towers that belong to them, choosing the parts by outline index. The
 * wanhuaStation model uses one recipe for all outlines and takes the sizes from two parallel
 * tables. The songshanStation model draws a low hall with a domed corner drum for the first
 * outline and a glass shaft with a silver top for the others, all tied to one roof height.
 */
import {
  AS_BODY,
  addCurtainPrism,
  addWindowRows,
  ellipseRing,
  type FootprintFrame,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  ringAtHeight,
  scaleRing,
  shiftRing,
} from '../kit';

/** The blocks above the podium. Their plan is given in shares of the site's width and depth. */
const WANHUA_BLOCKS = [
  { baseM: 12, topM: 64, plan: { width: 0.86, depth: 0.84, x: 0.018 }, walls: 'stone', cap: 'limestone' },
  { baseM: 16, topM: 98, plan: { width: 0.64, depth: 0.76, x: -0.1 }, walls: 'white', cap: 'darkStone' },
] as const;
/**
 * Entry by entry, these belong to WANHUA_BLOCKS, as one index reads both.
 */
const WANHUA_WINDOWS = [
  { rows: 13, count: 14 },
  { rows: 24, count: 12 },
];
/** Scale and height of the dome's cross-sections. */
const HALL_DOME = [
  [1, 5.05],
  [0.89, 6.8],
  [0.68, 8.3],
  [0.37, 9.2],
  [0.015, 9.8],
];
/**
 * The hall's roof ends slightly higher, at 13.98, so the foot of the tower on it is sunk into the
 * roof.
 */
const STATION_ROOF_M = 13.8;

export const wanhuaStation: LandmarkModel = (builder, { ring, width: w, depth: d }, outlineIndex) => {
  // Every outline after the second reuses the second block.
  const blockIndex = Math.min(outlineIndex, 1);
  const { baseM, topM, plan, walls, cap } = WANHUA_BLOCKS[blockIndex];
  const windows = WANHUA_WINDOWS[blockIndex];
  const [width, depth] = [plan.width * w, plan.depth * d];
  const [x, z] = [plan.x * w, -0.02 * d];
  builder.prism('limestone', ring, 0, baseM);
  builder.block(walls, width, topM - baseM, depth, x, baseM, z);
  // The 2.5 is the wall left free: 1.05 below the windows and 1.45 above. The first block gets (64
  // − 12 − 2.5) / 13, about 3.81 per row.
  const rowHeight = (topM - baseM - 2.5) / windows.rows;
  addWindowRows(builder, width, depth, baseM + 1.05, windows.rows, rowHeight, { count: windows.count, x, z });
  builder.block(cap, 0.96 * width, 1.9, 0.96 * depth, x, topM, z);
  builder.block('darkGlass', 0.69 * width, 4.2, 1.8, x, 1, 0.44 * d);
  builder.block('silver', 0.8 * width, 0.8, 3.6, x, 5.3, 0.48 * d);
};

/** The site's outlines are the station, the tower on its roof, and the tower across the street. */
export const songshanStation: LandmarkModel = (builder, frame, outlineIndex) => {
  const { ring } = frame;
  if (outlineIndex === 0) return addStationHall(builder, frame);
  const standsOnStation = outlineIndex === 1;
  const [top, roofM] = [standsOnStation ? 81 : 84.8, 1.5];
  const shaftM = top - roofM - STATION_ROOF_M;
  if (!standsOnStation) builder.prism('stone', ring, 0, STATION_ROOF_M);
  addCurtainPrism(builder, ring, STATION_ROOF_M, shaftM, { material: 'darkGlass', rows: 17, bays: 3.8 });
  builder.prism('silver', scaleRing(ring, 0.985), top - roofM, roofM);
};

function addStationHall(builder: LandmarkShapeBuilder, { ring, width: w, depth: d }: FootprintFrame): void {
  builder.prism('stone', ring, 0, 13.3);
  builder.prism('silver', scaleRing(ring, 0.99), 13.3, 0.68);
  // The radius stops growing at a width of 140, because the dome's heights are fixed.
  const [radius, x, z] = [Math.min(0.095 * w, 13.3), -0.26 * w, 0.39 * d];
  builder.cylinder('darkGlass', radius, 5.3, x, 0, z, AS_BODY);
  const dome = HALL_DOME.map(([scale, y]) =>
    ringAtHeight(shiftRing(ellipseRing(2.1 * radius * scale, 2.1 * radius * scale, 36), x, z), y),
  );
  builder.loft('white', dome);
  // The dome is 5% wider than the drum, so its underside shows. The reversed ring makes this cap
  // face down.
  builder.cap('white', dome[0].toReversed());
  // Covers the small opening left at the top, at most about 0.42 across.
  builder.block('white', 0.45, 0.22, 0.45, x, 9.8, z);
}
