/*
 * Puts roofs on a station, either one vault over an enclosed hall or a separate roof for each
 * platform. Vaults and warped roofs share one routine, which bends a flat grid with a function
 * from shares to points. The supports are computed from the same measures as the roofs, so the two
 * must change together. Everything is added to the site's `shapes`, which the caller has to
 * finish.
 */
import { PlaneGeometry } from 'three';
import { rangeInclusive } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import type { Platform } from './platform-layout';
import { BOTH_SIDES, hasXihuRoof, isFlatRoof, type StationSite, sideOf } from './station-site';
import { TALL_PANEL_FACADES } from './station-tables';

const OVERHANG_M = 2.1;
const COLUMN_HEIGHT_M = 5.3;
/**
 * A warped roof. Its inner edge, above the tracks, is `innerEdgeRiseM` higher than the outer one, and the roof sags in
 * between. Towards the outer edge, the roof becomes shorter and shifts along the line.
 */
const WING_ROOF = {
  outerY: 5.1,
  innerEdgeRiseM: 2.26,
  sagM: 0.75,
  extraLengthM: 8,
  outerEdgeShortenedByM: 5,
  middleX: 4,
  skewM: 10,
};

export function addRoofs(site: StationSite): void {
  const { structure, length, width, concourseY, platforms, shapes, paint } = site;
  if (hasXihuRoof(structure)) {
    shapes.box(length + 2, 0.45, width, 0, concourseY, 0, paint.concrete);
    // The glass reaches from 0.15 to 3.65 above the concourse level. It starts inside the floor
    // slab and ends just below the vault, which begins at 3.7.
    for (const side of BOTH_SIDES)
      shapes.box(length, 3.5, 0.16, 0, concourseY + 1.9, side * (width / 2 - 0.2), paint.glass);
    addVault(site, 0, width + 2, concourseY + 3.7);
    return;
  }
  for (const platform of platforms) {
    if (structure.roof === 'offset-wings') addWingRoof(site, platform);
    else addRoofOnColumns(site, platform);
  }
}

function addRoofOnColumns(site: StationSite, platform: Platform): void {
  const { structure, length, shapes, paint } = site;
  const isFlat = isFlatRoof(structure.roof);
  if (isFlat) shapes.box(length + 4, 0.38, platform.width + OVERHANG_M, 0, 5.6, platform.z, paint.roof);
  else addVault(site, platform.z, platform.width + OVERHANG_M, 4.95);

  const columnZ = platform.z + sideOf(platform) * (platform.width / 2 - 0.25);
  // Under a vault, the columns have the same start and spacing of 12 m as the ribs in `addVault`,
  // so each rib is in line with a column.
  for (const x of rangeInclusive(-length / 2 + 3, length / 2, isFlat ? 8 : 12)) {
    shapes.box(0.32, COLUMN_HEIGHT_M, 0.32, x, 0.2 + COLUMN_HEIGHT_M / 2, columnZ, paint.concrete);
  }
  if (structure.roof === 'flat-louvres') {
    for (const y of rangeInclusive(1.6, 4.8, 0.32)) shapes.box(length - 8, 0.12, 0.28, 0, y, columnZ, paint.roof);
  }
  if (structure.roof === 'flat-screens') {
    // The slats are 2.85 m high around y = 1.8, so they start at 0.375, the top of the platform.
    for (const x of rangeInclusive(-length / 2 + 3, length / 2 - 3, 1.15))
      shapes.box(0.095, 2.85, 0.14, x, 1.8, columnZ, paint.roof);
  }
}

/** `alongShare` is 0 at one end of the roof and 1 at the other, `acrossShare` goes from one edge to the other. */
type CurvedRoof = { segments: number; pointAt(alongShare: number, acrossShare: number): Point };

function addCurvedRoof({ shapes, paint }: StationSite, { segments, pointAt }: CurvedRoof): void {
  // One segment is enough along the line, where the roofs are straight. Only the direction across
  // is divided.
  const sheet = new PlaneGeometry(1, 1, 1, segments);
  const { position, uv } = sheet.attributes;
  // The grid's uv coordinates run from 0 to 1 and serve as the two shares. The normals of the flat
  // plane no longer fit after this, so they are computed again.
  for (let i = 0; i < position.count; i++) position.setXYZ(i, ...pointAt(uv.getX(i), uv.getY(i)));
  sheet.computeVertexNormals();
  shapes.add(sheet, paint.roof);
}

function addVault(site: StationSite, z: number, span: number, baseY: number): void {
  const { length, shapes, paint } = site;
  // The arch is at `baseY` at both edges and 1.8 m higher in the middle. A base of 4.95 gives a
  // crown at 6.75.
  const archPoint = (x: number, acrossShare: number, drop = 0): Point => [
    x,
    baseY + 1.8 * Math.cos((acrossShare - 0.5) * Math.PI) - drop,
    z + (acrossShare - 0.5) * span,
  ];
  addCurvedRoof(site, {
    segments: 16,
    pointAt: (alongShare, acrossShare) => archPoint((alongShare - 0.5) * (length + 4), acrossShare),
  });
  for (const x of rangeInclusive(-length / 2 + 3, length / 2, 12)) {
    // The ribs follow the same arch, 0.16 m lower, so that they stay below the sheet.
    const rib = rangeInclusive(0, 1, 1 / 8).map((acrossShare) => archPoint(x, acrossShare, 0.16));
    shapes.rail(rib, 0.11, paint.concrete);
  }
}

/** Adds a warped roof that rises towards the tracks. The roofs of the two platforms are offset along the line. */
function addWingRoof(site: StationSite, platform: Platform): void {
  const { structure, length, shapes, paint } = site;
  const side = sideOf(platform);
  const span = platform.width + 2.15;
  // `outwardShare` is 0 at the inner edge and 1 at the outer one.
  const roofHeightAt = (outwardShare: number) =>
    WING_ROOF.outerY +
    WING_ROOF.innerEdgeRiseM * (1 - outwardShare) -
    WING_ROOF.sagM * Math.sin(Math.PI * outwardShare);
  const roofLengthAt = (outwardShare: number) =>
    length + WING_ROOF.extraLengthM - WING_ROOF.outerEdgeShortenedByM * outwardShare;
  // With `side` = 1, the middle moves from x = -1 at the inner edge to 9 at the outer one. The
  // other side mirrors this.
  const roofMiddleXAt = (outwardShare: number) => side * (WING_ROOF.middleX + WING_ROOF.skewM * (outwardShare - 0.5));
  addCurvedRoof(site, {
    segments: 8,
    pointAt: (alongShare, outwardShare) => [
      roofMiddleXAt(outwardShare) + (alongShare - 0.5) * roofLengthAt(outwardShare),
      roofHeightAt(outwardShare),
      platform.z + side * (outwardShare - 0.5) * span,
    ],
  });

  const columnOffset = platform.width / 2 - 0.18;
  const columnZ = platform.z + side * columnOffset;
  // Converts the column's place to a share of the span, so that the column ends 0.05 m below the
  // warped sheet. A platform 4.4 m wide has a span of 6.55 m and a share of about 0.81, which
  // gives a top near 5.06.
  const columnTopY = roofHeightAt(0.5 + columnOffset / span) - 0.05;
  for (const x of rangeInclusive(-length / 2 + 4, length / 2 - 3, 8)) {
    shapes.box(0.3, columnTopY - 0.2, 0.3, x, (columnTopY + 0.2) / 2, columnZ, paint.concrete);
    // Braces run from the column at y = 3.6 to just below the roof above the middle of the
    // platform.
    shapes.strut([x, 3.6, columnZ], [x, roofHeightAt(0.5) - 0.12, platform.z], 0.09, paint.concrete);
  }
  shapes.box(0.9 * length, 0.48, 0.18, 0, 0.86, columnZ, paint.concrete);
  const panelHeight = TALL_PANEL_FACADES.includes(structure.facade ?? '') ? 1.9 : 1.18;
  for (const end of BOTH_SIDES) {
    // The two panels leave a gap in the middle and shift along the line with the roof. At a length
    // of 100 m and `side` = 1, their centres are at -30 and 38, and the gap runs from -18 to 26.
    const x = side * WING_ROOF.middleX + end * 0.34 * length;
    shapes.box(0.24 * length, panelHeight, 0.16, x, 1.31, columnZ + side * 0.24, paint.facade);
  }
}
