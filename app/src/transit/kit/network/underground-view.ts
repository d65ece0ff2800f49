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
import { seeThrough } from './materials';
import { plainColour } from './still-batches';

/** Draws a second scene over the finished frame, so that it is visible through the ground. */
export function drawOverPicture(renderer: WebGLRenderer, overlay: Scene, camera: Camera): void {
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

/** Creates what all metro models share: a group for the main scene, an underground view, and a switch for each. */
export function createNetworkFrame(name: string) {
  const root = new Group();
  root.name = name;
  const ghostStructure = new Group();
  const ghostTrains = new Group();
  // A hidden mesh, so that the shader program of underground trains is compiled while the page loads.
  const unlit = new Mesh(new BoxGeometry(), new MeshBasicMaterial());
  unlit.visible = false;
  const overlay = new Scene().add(ghostStructure, ghostTrains, unlit);
  let xray = true;

  function showGhosts(): void {
    ghostStructure.visible = ghostTrains.visible = root.visible && xray;
  }

  return {
    root,
    overlay,
    ghostStructure,
    ghostTrains,
    // Add members with Object.assign(frame, …): a spread would copy the present values of these getters.
    get visible() {
      return root.visible;
    },
    get xray() {
      return xray;
    },
    setVisible(on: boolean): void {
      root.visible = on;
      showGhosts();
    },
    setXray(on: boolean): void {
      xray = on;
      showGhosts();
    },
    render(renderer: WebGLRenderer, camera: Camera): void {
      if (root.visible && xray) drawOverPicture(renderer, overlay, camera);
    },
  };
}

export const GHOST_ORDER = { track: 1, station: 2, lamp: 3 };
const OPACITIES: Record<string, number> = { 'station-base': 0.06, 'station-ceiling': 0.035, platform: 0.72 };
const OPACITY = { lamp: 0.95, glass: 0.09, other: 0.48 };

const isLamp = ({ material }: Mesh) => (material as Material).name === 'lamp';

function stationOpacity(mesh: Mesh): number {
  if (isLamp(mesh)) return OPACITY.lamp;
  return OPACITIES[mesh.name] ?? ((mesh.material as Material).transparent ? OPACITY.glass : OPACITY.other);
}

/** Creates transparent copies of stations for the underground view. All copies share their materials. */
export function createStationGhosts() {
  const copies = new Map<string, { source: MeshStandardMaterial; ghost: MeshBasicMaterial }>();

  function ghostOf(source: MeshStandardMaterial, opacity: number): Material {
    const key = `${source.uuid}|${opacity}`;
    if (!copies.has(key)) {
      const ghost = seeThrough(source.color, opacity);
      ghost.visible = source.visible;
      copies.set(key, { source, ghost: source.userData['plainColour'] ? plainColour(ghost) : ghost });
    }
    return copies.get(key)!.ghost;
  }

  return {
    /** Copies a station. Call it before `batchStillMeshes` merges the station's meshes. */
    copy(station: Object3D, opacityOf = stationOpacity): Object3D {
      const copy = station.clone(true);
      copy.traverse((part) => {
        if (!(part instanceof Mesh)) return;
        part.renderOrder = isLamp(part) ? GHOST_ORDER.lamp : GHOST_ORDER.station;
        part.material = ghostOf(part.material, opacityOf(part));
        part.castShadow = part.receiveShadow = false;
      });
      return copy;
    },
    /** Updates colours and lamps of the copies. Call it after the original materials were switched to day or night. */
    followSources(): void {
      for (const { source, ghost } of copies.values()) {
        ghost.visible = source.visible;
        ghost.color.copy(source.color);
        if (source.emissive) ghost.color.add(source.emissive.clone().multiplyScalar(source.emissiveIntensity));
      }
    },
  };
}
