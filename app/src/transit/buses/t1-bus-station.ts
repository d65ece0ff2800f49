// Positions are in Terminal 1's frame: z runs along its front, and x at a right angle to it, towards the hall.
import {
  BoxGeometry,
  BufferGeometry,
  DoubleSide,
  Float32BufferAttribute,
  Group,
  type Material,
  MathUtils,
  Mesh,
  MeshStandardMaterial,
} from 'three';
import { placeInTerminalFrame, sceneToTerminal } from '../../airports/taoyuan/terminals/terminal-frames';
import { createMergedShapes, type MergedShapes } from '../../scene/blocks/geometry/merged-shapes';
import { createRibbonIndex } from '../../scene/blocks/geometry/surface-geometry';
import type { AirportSceneData, T1BusOpening } from '../../scene/contracts/scene-data';
import type { GroundHeight, SceneModel } from '../../scene/contracts/scene-model';
import { T1_BUS_ANCHOR, T1_BUS_FLOOR_Y, T1_BUS_PIT, T1_PLATFORM_RISE_M } from './t1-bus-place';

type T1BusStation = {
  /** The lane of the coaches. Does not contain `station`. */
  root: Group;
  /** The platform with its canopy. */
  station: Group;
  /** Returns the height of platform or lane at a point of the scene, and 0 outside them. */
  heightAt: GroundHeight;
  opening: T1BusOpening;
  anchor: typeof T1_BUS_ANCHOR;
};

const STOP_ID = 'BUS-TPE-T1';
/**
 * `x` is the middle line, so the platform reaches from x -100.25 to -92.75, and from z -104 to
 * 104.
 */
const PLATFORM = { x: -96.5, width: 7.5, length: 208 };
/** The canopy of open louvres. It is level at `fromX`, and curves up towards the hall. */
const CANOPY = {
  fromX: -100.8,
  toX: -92.7,
  raftersFromX: -100.65,
  louvresFromX: -100.5,
  widthM: 8.2,
  lengthM: 216,
  lowestM: 4.8,
  riseM: 1.9,
  riseExponent: 2.25,
  louvreM: 0.55,
  louvrePitchM: 0.85,
};
const COLUMN_X = -93.1;
const LIGHT_PANELS_X = [-99, -96.5, -94];
const FRAME_LINES = [-100, -75, -50, -25, 0, 25, 50, 75, 100];
const BENCHES = [-62, -30, 2, 34, 66];
/**
 * Just above 0, the height that `heightAt` gives outside the station, so the tops of the walls
 * stand slightly proud of the ground.
 */
const WALL_TOP_Y = 0.08;
const NIGHT_GLOW = 0.85;

/**
 * Makes a new set of materials for each station. The two double-sided ones are for the thin
 * ribbons of the ramp walls and the bank, which have no back faces of their own. `light` starts
 * dark and is driven by the callback in `buildT1BusStation`.
 */
const createPaint = () => ({
  concrete: new MeshStandardMaterial({ color: 0xaeb4b7, roughness: 0.92 }),
  rampWall: new MeshStandardMaterial({ color: 0xaeb4b7, roughness: 0.92, side: DoubleSide }),
  asphalt: new MeshStandardMaterial({ color: 0x606a71, roughness: 0.95 }),
  louvre: new MeshStandardMaterial({ color: 0xcbd2d5, roughness: 0.65, metalness: 0.2 }),
  structure: new MeshStandardMaterial({ color: 0x65747e, roughness: 0.75 }),
  sign: new MeshStandardMaterial({ color: 0x18766e, roughness: 0.8 }),
  light: new MeshStandardMaterial({ name: 'Light panels', color: 0xe9dfc7, emissive: 0xffe2ad, emissiveIntensity: 0 }),
  tactile: new MeshStandardMaterial({ color: 0xe4d89b, roughness: 1 }),
  grass: new MeshStandardMaterial({ color: 0x6b7c45, roughness: 1, side: DoubleSide }),
});
type Paint = ReturnType<typeof createPaint>;

/**
 * Builds the coach station in the basement of Terminal 1. Returns null if the airport's ground has no opening for it.
 */
export function buildT1BusStation(
  model: SceneModel,
  data: Pick<AirportSceneData, 'surfaceLayout'>,
): T1BusStation | null {
  const groundOpening = data.surfaceLayout?.t1_bus_opening;
  if (!groundOpening) return null;
  // The airport's data can set another floor level. Without one, the lane lies at -2.4 and the
  // platform at -2.4 + 0.3 = -2.1.
  const floor = groundOpening.floor_y ?? T1_BUS_FLOOR_Y;
  const top = floor + T1_PLATFORM_RISE_M;
  const paint = createPaint();
  const lane = placeInTerminalFrame(buildSunkenLane(groundOpening, floor, paint), 'T1');
  const platform = placeInTerminalFrame(buildPlatform(top, paint), 'T1');
  model.groups.roads.add(lane, platform);

  // Panels follow the street lighting: with `street` at 1 their emissive intensity is 0.85, and at
  // 0 they are dark.
  model.lights.add(({ street }) => paint.light.setValues({ emissiveIntensity: NIGHT_GLOW * street }));

  // Converts the point to the terminal's frame first, because all limits are given there. The
  // platform has to be tested before the pit: it lies inside the `platformSide` rectangle, which
  // would answer with the lower floor. With the default floor, x -96.5 and z 0 give -2.1, while x
  // -105 and z 0 give -2.4.
  function heightAt(sceneX: number, sceneZ: number): number {
    const [x, z] = sceneToTerminal('T1', sceneX, sceneZ);
    const isOnPlatform = Math.abs(x - PLATFORM.x) <= PLATFORM.width / 2 && Math.abs(z) <= PLATFORM.length / 2;
    if (isOnPlatform) return top;
    // The pit is the union of two overlapping rectangles, and their edges count as inside.
    const isInPit = Object.values(T1_BUS_PIT).some(
      ({ minX, maxX, minZ, maxZ }) => x >= minX && x <= maxX && z >= minZ && z <= maxZ,
    );
    return isInPit ? floor : 0;
  }
  return { root: lane, station: platform, heightAt, opening: groundOpening, anchor: T1_BUS_ANCHOR };
}

/**
 * Builds a strip from pairs of points across it. Each pair takes six numbers, so 24 positions make
 * 4 pairs. An explicit `index` replaces this pairing for meshes with other triangles. The index
 * must be set before the normals are computed, because they are derived from the triangles.
 */
function createRibbonMesh(name: string, positions: number[], material: Material, index?: number[]): Mesh {
  const shape = new BufferGeometry().setAttribute('position', new Float32BufferAttribute(positions, 3));
  shape.setIndex(index ?? [...createRibbonIndex(positions.length / 6)]).computeVertexNormals();
  return Object.assign(new Mesh(shape, material), { name, receiveShadow: true });
}

function buildSunkenLane(
  { bank_mesh, bank_sections = [], inner_ramp_walls = [] }: T1BusOpening,
  floor: number,
  paint: Paint,
): Group {
  const lane = new Group();
  lane.name = 'T1 waiting-hall side semi-sunken coach lane';
  const shapes = createMergedShapes(lane);
  for (const { minX, maxX, minZ, maxZ } of Object.values(T1_BUS_PIT)) {
    // The slab is 0.15 thick and centred 0.07 below the floor, so its surface is 0.005 above
    // `floor`.
    shapes.box(maxX - minX, 0.15, maxZ - minZ, (minX + maxX) / 2, floor - 0.07, (minZ + maxZ) / 2, paint.asphalt);
  }
  const wallX = T1_BUS_PIT.lane.maxX;
  // Expects a floor below 0. At -2.4 the wall is 2.5 high with its middle at -1.2, so it reaches
  // from -2.45 to 0.05. The coping in the next line covers its top edge.
  shapes.box(0.4, 0.1 - floor, PLATFORM.length, wallX, floor / 2, 0, paint.concrete);
  shapes.box(0.55, 0.18, PLATFORM.length, wallX, WALL_TOP_Y, 0, paint.concrete);
  for (const mesh of shapes.finish()) mesh.castShadow = false;

  // A ready mesh takes precedence and brings its own index. The sections are used only if there is
  // no mesh, and then the ribbon index is generated. With neither, no bank is added.
  const embankment = bank_mesh?.positions ?? bank_sections.flat();
  if (embankment.length > 0)
    lane.add(createRibbonMesh('P2 grass embankment from B1 to grade', embankment, paint.grass, bank_mesh?.indices));
  for (const line of inner_ramp_walls) {
    // Every point of the ramp's edge becomes a pair: one 0.1 below the ramp, so that no gap shows
    // at its foot, and one at the top of the wall.
    const corners = line.flatMap(([x, y, z]) => [x, y - 0.1, z, x, WALL_TOP_Y, z]);
    lane.add(createRibbonMesh('Hall-side ramp retaining wall', corners, paint.rampWall));
  }
  return lane;
}

/**
 * `top` is the surface people stand on, and everything on the platform is measured up from it. The
 * slab therefore hangs below it.
 */
function buildPlatform(top: number, paint: Paint): Group {
  const platform = new Group();
  platform.name = 'T1 B1 semi-basement coach waiting platform';
  const canopy = {
    form: 'open_louvres',
    span: CANOPY.lengthM,
    mainRoofSpan: CANOPY.lengthM,
    bladeWidth: CANOPY.louvreM,
    pitch: CANOPY.louvrePitchM,
    inwardUpturn: CANOPY.riseM,
    solidUnderlay: false,
    firstFloorRoadCovered: false,
  };
  platform.userData = { featureId: STOP_ID, canopy };

  const shapes = createMergedShapes(platform);
  shapes.box(PLATFORM.width, 0.3, PLATFORM.length, PLATFORM.x, top - 0.15, 0, paint.concrete);
  shapes.box(0.18, 0.025, PLATFORM.length, -100.1, top + 0.02, 0, paint.tactile);
  for (const z of BENCHES) {
    shapes.box(0.65, 0.18, 4, -95.2, top + 0.65, z, paint.structure);
    // The legs end at 0.6 above the platform and the seat begins at 0.56, so they overlap instead
    // of leaving a gap.
    for (const leg of [-1.5, 1.5]) shapes.box(0.12, 0.6, 0.12, -95.2, top + 0.3, z + leg, paint.structure);
    shapes.box(0.12, 1.2, 1.5, -92.75, top + 2.5, z, paint.sign);
  }
  addCanopy(shapes, top, paint);
  // The merged meshes carry the stop's id too, so code that holds only a mesh can read it without
  // going to the parent group.
  for (const mesh of shapes.finish()) mesh.userData['featureId'] = STOP_ID;
  return platform;
}

/**
 * The clamp also protects the height formula: a negative share raised to a fractional exponent
 * would be NaN. At x -96.7 the share is 0.5, which gives a height of 4.8 + 1.9 × 0.5^2.25, about
 * 5.2 m.
 */
const shareOfCanopyWidth = (x: number): number => MathUtils.clamp((x - CANOPY.fromX) / CANOPY.widthM, 0, 1);

/** Returns the height of the canopy above the platform. */
const canopyHeightAt = (x: number): number =>
  CANOPY.lowestM + CANOPY.riseM * shareOfCanopyWidth(x) ** CANOPY.riseExponent;

/** Returns the angle at which the canopy rises, radians. */
function canopyTiltAt(x: number): number {
  const { riseM, riseExponent, widthM } = CANOPY;
  // This is the arctangent of the derivative of `canopyHeightAt`, so both must change together. At
  // full width the slope is 1.9 × 2.25 / 8.2 = 0.52, or about 0.48 radians.
  return Math.atan(((riseM * riseExponent) / widthM) * shareOfCanopyWidth(x) ** (riseExponent - 1));
}

function addCanopy(shapes: MergedShapes, platformY: number, paint: Paint): void {
  const { toX, raftersFromX, louvresFromX, lengthM, louvreM, louvrePitchM } = CANOPY;
  /** Adds a box `belowM` metres under the canopy, with the same tilt. */
  function addTilted(size: [number, number, number], x: number, belowM: number, z: number, material: Material): void {
    const y = platformY + canopyHeightAt(x) - belowM;
    // The box is turned about its own middle before it is moved. In the other order it would swing
    // around the origin of the frame.
    shapes.add(new BoxGeometry(...size).rotateZ(canopyTiltAt(x)).translate(x, y, z), material);
  }
  function addRafter(z: number, material: Material): void {
    // A rafter is a chain of short straight boxes that follows the curve. They are 0.85 long at
    // steps of 0.8, so neighbours overlap slightly.
    for (let x = raftersFromX; x < toX; x += 0.8) addTilted([0.85, 0.16, 0.16], x, 0.2, z, material);
  }
  function addColumn(z: number): void {
    // Ends the column inside the rafter, which lies about 0.12 to 0.28 below the canopy line.
    const topY = platformY + canopyHeightAt(COLUMN_X) - 0.25;
    shapes.box(0.23, topY - platformY, 0.23, COLUMN_X, (topY + platformY) / 2, z, paint.structure);
  }

  // Blades of 0.55 at a pitch of 0.85 leave about 0.3 open between them. Each runs the full length
  // of the canopy, so its middle is at z 0.
  for (let x = louvresFromX; x < toX; x += louvrePitchM) addTilted([louvreM, 0.16, lengthM], x, 0, 0, paint.louvre);
  for (const end of [-1, 1]) addRafter((end * lengthM) / 2, paint.louvre);
  for (const z of FRAME_LINES) {
    addRafter(z, paint.structure);
    addColumn(z);
    // Panels sit 0.1 lower than the rafters and are wider, so they show beneath them.
    for (const x of LIGHT_PANELS_X) addTilted([1.8, 0.1, 0.24], x, 0.3, z, paint.light);
  }
}
