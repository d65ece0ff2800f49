import { type CityLightingInput, type CityLightingState, computeCityLighting } from '../blocks/lights/city-lighting';

/** Brightness of the sky and of all kinds of lamps at the moment. */
export type SceneLight = CityLightingState & {
  /** For lamps that are only on or off: whether they are on. */
  night: boolean;
};
export type SceneLightInput = CityLightingInput & Partial<Pick<SceneLight, 'night'>>;

/** Calls functions whenever the light changes. Lamps, windows and materials follow it in this way. */
export type SceneLights = {
  /** Calls the function at once with the present light, and again whenever it changes. */
  add(onChange: (light: SceneLight) => void): void;
};

/** Altitude of the sun in previews, which ignore its real one. */
export const PREVIEW_ALTITUDE_DEG = { day: 48, night: -18 };

export type SceneLighting = {
  /** For everything that shines or changes colour at night. The functions that build the scene add it here. */
  lights: SceneLights;
  /** Changes the light. Until the first call it is day. */
  setCityLightingState(input: SceneLightInput): void;
  /** Switches between deep night and midday, for pages without a sun and weather. */
  night(on: boolean): void;
};

/** Creates the state of a scene's light. Lamps, windows and materials listen to it and change with it. */
export function createSceneLights(): SceneLighting {
  const listeners: ((light: SceneLight) => void)[] = [];
  let currentLight = computeLight(createPreviewInput('day'));
  function addListener(onChange: (light: SceneLight) => void): void {
    listeners.push(onChange);
    onChange(currentLight);
  }
  function setCityLightingState(input: SceneLightInput): void {
    currentLight = computeLight(input);
    for (const onChange of listeners) onChange(currentLight);
  }
  const previewNight = (on: boolean) => setCityLightingState(createPreviewInput(on ? 'night' : 'day'));
  return { lights: { add: addListener }, setCityLightingState, night: previewNight };
}

const createPreviewInput = (half: keyof typeof PREVIEW_ALTITUDE_DEG): SceneLightInput => ({
  altitude: PREVIEW_ALTITUDE_DEG[half],
  preview: true,
});

function computeLight(input: SceneLightInput): SceneLight {
  const { enabled = true, altitude = PREVIEW_ALTITUDE_DEG.day, night = enabled && altitude < 0 } = input;
  return { ...computeCityLighting(input), night };
}
