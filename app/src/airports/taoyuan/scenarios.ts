import { type Material, Mesh, type Object3D } from 'three';
import type { ScenarioName } from '../../core/capabilities';
import { paletteMaterial } from './palette';

/**
 * Creates the switch between the airport as it is now and as it is planned. Planned objects are shown or hidden.
 * Terminal 3, which is under construction, is a wireframe in the current scenario and solid in the planned one.
 */
export function createScenarioSwitch(
  plannedObjects: readonly Object3D[],
  findTerminal3: () => Object3D | undefined,
): (name: ScenarioName) => void {
  const wireframe = paletteMaterial(0xb9a174, { wireframe: true, transparent: true, opacity: 0.55 });
  const originalMaterials = new Map<Mesh, Material | Material[]>();

  return (name) => {
    for (const object of plannedObjects) object.visible = name === 'planned';
    const building = findTerminal3();
    if (!building) return;
    if (name !== 'current') {
      for (const [mesh, material] of originalMaterials) mesh.material = material;
      return;
    }
    building.visible = true;
    building.traverse((object) => {
      if (!(object instanceof Mesh) || object.userData.t3CeilingFixture) return;
      if (!originalMaterials.has(object)) originalMaterials.set(object, object.material);
      object.material = wireframe;
    });
  };
}
