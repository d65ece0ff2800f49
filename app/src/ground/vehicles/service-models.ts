import { CylinderGeometry, Group, Mesh, type Object3D, Vector3 } from 'three';
import { registerVisualLod } from '../../aircraft/visual-lod';
import type { PlanPoint } from '../../core/plan';
import { useBundledGeometry } from '../../runtime/packages/vehicle-geometry';
import { createApronBusModel } from '../../transit/buses/apron-bus';
import { giveBeaconsOwnMaterials } from './beacons';
import { buildCrewFigure } from './crew-figure';
import type { ServiceModelName } from './kinds';
import { SERVICE_MATERIALS } from './materials';
import { createPatrolCarModel } from './patrol-car-model';
import { buildBaggageTrain, buildFuelTruck, buildTug } from './vehicle-shapes';

/** Functions that add the shapes of a vehicle to its empty model. */
const ADD_SHAPES: Partial<Record<ServiceModelName, (model: Group) => void>> = {
  牽引車: buildTug,
  燃油車: buildFuelTruck,
  行李拖車: buildBaggageTrain,
  // There is no function for the stairs "登機梯", because they are never drawn. Their empty model only keeps a place
  // beside the aircraft free.
};
const EXTENT_M: Partial<Record<ServiceModelName, number>> = { 行李拖車: 15, 引導人員: 1.8 };
const USUAL_EXTENT_M = 9;

const templates = new Map<ServiceModelName, Object3D>();

/**
 * Creates the model of a vehicle or person. It faces +x. Models with the same name share their geometry and materials.
 */
export function createServiceModel(name: ServiceModelName): Object3D {
  const model = copyServiceModel(templates.get(name) ?? addTemplate(name));
  // Each cart needs its own simplified model for large distances, because the carts turn independently.
  for (const part of model.children) {
    if (part.userData.baggageCart === undefined) continue;
    registerVisualLod(part, { kind: 'service', key: '行李車節', extent: USUAL_EXTENT_M });
  }
  return registerVisualLod(model, { kind: 'service', key: name, extent: EXTENT_M[name] ?? USUAL_EXTENT_M });
}

function addTemplate(name: ServiceModelName): Object3D {
  const template = buildServiceTemplate(name);
  templates.set(name, template);
  return template;
}

/** Builds a model from its parts. Also called by the script that writes the vehicle models to files. */
export function buildServiceTemplate(name: ServiceModelName): Object3D {
  const geometryKey = `ground:${name}`;
  if (name === '機坪接駁車') return createApronBusModel();
  if (name === '巡場引導車') return useBundledGeometry(createPatrolCarModel(), geometryKey);
  const model = new Group();
  model.name = `${name} · 班表推估`;
  if (name === '引導人員') return buildCrewTemplate(model, geometryKey);
  ADD_SHAPES[name]?.(model);
  return useBundledGeometry(model, geometryKey);
}

/**
 * Builds the marshaller: the detailed figure on a page, and a simplified one in the script that writes the vehicle
 * models to files.
 */
function buildCrewTemplate(figure: Group, geometryKey: string): Object3D {
  if (!isExportingModels()) return buildCrewFigure(figure, 'detailed');
  const figureToExport = buildCrewFigure(figure, 'simplified');
  return useBundledGeometry(figureToExport, geometryKey); // hands the geometry to the script
}

/**
 * Whether this code runs in the script that writes the vehicle models to files. Only that script sets this variable.
 */
const isExportingModels = (): boolean => globalThis.airportVehicleAssetCapture !== undefined;

/** Copies a model in full detail. The beacons of the copy have their own materials, so that they fade independently. */
export function copyServiceModel(source: Object3D): Object3D {
  const copy = source.clone();
  giveBeaconsOwnMaterials(copy, source);
  for (const proxy of copy.getObjectsByProperty('name', 'Distance simplified model')) proxy.removeFromParent();
  for (const detail of copy.getObjectsByProperty('name', 'Full detail')) detail.visible = true;
  return copy;
}

// ── The tow bar ──

const BAR_HEIGHT_M = 0.55;
const barShape = new CylinderGeometry(0.075, 0.075, 1, 8);
const UP = new Vector3(0, 1, 0);
const towDirection = new Vector3();

export const createTowBar = (): Mesh => new Mesh(barShape, SERVICE_MATERIALS.metal);

/**
 * Places a tow bar between the nose gear and the tug. `hitchAheadM` is the position of the hitch, in metres ahead of
 * the tug's middle. It is negative if the tug faces away from the aircraft.
 */
export function placeTowBar(bar: Object3D, nose: PlanPoint, tug: Object3D, hitchAheadM = -2.2): void {
  const hitchX = tug.position.x + Math.cos(tug.rotation.y) * hitchAheadM;
  const hitchZ = tug.position.z - Math.sin(tug.rotation.y) * hitchAheadM;
  bar.position.set((hitchX + nose[0]) / 2, BAR_HEIGHT_M, (hitchZ + nose[1]) / 2);
  towDirection.set(hitchX - nose[0], 0, hitchZ - nose[1]);
  const length = towDirection.length();
  bar.scale.y = length;
  if (length > 1e-6) bar.quaternion.setFromUnitVectors(UP, towDirection.divideScalar(length));
}
