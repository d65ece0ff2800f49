import { airportSteps } from './airports/airports-step';
import { groundCycleStep } from './airports/kaohsiung/ground-cycle-step';
import { standSteps } from './airports/stands-step';
import { busStep } from './bus/bus-step';
import { homeMapStep } from './home-map/home-map-step';
import { kaohsiungCityStep } from './kaohsiung-city/city-step';
import type { DataStep } from './lib/steps';
import { modelExportStep } from './models/model-export-step';
import { offlineNetworkStep } from './rail/offline-network';
import { railStep } from './rail/rail-step';
import { soundsStep } from './sounds/sounds-step';
import { streetsStep } from './streets/streets-step';
import { airportFilesStep } from './surroundings/airport-files-step';
import { taichungSurroundingsStep } from './surroundings/taichung/step';
import { taoyuanSurroundingsStep } from './surroundings/taoyuan-step';
import { taipeiLandmarksStep } from './taipei/taipei-step';
import { vehiclesStep } from './vehicles/vehicles-step';

/**
 * All steps, each after those whose files it reads, and otherwise the longest first, so that none is left to run alone
 * at the end.
 */
export const steps: readonly DataStep[] = [
  ...airportSteps,
  kaohsiungCityStep,
  taoyuanSurroundingsStep,
  taichungSurroundingsStep,
  soundsStep,
  vehiclesStep,
  streetsStep,
  railStep,
  homeMapStep,
  airportFilesStep,
  taipeiLandmarksStep,
  offlineNetworkStep,
  busStep,
  ...standSteps,
  modelExportStep,
  groundCycleStep,
];
