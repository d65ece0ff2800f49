import type { KaohsiungStandLayout } from '../../ground/kaohsiung/layout/stand-layout';
import type { Airport, AirportFiles } from '../../scene/contracts/airport';
import { addBuildingCount } from '../../scene/panels/count-in-text';

/**
 * The first view shows this point as well as the buildings. That leaves a margin, so that a phone's tool bar doesn't
 * cover the international terminal. Chosen by eye, beyond the runway.
 */
const FRAMING_POINT = [-2802, 0, -318] as const;

const LABELLED_KINDS = ['terminal', 'concourse', 'tower'];

export type KaohsiungInputs = {
  kaohsiung: Awaited<ReturnType<typeof loadModules>> & {
    files: Awaited<ReturnType<typeof loadCity>> | undefined;
    /** Set as soon as the model is built. */
    standLayout?: KaohsiungStandLayout;
  };
};

export const airport: Airport<KaohsiungInputs> = {
  async loadInputs(files) {
    const [modules, city] = await Promise.all([loadModules(), files.loadOptional(loadCity(files))]);
    return { kaohsiung: { ...modules, files: city } };
  },
  mergeInputs(inputs) {
    const { files, expandKaohsiungMetroData } = inputs.kaohsiung;
    if (!files) return;
    inputs.metroData = expandKaohsiungMetroData(inputs.metroData, files.city);
    inputs.metroData['timetable'] = files.timetable;
  },
  async loadModelBuild({ data, metroData }) {
    const { buildKaohsiungInSlices } = await import('./build-kaohsiung');
    return buildKaohsiungInSlices(data, { metroEntrances: metroData.entrances });
  },
  *addSurroundingsInSlices(model, { data, kaohsiung }) {
    // The stand layout must be created before the meshes are merged. The bounding box of a merged mesh would also cover
    // the aprons between its buildings.
    kaohsiung.standLayout = yield* kaohsiung.createKaohsiungStandLayoutInSlices(data, model);
    yield* kaohsiung.mergeKaohsiungMeshesInSlices(model);
    yield* kaohsiung.attachKaohsiungSurroundingsInSlices(model, data);
    if (!kaohsiung.files) return;
    const { city, elevation, horizon } = kaohsiung.files;
    yield* kaohsiung.attachKaohsiungCityInSlices(model, data, city, elevation, horizon);
  },
  addLamps(model, { data, kaohsiung }) {
    kaohsiung.addKaohsiungAirportLighting(model, data);
  },
  framingPoints: () => [[...FRAMING_POINT]],
  labels: {
    labelledBuildings: (features) => features.filter(({ kind }) => LABELLED_KINDS.includes(kind)).map(({ id }) => id),
    railStationClass: 'metro-train metro-station',
  },
  modelTexts: {
    bridgeNoun: '筆空橋來源路徑',
    note: '國內與國際航廈、封閉聯通橋及支撐依照片與公開輪廓重建；尺寸、立面細節及地下深度仍為估計。東側立體停車場為施工示意，非即時施工進度或已完工外觀。實際登機門與停機位配對未確認。',
    describeSurroundings({ statistics, introduction }, { model: { surroundings, city }, kaohsiung }) {
      addBuildingCount(statistics, (surroundings?.buildingCount ?? 0) + (city?.buildingCount ?? 0));
      const notes = ` ${kaohsiung.kaohsiungSurroundingNote}${city ? ` ${kaohsiung.kaohsiungCityNote}` : ''}`;
      for (const paragraph of [statistics, introduction]) paragraph.append(notes);
    },
  },
};

async function loadModules() {
  const [meshMerging, surroundings, lighting, city, { expandKaohsiungMetroData }, stands] = await Promise.all([
    import('./draw-together'),
    import('./surroundings/surroundings'),
    import('./airport-lighting'),
    import('./city/city'),
    import('../../transit/kaohsiung-metro/rail-data'),
    import('../../ground/kaohsiung/layout/stand-layout'),
  ]);
  return { ...meshMerging, ...surroundings, ...lighting, ...city, ...stands, expandKaohsiungMetroData };
}

/** The city, its elevation and the horizon are all required: if one of them is missing, the city is not built. */
async function loadCity({ load, loadOptional }: AirportFiles) {
  const [{ checkKaohsiungCityFiles }, city, elevation, horizon, timetable, groundCycle] = await Promise.all([
    import('./city/files'),
    load('/static/data/kaohsiung-city.json'),
    load('/static/data/kaohsiung-city-elevation.json'),
    load('/static/data/kaohsiung-horizon.json'),
    loadOptional(load('/static/data/kaohsiung-timetable.json')),
    load('/static/data/kaohsiung-ground-cycle.json').catch((cause) => {
      console.warn('No ground service cycle', cause);
      return undefined;
    }),
  ]);
  return { ...checkKaohsiungCityFiles(city, elevation, horizon), timetable, groundCycle };
}
