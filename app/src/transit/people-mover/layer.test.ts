// @vitest-environment happy-dom
import { PerspectiveCamera, Scene, Vector3 } from 'three';
import { expect, test } from 'vitest';
import { openTestSelection } from '../../scene/selection/entity-selection.fixture';
import { createTestSound } from '../kit/sound/sound.fixture';
import { closeCard, find, openAirportPage, textOf } from '../page.fixture';
import { createApmAnnouncer } from './announcer';
import { createApmLayer } from './layer';

/**
 * Opens the layer on a simulated page at a given Taipei time. Time stands still until `pass` moves
 * it on.
 */
function open(time: string) {
  openAirportPage('RCTP');
  let now = Date.parse(`2026-12-23T${time}+08:00`);
  const sound = createTestSound();
  const announcer = createApmAnnouncer(sound.surroundings);
  const layer = createApmLayer({
    scene: new Scene(),
    camera: new PerspectiveCamera(),
    moveCamera() {},
    onClose: closeCard,
    // The layer and the selection need each other. This closure may refer to `selection` before
    // its declaration, because it runs only after a later click or selection.
    selectEntity: (kind, id) => selection.selectEntity(kind, id),
    announcementAudio: announcer,
    clock: () => now,
    stopwatch: () => now,
  });
  const selection = openTestSelection(layer.entitySources);
  // Goes second by second, because a clip starts only within 4 seconds of its due time. One large
  // jump would skip announcements.
  function pass(seconds: number): void {
    for (let i = 0; i < seconds; i++) {
      now += 1000;
      layer.update();
      selection.update(now);
    }
  }
  /** Index of the stop at which each train stands. */
  const places = () =>
    [...layer.trains.values()].map(
      ({ position }) =>
        [...layer.stations.values()].find(({ point }) => position.distanceTo(new Vector3(...point)) < 2.3)?.id,
    );
  return { layer, selection, sound, announcer, pass, places };
}

test('the two trains run half a cycle apart, and pitch on the descent', () => {
  const { layer, pass, places } = open('05:00:00');
  const north = layer.trains.get('APM-N')!;
  expect([places(), north.position.y]).toEqual([['APM-A', 'APM-C'], 11]);
  // Trains stand for 25 seconds and then run for 95, so after 90 seconds both are under way, and
  // after 120 they have reached the opposite stops.
  pass(90);
  expect(places()).toEqual([undefined, undefined]);
  expect(north.children[0].rotation.z).toBeLessThan(-0.04);
  pass(30);
  expect([places(), north.position.y]).toEqual([['APM-D', 'APM-B'], 0.7]);
});

test('trains are parked at night, and run for a minute in the preview', () => {
  const { pass, places } = open('02:00:00');
  // Longer than the stop of 25 seconds, so a train in service would have left by now.
  pass(30);
  expect(places()).toEqual(['APM-A', 'APM-C']);
  find('#apm-preview').click();
  pass(59);
  // The status names the full length of the preview and does not count down, so it still says 60
  // seconds after 59.
  expect([places(), textOf('#apm-status')]).toEqual([[undefined, undefined], '日間運行預覽 · 60 秒後返回當地時段']);
  pass(1);
  expect([places(), textOf('#apm-status')]).toEqual([['APM-A', 'APM-C'], '00:00–05:00 月台呼叫服務 · 列車泊靠示意']);
});

test('stops and trains of a hidden layer cannot be selected', () => {
  const { selection } = open('10:00:00');
  const choices = [
    ['apmStation', 'APM-A'],
    ['apm', 'APM-N'],
  ] as const;
  const chooseEach = () =>
    choices.map(([kind, id]) => {
      // Without this, a refused selection would leave the previous one in place and look like a
      // success.
      selection.clearSelection();
      selection.selectEntity(kind, id);
      return selection.session.selection?.id;
    });
  expect(chooseEach()).toEqual(['APM-A', 'APM-N']);
  find('#apm-visible').click();
  expect(chooseEach()).toEqual([undefined, undefined]);
});

test.each([
  [
    '[data-apm-train="APM-N"]',
    ['departure-t2', 'approach-t2', 'arrived-t2', 'departure-t1', 'approach-t1', 'arrived-t1'],
  ],
  ['[data-apm-station="APM-A"]', ['departure-t2', 'approach-t1', 'arrived-t1']],
])('%s plays its announcements once a cycle, after the retry button has allowed sound', async (row, clips) => {
  // Ten seconds into a cycle, it is too late for the clip `arrived-t1`, due at 0. It is therefore
  // expected last, when the next cycle starts.
  const { sound, announcer, pass } = open('10:00:10');
  sound.allowed = false;
  find(row).click();
  await announcer.ready;
  expect(sound.settings.state.metroBlocked).toBe(true);
  sound.allowed = true;
  sound.settings.resumeMetro();
  // `ready` is a getter, so it is read again to wait for the loading after the retry.
  await announcer.ready;
  pass(240);
  // The exact list also shows that no clip is repeated, although `update` runs several times while
  // each one is due.
  expect(sound.started).toEqual(clips);
  expect(textOf('#apm-voice-status')).toBe(
    '廣播中 · 列車已到第一航廈，請下車。 Terminal 1. All passengers please alight here.',
  );
});
