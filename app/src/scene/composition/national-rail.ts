/*
 * Builds the railway model, puts it into the scene and connects it to the page: visibility switch,
 * station boards, search, map labels and selection. The stations are registered once, after the
 * model is complete. Trains come and go, so their labels are tied to the models that the trains
 * use, and a check in every frame notices changes of service or visibility. That check runs as
 * part of the `tick` of the train labels.
 */
import { Vector3 } from 'three';
import { escapeHtml } from '../../core/text';
import type { NationalRailModel } from '../../transit/national-rail/layer';
import type { NationalRailStation } from '../../transit/national-rail/rail-data';
import { stationMapLink } from '../../transit/national-rail/station-link';
import type { NationalTrain } from '../../transit/national-rail/trains/train-pool';
import { finishInSlices } from '../blocks/geometry/sliced-build';
import type { SceneFeature } from '../contracts/scene-data';
import { terrainHeightAt } from '../contracts/scene-model';
import type { SceneContext } from '../start/scene-context';
import type { NationalRailInputs } from '../start/scene-inputs';
import { createTerrainHeightLookup } from './attachments';

const LABEL_HEIGHT_M = 22;
const STATION_VIEW_DISTANCE_M = 520;

/** Adds railways with their stations and trains. Does nothing at airports without railway data. */
export async function addNationalRail(context: SceneContext, inputs: NationalRailInputs | undefined): Promise<void> {
  const { airport, model, scene, camera, controls, layers, session, entitySources, requestLabelUpdate } = context;
  if (!inputs) return;
  const { buildNationalRailInSlices, openNationalRailBoard, bindNationalTrainLabels, nearbyHighSpeedStation, data } =
    inputs;
  // The rest of the function waits for this, so `layers.nationalRail` stays unset while the model
  // is being built.
  const rail = await finishInSlices(buildNationalRailInSlices(data, createTerrainHeightLookup(model)));
  layers.nationalRail = rail;
  scene.add(rail.root);
  entitySources.unshift(...rail.entitySources);
  // The railway may be finished after night has begun, so it takes over the present state here.
  // Without an environment layer it starts in its day state.
  rail.setNight(layers.environment?.isNight() ?? false);

  context.openStationBoard = (station) => {
    const container = document.createElement('div');
    document.getElementById('detail')?.append(container);
    const controller = openNationalRailBoard(container, airport, station, rail);
    session.railBoard = { container, id: station.id, controller };
  };
  bindVisibilitySwitch(context, rail);
  // Has to follow the assignment of the railway's model, whose `stations` supply the object and
  // the name of each station.
  for (const station of data.stations) addStation(context, rail, station);
  const labels = bindNationalTrainLabels(
    airport,
    rail,
    (train) => createTrainLabel(context, train),
    requestLabelUpdate,
    { audibleStation: () => nearbyHighSpeedStation(rail, controls.target, camera.position) },
  );
  const syncNationalRailSelection = createTrainChangeHandler(context, rail);
  layers.trainLabels = {
    ...labels,
    // Replaces the `tick` that the spread has just copied. The labels are updated first, then
    // changes of the trains are passed on.
    tick(now) {
      labels.tick(now);
      syncNationalRailSelection();
    },
  };
}

/**
 * Returns a function that must be called in every frame. When a train has appeared or disappeared, it refreshes an open
 * search and all labels.
 */
function createTrainChangeHandler({ layers, requestLabelUpdate }: SceneContext, rail: NationalRailModel): () => void {
  // Undefined at first, so the first frame normally counts as a change and brings search and
  // labels up to date.
  let lastRevision: number | undefined;
  let wasVisible = false;
  return () => {
    // Compares two values instead of the list of trains, which keeps the check cheap in frames
    // where nothing has changed. Hiding the railway counts too, although its revision may stay the
    // same.
    const hasChanged = rail.serviceRevision !== lastRevision || rail.root.visible !== wasVisible;
    if (!hasChanged) return;
    lastRevision = rail.serviceRevision;
    wasVisible = rail.root.visible;
    layers.searchDialog?.refresh();
    requestLabelUpdate();
  };
}

function bindVisibilitySwitch({ selection, requestLabelUpdate }: SceneContext, rail: NationalRailModel): void {
  const checkbox = document.querySelector<HTMLInputElement>('input#national-rail-visible');
  if (!checkbox) return;
  const row = checkbox.closest('label');
  // The row is revealed only here, so an airport without railway data never shows a switch that
  // has no effect.
  if (row) row.hidden = false;
  const applyVisibility = () => {
    rail.root.visible = checkbox.checked;
    if (!checkbox.checked) selection.closeNationalRailBoard();
    requestLabelUpdate();
  };
  checkbox.addEventListener('change', applyVisibility);
  // Applies the initial state of the checkbox, because no `change` event is sent for it. Otherwise
  // a box that starts unchecked would leave the railway visible until the first click.
  applyVisibility();
}

function addStation(context: SceneContext, rail: NationalRailModel, station: NationalRailStation): void {
  const { model, featureIndex, searchItems, selection, airportDefinition } = context;
  const { id, system, point } = station;
  const object = rail.stations.get(id);
  // A station without an object in the model is left out entirely: no feature, search entry or
  // label.
  if (!object) return;
  const [x, z] = point;
  const { name } = object;
  // An underground station would put the camera's focus and the label below the ground. With the
  // object at -15 and the terrain at 8, the height is 8 and the label floats at 30.
  const height = Math.max(object.position.y, terrainHeightAt(model, x, z));
  const feature: SceneFeature = {
    id,
    name,
    rail_system: system,
    kind: 'place',
    center: point,
    focus_height: height,
    focus_distance: STATION_VIEW_DISTANCE_M,
    accuracy: '站位及軌道依 OpenStreetMap，地下段以透視顯示。',
    source_url: stationMapLink(station),
  };
  // The same id links the feature, the object, the search entry and the label, so all of them must
  // use it unchanged.
  featureIndex.set(id, feature);
  model.features.set(id, object);
  model.selectables.push(object);
  searchItems.push({
    id,
    title: name,
    code: system,
    keywords: `鐵路 車站 ${name}`,
    type: 'feature',
  });
  const labelPosition = new Vector3(x, height + LABEL_HEIGHT_M, z);
  selection.addMapLabel(id, escapeHtml(name), system, labelPosition, airportDefinition.labels.railStationClass);
}

const getRailSystem = ({ model }: NationalTrain) => (model === '700T' ? 'THSR' : 'TRA');

/** Creates the label of a running train. */
function createTrainLabel({ mapLabels, entitySelection }: SceneContext, train: NationalTrain): HTMLElement {
  const type = getRailSystem(train);
  const element = document.createElement('button');
  element.type = 'button';
  element.className = `map-label metro-train ${type}`;
  element.setAttribute('data-national-rail-train', '');
  element.hidden = true;
  // Reads the key at the moment of the click, so the button selects the train that uses the model
  // then, not the one it was created for.
  const selectNationalTrain = () => entitySelection.selectEntity('nationalTrain', train.serviceKey);
  element.addEventListener('click', selectNationalTrain);
  document.getElementById('labels')?.append(element);
  mapLabels.push({
    // a getter, because the label stays when another train takes over the same 3D model
    get id() {
      return train.serviceKey || '';
    },
    type,
    element,
    position: train.labelPosition,
    train: true,
  });
  return element;
}
