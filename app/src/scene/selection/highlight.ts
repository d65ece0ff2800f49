import { Group, type InstancedMesh, type Mesh, MeshBasicMaterial, type Object3D, type Scene } from 'three';
import { addShaderPatch } from '../blocks/geometry/shader-patch';
import { isVisibleWithParents } from '../contracts/drawing';

const TINT = { color: 0x78bbf2, opacity: 0.28 };
const RENDER_ORDER = 10;
// Moves the tint slightly towards the camera, because `polygonOffset` has no effect on a logarithmic depth buffer.
// Otherwise, the tint would be blotchy where the mesh and its tinted copy have slightly different depths.
const DEPTH_OFFSET = /* glsl */ `
#ifdef USE_LOGARITHMIC_DEPTH_BUFFER
  gl_FragDepth -= 0.00002;
#endif`;

export type SelectionHighlight = {
  /** Tints the visible parts of an object. Undefined removes the tint. */
  highlightSelection(object: Object3D | undefined): void;
  clearSelectionHighlight(): void;
  /** Updates the tint. The visible parts of a model change with its distance, with layers and with scenarios. */
  refreshSelectionHighlight(): void;
};

/** Tints the selected model by drawing a transparent copy over it, so that its own materials need not change. */
export function createSelectionHighlight(scene: Scene): SelectionHighlight {
  const tintedCopies = new Group();
  tintedCopies.name = 'Selected facility tint';
  tintedCopies.visible = false;
  scene.add(tintedCopies);
  const material = new MeshBasicMaterial({
    ...TINT,
    transparent: true,
    depthWrite: false,
    polygonOffset: true,
    polygonOffsetFactor: -2,
    polygonOffsetUnits: -2,
  });
  addShaderPatch(material, 'selection-tint-in-front', (shader) => {
    shader.fragmentShader = shader.fragmentShader.replace('#include <logdepthbuf_fragment>', `$&${DEPTH_OFFSET}`);
  });
  let selectedObject: Object3D | undefined;
  let copiedParts: readonly Mesh[] = [];

  function findVisibleParts(): Mesh[] {
    const parts: Mesh[] = [];
    if (!selectedObject || !isVisibleWithParents(selectedObject)) return parts;
    selectedObject.traverseVisible((part) => {
      if ((part as Mesh).isMesh && !part.userData['skipSelection']) parts.push(part as Mesh);
    });
    return parts;
  }

  function refreshSelectionHighlight(): void {
    const parts = findVisibleParts();
    const isUnchanged = (part: Mesh, index: number) =>
      part === copiedParts[index] && part.geometry === (tintedCopies.children[index] as Mesh).geometry;
    if (parts.length === copiedParts.length && parts.every(isUnchanged)) return;
    copiedParts = parts;
    for (const copy of tintedCopies.children) {
      // This frees the instance matrices, but not the geometry, which the original still uses.
      if ((copy as InstancedMesh).isInstancedMesh) (copy as InstancedMesh).dispose();
    }
    tintedCopies.clear();
    selectedObject?.updateWorldMatrix(true, true);
    for (const part of parts) tintedCopies.add(createTintedCopy(part));
    tintedCopies.visible = parts.length > 0;
  }

  function createTintedCopy(mesh: Mesh): Mesh {
    const copy = mesh.clone(false);
    copy.material = material;
    copy.userData = {};
    copy.layers.set(0); // the original may be on another layer, because a merged mesh draws it
    copy.matrix.copy(mesh.matrixWorld);
    copy.matrixAutoUpdate = false;
    copy.castShadow = false;
    copy.receiveShadow = false;
    copy.renderOrder = RENDER_ORDER;
    return copy;
  }

  return {
    highlightSelection(object) {
      selectedObject = object;
      refreshSelectionHighlight();
    },
    clearSelectionHighlight() {
      selectedObject = undefined;
      refreshSelectionHighlight();
    },
    refreshSelectionHighlight,
  };
}
