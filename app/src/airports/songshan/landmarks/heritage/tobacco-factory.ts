/*
 * Models a site of several outlines, one outline per call, and picks the shape by the outline's
 * index. Warehouses get plain walls, a gable roof and window rows, and return early. The other
 * buildings share one path of walls, roof slab and mullion grid, in which the index changes only
 * height, materials and a chimney.
 */
import {
  AS_BODY,
  addMullionGrid,
  addWindowRows,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  rectRing,
  ringAtHeight,
  type Surface,
} from '../kit';

/**
 * Both ends are included, so the indices 2 to 6 are the warehouses.
 */
const WAREHOUSES = { first: 2, last: 6 };
const BOILER_HOUSE = 7;

/** The former tobacco factory with its courtyards, five warehouses, and smaller buildings. */
export const songshanCultural: LandmarkModel = (builder, { ring, holes, width: w, depth: d }, outlineIndex) => {
  if (outlineIndex >= WAREHOUSES.first && outlineIndex <= WAREHOUSES.last) {
    builder.prism('warmWhite', ring, 0, 6);
    addGableRoof(builder, 1.025 * w, 1.05 * d, 5.96, 2.65, 'slate');
    addWindowRows(builder, 0.98 * w, d, 3.3, 1, 2.5, { count: 10 });
    return;
  }
  const [isFactory, isBoilerHouse] = [outlineIndex === 0, outlineIndex === BOILER_HOUSE];
  let top = 9.4;
  if (isFactory) top = 11.5;
  if (isBoilerHouse) top = 8.4;
  builder.prism(isFactory ? 'limestone' : 'warmWhite', ring, 0, top, holes);
  builder.prism('slate', ring, top, 0.55, holes);
  // The grid ends 1.4 m below the wall's top: for the factory it runs from 1.5 to 10.1 m, with one
  // rail at 5.8 m. Spreading `false` adds nothing, so other buildings keep the default trim.
  // Courtyard walls get no grid, as only `ring` is passed.
  addMullionGrid(builder, ring, 1.5, top - 2.9, { rows: 2, ...(isFactory && { trim: 'stone' }) });
  if (isBoilerHouse) builder.cylinder('brick', 1.25, 17, 0.2 * w, 2.2, 0.22 * d, AS_BODY, 0.9);
};

/** Adds a gable roof whose ridge runs along x. */
function addGableRoof(
  builder: LandmarkShapeBuilder,
  width: number,
  depth: number,
  y: number,
  height: number,
  surface: Surface,
): void {
  const eaves = rectRing(width, depth);
  builder.loft(surface, [ringAtHeight(eaves, y), ringAtHeight(eaves, y + height, 1, 0.01)]);
  // Reversing the ring turns this face downwards, so the roof is closed when seen from below.
  builder.cap(surface, ringAtHeight(eaves, y).reverse());
  // Both corners at one end share their x, so their bars meet at the ridge and edge the gable.
  for (const [x, z] of eaves) builder.bar(surface, [x, y, z], [x, y + height, 0], 0.22);
  builder.block(surface, width, 0.28, 0.28, 0, y + height, 0);
}
