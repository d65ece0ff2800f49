import { type CityLightingInput, type CityLightingState, computeCityLighting } from '../blocks/lights/city-lighting';

/** The light of a moment, as everything that is lit reads it. */
export type SceneLight = CityLightingState & {
  /** What knows only on and off is on. */
  night: boolean;
};
export type SceneLightInput = CityLightingInput & Partial<Pick<SceneLight, 'night'>>;

/** All that is lit in a scene. */
export type SceneLights = {
  /** `follow` is told the present light at once, and every later one. */
  add(follow: (light: SceneLight) => void): void;
};

/** The sun's altitude where nobody asks for the real one. */
export const PREVIEW_ALTITUDE_DEG = { day: 48, night: -18 };

export type SceneLighting = {
  /** Whoever adds something that is lit adds it here, too. */
  lights: SceneLights;
  /** Shows another light; it is day until then. */
  setCityLightingState(input: SceneLightInput): void;
  /** Deep night or high day, for whoever has no sun and no weather. */
  night(on: boolean): void;
};

export function createSceneLights(): SceneLighting {
  const followers: ((light: SceneLight) => void)[] = [];
  let present = lightOf(previewOf(false));
  const lights: SceneLights = {
    add(follow) {
      followers.push(follow);
      follow(present);
    },
  };
  function setCityLightingState(input: SceneLightInput): void {
    present = lightOf(input);
    for (const follow of followers) follow(present);
  }
  return { lights, setCityLightingState, night: (on) => setCityLightingState(previewOf(on)) };
}

const previewOf = (night: boolean): SceneLightInput => ({
  altitude: PREVIEW_ALTITUDE_DEG[night ? 'night' : 'day'],
  preview: true,
});

function lightOf(input: SceneLightInput): SceneLight {
  const { enabled = true, altitude = PREVIEW_ALTITUDE_DEG.day, night = enabled && altitude < 0 } = input;
  return { ...computeCityLighting(input), night };
}
