import {
  BoxGeometry,
  type Camera,
  Group,
  type Material,
  Mesh,
  MeshBasicMaterial,
  type MeshStandardMaterial,
  type Object3D,
  Scene,
  type WebGLRenderer,
} from 'three';
import { translucent } from './materials';
import { markPlainColour } from './still-batches';

/** Draws a second scene over the finished frame, so that it is visible through the ground. */
export function drawOverFrame(renderer: WebGLRenderer, overlay: Scene, camera: Camera): void {
  const { autoClear, info } = renderer;
  const { autoReset } = info;
  info.autoReset = false; // count the draw calls of both scenes as one frame
  renderer.autoClear = false;
  try {
    renderer.clearDepth();
    renderer.render(overlay, camera);
  } finally {
    renderer.autoClear = autoClear;
    info.autoReset = autoReset;
  }
}

/**
 * Creates what all metro models share: a group for the main scene, and an underground view that can be switched off.
 */
export function createNetworkBase(name: string) {
  const root = new Group();
  root.name = name;
  const xrayStructure = new Group();
  const ghostTrains = new Group();
  // A hidden mesh, so that the shader program of underground trains is compiled while the page loads.
  const unlit = new Mesh(new BoxGeometry(), new MeshBasicMaterial());
  unlit.visible = false;
  const overlay = new Scene().add(xrayStructure, ghostTrains, unlit);
  let xray = true;

  function updateXrayVisibility(): void {
    xrayStructure.visible = ghostTrains.visible = root.visible && xray;
  }

  return {
    root,
    overlay,
    xrayStructure,
    ghostTrains,
    // To add members to the returned object, use `Object.assign(object, …)`. A spread would replace these getters by
    // their present values.
    get visible() {
      return root.visible;
    },
    get xray() {
      return xray;
    },
    setVisible(on: boolean): void {
      root.visible = on;
      updateXrayVisibility();
    },
    setXray(on: boolean): void {
      xray = on;
      updateXrayVisibility();
    },
    render(renderer: WebGLRenderer, camera: Camera): void {
      if (root.visible && xray) drawOverFrame(renderer, overlay, camera);
    },
  };
}

export const XRAY_ORDER = { track: 1, station: 2, lamp: 3 };
const OPACITY_BY_NAME: Record<string, number> = { 'station-base': 0.06, 'station-ceiling': 0.035, platform: 0.72 };
const DEFAULT_OPACITY = { lamp: 0.95, glass: 0.09, other: 0.48 };

const isLamp = ({ material }: Mesh) => (material as Material).name === 'lamp';

function stationOpacity(mesh: Mesh): number {
  if (isLamp(mesh)) return DEFAULT_OPACITY.lamp;
  return (
    OPACITY_BY_NAME[mesh.name] ??
    ((mesh.material as Material).transparent ? DEFAULT_OPACITY.glass : DEFAULT_OPACITY.other)
  );
}

/** Creates transparent copies of stations for the underground view. All copies share their materials. */
export function createXrayCopies() {
  const copies = new Map<string, { source: MeshStandardMaterial; copy: MeshBasicMaterial }>();

  function xrayMaterialOf(source: MeshStandardMaterial, opacity: number): Material {
    const key = `${source.uuid}|${opacity}`;
    if (!copies.has(key)) {
      const copy = translucent(source.color, opacity);
      copy.visible = source.visible;
      if (source.userData['plainColour']) markPlainColour(copy);
      copies.set(key, { source, copy });
    }
    return copies.get(key)!.copy;
  }

  return {
    /** Copies a station. Call it before `mergeStaticMeshes` merges the station's meshes. */
    copy(station: Object3D, opacityOf = stationOpacity): Object3D {
      const copy = station.clone(true);
      copy.traverse((part) => {
        if (!(part instanceof Mesh)) return;
        part.renderOrder = isLamp(part) ? XRAY_ORDER.lamp : XRAY_ORDER.station;
        part.material = xrayMaterialOf(part.material, opacityOf(part));
        part.castShadow = part.receiveShadow = false;
      });
      return copy;
    },
    /** Updates colours and lamps of the copies. Call it after the original materials were switched to day or night. */
    syncMaterials(): void {
      for (const { source, copy } of copies.values()) {
        copy.visible = source.visible;
        copy.color.copy(source.color);
        if (source.emissive) copy.color.add(source.emissive.clone().multiplyScalar(source.emissiveIntensity));
      }
    },
  };
}
