/*
 * Draws the railway's tracks and viaducts with as few meshes and materials as it can. Each track
 * is broken down into flat ribbons, which are grouped by colour and by whether they are in a
 * tunnel, then merged into one mesh per group. The mesh factory caches materials by the same two
 * values, so pass one factory to all builders to share them. Both builders are generators that
 * pause between pieces of work, and nothing reaches the parent until its shapes have been merged.
 */
import {
  type BufferGeometry,
  DoubleSide,
  type Material,
  Mesh,
  MeshBasicMaterial,
  MeshStandardMaterial,
  type Object3D,
} from 'three';

import { mergeAndDispose } from '../../../scene/blocks/geometry/join-geometries';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { hideBeyond } from '../../../scene/contracts/drawing';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { buildViaduct, createPierInstances, type PierPart } from '../../kit/network/track-parts';
import { buildTrackRibbon } from '../../kit/network/track-ribbon';
import { RAIL_SYSTEMS } from '../rail-data';
import type { RailPath } from './paths';

/**
 * The negative order draws tunnels before other transparent objects, whose default order is 0.
 */
const TUNNEL = { opacity: 0.43, renderOrder: -1 };
const CONCRETE = 0x929a9b;
/** The girder is deep enough to reach the ground on ramps, where piers have no room. */
const GIRDER = { width: 5, depth: 2.2, minHeightM: 0 };

const RAIL = { colour: 0xb4babc, seenM: 1200 };

export type RailMeshFactory = ReturnType<typeof createRailMeshFactory>;

/**
 * Returns a function that creates meshes. Those of one colour share a material, and those in tunnels show through the
 * ground.
 */
export function createRailMeshFactory() {
  // The cache lasts as long as the factory. Changing or disposing of one mesh's material affects
  // every mesh with the same key.
  const materials = new Map<string, Material>();
  return function createRailMesh(shape: BufferGeometry, color: number, inTunnel: boolean): Mesh {
    const key = `${color} ${inTunnel}`;
    // Without a depth test the ground cannot hide the tunnel, and without depth writes the tunnel
    // hides nothing drawn later. `forceSinglePass` stops three.js from drawing transparent
    // double-sided meshes twice.
    const showThroughGround = {
      transparent: true,
      opacity: TUNNEL.opacity,
      depthTest: false,
      depthWrite: false,
      forceSinglePass: true,
    };
    if (!materials.has(key)) {
      const look = { color, side: DoubleSide };
      materials.set(
        key,
        inTunnel
          ? new MeshBasicMaterial({ ...look, ...showThroughGround })
          : new MeshStandardMaterial({ ...look, roughness: 0.82 }),
      );
    }
    const mesh = new Mesh(shape, materials.get(key));
    if (inTunnel) mesh.renderOrder = TUNNEL.renderOrder;
    return mesh;
  };
}

type Ribbon = { colour: number; width: number; offset: number; lift: number };

/**
 * Lists a track's ribbons, with `offset` sideways from the centre line and `lift` above it. The
 * lifts differ so that stacked ribbons do not flicker: bed 0, slab 0.018, rails 0.12. Only tunnel
 * beds take the system's colour.
 */
function trackRibbons({ system, level }: RailPath): Ribbon[] {
  const { colour, gaugeM } = RAIL_SYSTEMS[system];
  const isTunnel = level === 'tunnel';
  const isBridge = level === 'bridge';
  const onBothSides = (ribbon: Ribbon) => [ribbon, { ...ribbon, offset: -ribbon.offset }];
  const bed = { colour: isTunnel ? colour : 0x555b60, width: isBridge ? 3.8 : 3.45, offset: 0, lift: 0 };
  const rails = onBothSides({ colour: RAIL.colour, width: 0.1, offset: gaugeM / 2, lift: 0.12 });
  const slab = { colour: isTunnel ? 0x8c9394 : CONCRETE, width: 2.48, offset: 0, lift: 0.018 };
  // The parapets end flush with the bridge bed: 1.76 + 0.28 / 2 = 1.9, half of 3.8.
  const parapets = onBothSides({ colour: 0xb8bfbd, width: 0.28, offset: 1.76, lift: 0.44 });
  if (isBridge) return [bed, ...rails, slab, ...parapets];
  return isTunnel ? [bed, ...rails, slab] : [bed, ...rails];
}

/** Adds track beds, rails, bridge decks and parapets, as one mesh for each material. */
export function* addTracksInSlices(
  parent: Object3D,
  paths: readonly RailPath[],
  createRailMesh: RailMeshFactory,
): SlicedBuild<void> {
  const layers = new Map<string, { colour: number; inTunnel: boolean; shapes: BufferGeometry[] }>();
  for (const path of paths) {
    const inTunnel = path.level === 'tunnel';
    for (const { colour, width, offset, lift } of trackRibbons(path)) {
      // Must distinguish the same things as the factory's key, or a layer would mix shapes that
      // need different materials.
      const key = `${colour} ${inTunnel}`;
      if (!layers.has(key)) layers.set(key, { colour, inTunnel, shapes: [] });
      // The materials have no textures, so texture coordinates would only take up memory.
      layers.get(key)!.shapes.push(buildTrackRibbon(path, width, offset, lift).deleteAttribute('uv'));
      yield;
    }
  }
  for (const { colour, inTunnel, shapes } of layers.values()) {
    const mesh = Object.assign(createRailMesh(mergeAndDispose(shapes), colour, inTunnel), { name: 'rail-track' });
    // Rails are recognised by colour alone. Another ribbon given the same colour would join their
    // layer and disappear beyond 1200 m with them.
    parent.add(colour === RAIL.colour ? hideBeyond(RAIL.seenM, mesh) : mesh);
    yield;
  }
}

/** Adds the girders and piers of the bridges. */
export function* addViaductsInSlices(
  parent: Object3D,
  paths: readonly RailPath[],
  createRailMesh: RailMeshFactory,
  terrainHeight: GroundHeight,
): SlicedBuild<void> {
  const beams: BufferGeometry[] = [];
  const piers: PierPart[] = [];
  for (const path of paths.filter(({ level }) => level === 'bridge')) {
    const { beam, supports } = buildViaduct(path, terrainHeight, GIRDER);
    beams.push(beam.deleteAttribute('uv'));
    piers.push(...supports);
    yield;
  }
  // Without bridges there is nothing to merge, and no deck whose material the piers could borrow.
  if (beams.length === 0) return;
  const deck = Object.assign(createRailMesh(mergeAndDispose(beams), CONCRETE, false), { name: 'rail-viaduct' });
  // The piers reuse the deck's material, which the factory also gives to the slabs on bridges.
  parent.add(deck, createPierInstances(piers, deck.material as Material));
  yield;
}
