/*
 * Checks that the source links of Taoyuan's scene credit the announcements' speech synthesiser and
 * say that playback follows the modelled timetable.
 */
import { expect, test } from 'vitest';
import { SCENE_CAPABILITIES } from '../../airports/facts';
import { sceneSourceLinks } from '../../scene/panels/source-links';
import type { SceneInputs } from '../../scene/start/scene-inputs';

test("Taoyuan's sources name the synthesiser of the announcements", () => {
  const inputs = { capabilities: SCENE_CAPABILITIES.RCTP, data: { sources: [] }, busNetwork: { sources: [] } };
  const sound = sceneSourceLinks(inputs as unknown as SceneInputs, undefined, undefined).find(({ title }) =>
    title.includes('廣播'),
  );
  // Without a matching link, the text is "undefined undefined", which fails the pattern.
  expect(`${sound?.title} ${sound?.date}`).toMatch(/eSpeak NG.*依模型行程播放/);
});
