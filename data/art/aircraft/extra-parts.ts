import { CylinderGeometry, LatheGeometry, Mesh, MeshStandardMaterial, SphereGeometry, Vector2 } from 'three';
import type { AircraftModel } from '../../../app/src/aircraft/aircraft-model';
import { meshesOf, transformVertices } from './reshape';

// Some aircraft types are photographed with the model of another type. The functions below add the parts that this
// model lacks. Sizes are in metres, estimated from photographs.

const TAIL_ENGINE = { length: 11.4, radius: 1.5, y: 4.7, aft: 2.9 };
// The wing moves up by `raiseM`, together with everything between `fromX` and `toX` that is farther out than the
// fuselage.
const RAISED_WING = { raiseM: 4.9, fuselageHalfWidth: 3.9, fromX: -19, toX: 16 };
const WING_COLOUR = 0xc2cad2; // the colour by which the wings of the models are recognised
const LANDING_GEAR = {
  mainWheels: 5,
  mainMiddleX: -3,
  mainSpacing: 1.72,
  noseWheelsX: [23, 24.4],
  radius: 0.66,
  y: -4.35,
  leftZ: -3.3,
};

const createWhitePaint = () => new MeshStandardMaterial({ color: 0xeff2f5, roughness: 0.46, metalness: 0.12 });
const createDarkPaint = () => new MeshStandardMaterial({ color: 0x1d242c, roughness: 0.9 });

/** Adds the third engine at the base of the fin. */
function addTailEngine(model: AircraftModel): void {
  const { length, radius, y, aft } = TAIL_ENGINE;
  const outline = [
    [0.8, 0],
    [0.9, 0.02],
    [1, 0.1],
    [1.02, 0.3],
    [0.95, 0.62],
    [0.72, 0.88],
    [0.58, 1],
  ] as const;
  const shell = new LatheGeometry(
    outline.map(([width, along]) => new Vector2(width * radius, along * length)),
    40,
  );
  const engineEndX = -model.userData.profile.length / 2 + aft;
  shell.rotateZ(Math.PI / 2).translate(engineEndX + length, y, 0);
  const exhaustCone = new CylinderGeometry(0.56 * radius, 0.2 * radius, 1.3, 24).rotateZ(-Math.PI / 2);
  exhaustCone.translate(engineEndX - 0.6, y, 0);
  const pylon = new SphereGeometry(1, 24, 12)
    .scale(0.5 * length, 1.3, 0.6)
    .translate(engineEndX + 0.45 * length, y - radius, 0);
  model.add(
    new Mesh(shell, createWhitePaint()),
    new Mesh(exhaustCone, new MeshStandardMaterial({ color: 0x94a2af, metalness: 0.65 })),
    new Mesh(pylon, createWhitePaint()),
  );
}

/**
 * Changes the model into an aircraft with its wing on top of the fuselage. Its landing gear is a low row of wheels
 * along the bottom.
 */
function changeToHighWing(model: AircraftModel): void {
  for (const mesh of meshesOf(model)) if (mesh.userData.isGear) mesh.removeFromParent();
  raiseWing(model);
  addLeftLandingGear(model);
}

function raiseWing(model: AircraftModel): void {
  for (const mesh of meshesOf(model)) {
    const { color } = mesh.material as MeshStandardMaterial;
    const isWing = color?.getHex() === WING_COLOUR;
    transformVertices(mesh, (point) => {
      const [x, , z] = point;
      const isNearWing = x > RAISED_WING.fromX && x < RAISED_WING.toX;
      const isBesideFuselage = Math.abs(z) > RAISED_WING.fuselageHalfWidth;
      if (isNearWing && (isWing || isBesideFuselage)) point[1] += RAISED_WING.raiseM;
    });
  }
}

/** Adds the landing gear on the left side only, because the pictures show the aircraft from the left. */
function addLeftLandingGear(model: AircraftModel): void {
  const { mainWheels, mainMiddleX, mainSpacing, noseWheelsX, radius, y, leftZ } = LANDING_GEAR;
  const fairing = new SphereGeometry(1, 32, 16).scale(8.5, 1.25, 1).translate(mainMiddleX, y + 1.5, leftZ + 0.3);
  model.add(new Mesh(fairing, createWhitePaint()));
  const mainWheelsX = Array.from(
    { length: mainWheels },
    (_, i) => mainMiddleX + (i - (mainWheels - 1) / 2) * mainSpacing,
  );
  for (const x of [...mainWheelsX, ...noseWheelsX]) {
    const tyre = new CylinderGeometry(radius, radius, 0.5, 32).rotateX(Math.PI / 2).translate(x, y, leftZ);
    const hub = new CylinderGeometry(0.45 * radius, 0.45 * radius, 0.54, 24)
      .rotateX(Math.PI / 2)
      .translate(x, y, leftZ);
    model.add(
      new Mesh(tyre, createDarkPaint()),
      new Mesh(hub, new MeshStandardMaterial({ color: 0x94a2af, metalness: 0.5 })),
    );
  }
}

export const addExtra = { tailEngine: addTailEngine, highWing: changeToHighWing } satisfies Record<
  string,
  (model: AircraftModel) => void
>;
