import { CylinderGeometry, LatheGeometry, Mesh, MeshStandardMaterial, SphereGeometry, Vector2 } from 'three';
import type { AircraftModel } from '../../../app/src/aircraft/aircraft-model';
import { meshesOf, transformVertices } from './reshape';

// Parts that some aircraft types have, although the model that is photographed for them lacks these. Sizes in metres,
// estimated from photographs.

const TAIL_ENGINE = { length: 11.4, radius: 1.5, y: 4.7, aft: 2.9 };
const RAISED_WING = { by: 4.9, beyondBody: 3.9, from: -19, to: 16 };
const LOW_GEAR = { wheels: 5, gap: 1.72, radius: 0.66, y: -4.35, z: 3.3 };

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
  shell.rotateZ(Math.PI / 2).translate(-model.userData.profile.length / 2 + aft + length, y, 0);
  const cone = new CylinderGeometry(0.56 * radius, 0.2 * radius, 1.3, 24).rotateZ(-Math.PI / 2);
  cone.translate(-model.userData.profile.length / 2 + aft - 0.6, y, 0);
  const pylon = new SphereGeometry(1, 24, 12)
    .scale(0.5 * length, 1.3, 0.6)
    .translate(-model.userData.profile.length / 2 + aft + 0.45 * length, y - radius, 0);
  model.add(
    new Mesh(shell, createWhitePaint()),
    new Mesh(cone, new MeshStandardMaterial({ color: 0x94a2af, metalness: 0.65 })),
    new Mesh(pylon, createWhitePaint()),
  );
}

/** Moves the wing to the top of the fuselage, and replaces the landing gear by a low row of wheels along its bottom. */
function raiseWing(model: AircraftModel): void {
  for (const mesh of meshesOf(model)) {
    if (mesh.userData.isGear) {
      mesh.removeFromParent();
      continue;
    }
    const { color } = mesh.material as MeshStandardMaterial;
    const isWing = color?.getHex() === 0xc2cad2;
    transformVertices(mesh, (point) => {
      const [x, , z] = point;
      const isOutside = Math.abs(z) > RAISED_WING.beyondBody;
      if (x > RAISED_WING.from && x < RAISED_WING.to && (isWing || isOutside)) point[1] += RAISED_WING.by;
    });
  }
  const { wheels, gap, radius, y, z } = LOW_GEAR;
  const fairing = new SphereGeometry(1, 32, 16).scale(8.5, 1.25, 1).translate(-3, y + 1.5, -z + 0.3);
  model.add(new Mesh(fairing, createWhitePaint()));
  for (const x of [...Array.from({ length: wheels }, (_, i) => -3 + (i - (wheels - 1) / 2) * gap), 23, 24.4]) {
    const tyre = new CylinderGeometry(radius, radius, 0.5, 32).rotateX(Math.PI / 2).translate(x, y, -z);
    const hub = new CylinderGeometry(0.45 * radius, 0.45 * radius, 0.54, 24).rotateX(Math.PI / 2).translate(x, y, -z);
    model.add(
      new Mesh(tyre, createDarkPaint()),
      new Mesh(hub, new MeshStandardMaterial({ color: 0x94a2af, metalness: 0.5 })),
    );
  }
}

export const addExtra = { tailEngine: addTailEngine, highWing: raiseWing } satisfies Record<
  string,
  (model: AircraftModel) => void
>;
