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
  show(input: SceneLightInput): void;
};

/** The sun's altitude where nobody asks for the real one. */
export const PREVIEW_ALTITUDE_DEG = { day: 48, night: -18 };

/** It is day until someone shows another light. `night` switches between deep night and high day. */
export function createSceneLights(): { lights: SceneLights; night(on: boolean): void } {
  const followers: ((light: SceneLight) => void)[] = [];
  let present = lightOf(previewOf(false));
  const lights: SceneLights = {
    add(follow) {
      followers.push(follow);
      follow(present);
    },
    show(input) {
      present = lightOf(input);
      for (const follow of followers) follow(present);
    },
  };
  return { lights, night: (on) => lights.show(previewOf(on)) };
}

const previewOf = (night: boolean): SceneLightInput => ({
  altitude: PREVIEW_ALTITUDE_DEG[night ? 'night' : 'day'],
  preview: true,
});

function lightOf(input: SceneLightInput): SceneLight {
  const { enabled = true, altitude = PREVIEW_ALTITUDE_DEG.day, night = enabled && altitude < 0 } = input;
  return { ...computeCityLighting(input), night };
}
