import {
  Box3,
  BufferAttribute,
  type BufferGeometry,
  Material,
  type Mesh,
  type MeshStandardMaterial,
  type Object3D,
  type Texture,
  Vector3,
} from 'three';
import { type AirlineBrand, airlineBrandFor } from '../../flights/airline-brands';
import { type AircraftProfile, isMilitary } from '../types/profiles';
import { tailTexture } from './tail-texture';

const NEUTRAL_COLOUR = '#d4dbe0';
const HEX_COLOUR = /^#[\da-f]{6}$/i;
/** Indices of the fin's materials for its left and its right face. A third material covers the edges. */
const [LEFT, RIGHT] = [0, 1];
const shaderProgramKey = () => 'tail-right-v5';

// Parts of the keys that are stored with a painted fin. A fin is painted again if its key differs. So these versions
// must change whenever the code paints fins differently.
const PROJECTION_VERSION = 'left-source-right-v5';
const LIVERY_VERSION = 'right-v6';

/** Addresses of the artwork for both sides of the fin. "Prepared" artwork is already cut to the shape of the fin. */
type TailImages = { left: string | null; right: string | null; leftPrepared: boolean; rightPrepared: boolean };
type TailLivery = { colour: string; images: TailImages; isMirrored: boolean };

/** Paints the fin in the colours of the operating airline. `record` is a live aircraft or a row of the schedule. */
export function applyTailLivery(model: Object3D, record: object): void {
  const profile: AircraftProfile | undefined = model.userData['profile'];
  const fin = model.getObjectByName('Airline vertical tail') as
    | Mesh<BufferGeometry, MeshStandardMaterial[]>
    | undefined;
  const hasCamouflage = profile !== undefined && isMilitary(profile);
  if (hasCamouflage || !fin) return;
  const brand = airlineBrandFor(record, { operator: true });
  const livery = tailLiveryOf(brand);
  const key = liveryKeyOf(brand, livery);
  const isPaintedAlready = fin.userData['airlineBrand'] === key;
  if (isPaintedAlready) return;
  fin.userData['airlineBrand'] = key;
  paintFin(fin, livery);
}

function tailLiveryOf(brand: AirlineBrand | null): TailLivery {
  const colour = HEX_COLOUR.test(brand?.tail_colour ?? '') ? brand!.tail_colour! : NEUTRAL_COLOUR;
  return { colour, images: tailImagesOf(brand), isMirrored: tailMirrors(brand) };
}

const liveryKeyOf = (brand: AirlineBrand | null, { colour, images, isMirrored }: TailLivery): string =>
  `${brand?.iata ?? 'unknown'}:${colour}:${JSON.stringify(images)}:${LIVERY_VERSION}:${isMirrored}`;

function paintFin(fin: Mesh<BufferGeometry, MeshStandardMaterial[]>, { colour, images, isMirrored }: TailLivery): void {
  const { left, right, leftPrepared: isLeftCutToFin, rightPrepared: isRightCutToFin } = images;
  fin.userData['monochrome'] = !left && !right;
  projectTailUvs(fin, isMirrored);
  const { min, max } = finFaceBounds(fin.geometry);
  const aspect = (max.x - min.x) / (max.y - min.y);
  const textureOf = (image: string | null, isCutToFinShape: boolean) =>
    image ? tailTexture(image, colour, isCutToFinShape, aspect) : null;
  const artworks = [textureOf(left, isLeftCutToFin), textureOf(right, isRightCutToFin)];
  for (const [face, material] of fin.material.entries()) paintFinFace(material, artworks[face] ?? null, colour);
}

/** Shows an artwork on a face of the fin, or a plain colour if there is none. */
function paintFinFace(material: MeshStandardMaterial, artwork: Texture | null, colour: string): void {
  const hadArtwork = material.map !== null;
  if (hadArtwork !== (artwork !== null)) material.needsUpdate = true;
  setFinTexture(material, artwork);
  material.color.set(artwork ? '#ffffff' : colour);
  material.emissive.copy(material.color);
  material.emissiveIntensity = 0; // `updateAircraftLights` raises it at night
  useSharedShader(material);
}

/** Removes any change to the material's shader, so that all fins can share one shader program. */
function useSharedShader(material: Material): void {
  material.onBeforeCompile = Material.prototype.onBeforeCompile;
  material.customProgramCacheKey = shaderProgramKey;
}

/**
 * The materials that use each artwork. When the last one is gone, the texture is removed from graphics memory. three.js
 * uploads it again when needed.
 */
const materialsByTexture = new WeakMap<Texture, Set<Material>>();

function setFinTexture(material: MeshStandardMaterial, texture: Texture | null): void {
  releaseFinTexture({ target: material });
  material.map = texture;
  material.emissiveMap = texture;
  if (!texture) return;
  if (!materialsByTexture.has(texture)) materialsByTexture.set(texture, new Set());
  materialsByTexture.get(texture)!.add(material);
  material.addEventListener('dispose', releaseFinTexture);
}

function releaseFinTexture({ target }: { target: MeshStandardMaterial }): void {
  const users = target.map && materialsByTexture.get(target.map);
  if (users?.delete(target) && users.size === 0) target.map!.dispose();
}

/**
 * Returns whether the right side of the fin shows a mirror image of the left side. If not, text in the artwork is
 * readable on both sides.
 */
function tailMirrors(brand: AirlineBrand | null): boolean {
  return brand?.tail_mirror !== false;
}

function tailImagesOf(brand: AirlineBrand | null): TailImages {
  const left = leftArtworkOf(brand);
  const isLeftCutToFin = brand?.tail_prepared === true;
  const ownRight = rightArtworkOf(brand);
  const isRightCutToFin = ownRight ? brand?.tail_right_prepared === true : isLeftCutToFin;
  return { left, right: ownRight ?? left, leftPrepared: isLeftCutToFin, rightPrepared: isRightCutToFin };
}

function leftArtworkOf(brand: AirlineBrand | null): string | null {
  if (brand?.livery_mode !== 'image' || brand.actual_tail !== true) return null;
  return brand.paint || brand.tail || null;
}

/** Returns the artwork that is made for the right side. Most airlines have none, and use that of the left side. */
function rightArtworkOf(brand: AirlineBrand | null): string | null {
  if (brand?.livery_mode !== 'image' || tailMirrors(brand)) return null;
  return brand.tail_right || null;
}

/** Maps the artwork to both faces of the fin, in a copy of its geometry. */
function projectTailUvs(fin: Mesh<BufferGeometry>, isMirrored: boolean): void {
  const projectionKey = `${PROJECTION_VERSION}-${isMirrored ? 'mirror' : 'readable'}`;
  const source = fin.geometry;
  if (source.userData['tailProjection'] === projectionKey) return;
  fin.geometry = source.clone();
  fin.geometry.userData = { ...source.userData, tailProjection: projectionKey };
  writeFaceUvs(fin.geometry, isMirrored);
  source.dispose();
}

/**
 * Puts the artwork's left edge at the front of the fin. On a right face that is not mirrored, the left edge is at the
 * rear, so that text stays readable.
 */
function writeFaceUvs(geometry: BufferGeometry, isMirrored: boolean): void {
  const { min, max } = finFaceBounds(geometry);
  const length = max.x - min.x || 1;
  const height = max.y - min.y || 1;
  const { position } = geometry.attributes;
  const uv = geometry.attributes['uv'] ?? new BufferAttribute(new Float32Array(2 * position.count), 2);
  for (const { start, count, materialIndex } of geometry.groups) {
    if (materialIndex !== LEFT && materialIndex !== RIGHT) continue;
    const beginsAtRear = materialIndex === RIGHT && !isMirrored;
    for (let i = start; i < start + count; i++) {
      const vertex = geometry.index?.getX(i) ?? i;
      const shareFromFront = (max.x - position.getX(vertex)) / length;
      const heightShare = (position.getY(vertex) - min.y) / height;
      uv.setXY(vertex, beginsAtRear ? 1 - shareFromFront : shareFromFront, heightShare);
    }
  }
  geometry.setAttribute('uv', uv);
}

/** Returns the bounds of the fin's side faces, without the dorsal fin, which shows no artwork. */
function finFaceBounds({ attributes, index, groups }: BufferGeometry): Box3 {
  const bounds = new Box3();
  const corner = new Vector3();
  for (const { start, count, materialIndex } of groups) {
    if (materialIndex !== LEFT && materialIndex !== RIGHT) continue;
    for (let i = start; i < start + count; i++) {
      bounds.expandByPoint(corner.fromBufferAttribute(attributes['position'] as BufferAttribute, index?.getX(i) ?? i));
    }
  }
  return bounds;
}
