/*
 * Checks how several clients share one set of system media controls, and how the POV state reports
 * its changes. A fake session stores the action handlers, so a test presses a system button by
 * calling the stored handler. The clients' callbacks append to `calls`, which takeCalls() reads
 * and empties.
 */
import { beforeEach, expect, test, vi } from 'vitest';

/**
 * Null stands for a handler that a client has removed.
 */
type Handlers = Record<string, (() => void) | null>;

let audio: typeof import('./media-session');
let session: { metadata: { title: string } | null; playbackState: string };
let handlers: Handlers;
let calls: string[];

beforeEach(async () => {
  vi.resetModules(); // the registry of clients is module state
  audio = await import('./media-session');
  handlers = {};
  calls = [];
  session = {
    metadata: null,
    playbackState: 'none',
    ...{ setActionHandler: (action: string, handler: () => void) => Object.assign(handlers, { [action]: handler }) },
  };
});

function create(title: string, priority: number) {
  return audio.createMediaSessionClient({
    navigator: { mediaSession: session as never }, // without setPositionState, as in some browsers
    Metadata: class {
      constructor(texts: object) {
        Object.assign(this, texts);
      }
    } as never,
    title,
    priority,
    onPlay: () => calls.push(`play ${title}`),
    onPause: () => calls.push(`pause ${title}`),
  });
}
/**
 * Empties the list as it returns it, so each expectation sees only the calls since the previous
 * one.
 */
const takeCalls = () => calls.splice(0);

test('the controls go to the highest priority, then to the latest client, even while only others play', () => {
  const [tower, train, platform] = [create('tower', 4), create('train', 2), create('platform', 2)];
  expect(audio.hasMediaSessionOwner()).toBe(false);
  train.update(true);
  platform.update(true);
  expect(session.metadata?.title).toBe('platform');
  // Releasing and updating again registers the train anew: its order goes from 1 to 3, ahead of
  // the platform's 2.
  train.release();
  train.update(true);
  expect(session.metadata?.title).toBe('train');
  // A client that does not own the controls only stores its new title, which appears further down
  // once it becomes the owner.
  platform.setMetadata('next stop', null);
  expect(session.metadata?.title).toBe('train');

  // The tower takes the controls through its priority although it is paused. The state still says
  // 'playing', because the train and the platform play.
  tower.update(false);
  expect([session.metadata?.title, session.playbackState]).toEqual(['tower', 'playing']);
  train.update(false);
  platform.update(false);
  expect(session.playbackState).toBe('paused');
  tower.release();
  train.release();
  expect(session.metadata).toMatchObject({ title: 'next stop', artist: 'Quillbay' });
  platform.release();
  expect([session.metadata, session.playbackState, handlers['play']]).toEqual([null, 'none', null]);
});

test("the system's play button resumes exactly the clients that its pause button has stopped", () => {
  const [call, train, hall] = [create('call', 3), create('train', 2), create('hall', 1)];
  // Updating the train first shows that the pause calls follow the order of registration, not the
  // priority.
  for (const client of [train, call, hall]) client.update(client !== hall);
  handlers['pause']?.();
  expect(takeCalls()).toEqual(['pause train', 'pause call']);
  // A released client also leaves the set of clients to resume, so only the call is played.
  train.release();
  handlers['play']?.();
  expect(takeCalls()).toEqual(['play call']);

  // Now no client plays. The call owns the controls with priority 3, so both stop and play go to
  // it alone.
  call.update(false);
  handlers['stop']?.(); // nothing plays, so only the owner is called
  handlers['play']?.();
  expect(takeCalls()).toEqual(['pause call', 'play call']);

  hall.update(true);
  handlers['pause']?.();
  const release = audio.setMediaPlayInterceptor(() => true);
  handlers['play']?.();
  // The intercepted press has already used up the set that held the hall, so the next press falls
  // back to the owner, the call.
  release();
  handlers['play']?.();
  expect(takeCalls()).toEqual(['pause hall', 'play call']);
});

test('the POV state notifies its controller and its subscribers only of real changes', async () => {
  const pov = await import('./pov/state');
  const changed = vi.fn(() => calls.push(`${pov.getListeningPlace()} ${pov.getMusicLevel()}`));
  const resume = () => undefined;
  pov.previewPausePov()(); // does nothing without a controller
  const remove = pov.setLiveStreamControls({ changed, preview: () => resume });
  const [metro, apm] = [{}, {}];
  pov.setPovScope('metro:A12', metro);
  pov.setPovScope('metro:A12', metro);
  // The scope belongs to the metro object, so releasing it with another object changes nothing.
  pov.releasePovScope(apm);
  pov.releasePovScope(metro);
  expect(takeCalls()).toEqual(['metro:A12 0', 'airport 0']);
  // Expected steps: 0 stays 0 without a call, 1/8 gives 1, 1/2 gives 2 and 7/8 gives 4. The share
  // 1.4 also gives 4 and so causes no call, and -0.4 gives 0.
  for (const share of [0, 1 / 8, 1 / 2, 7 / 8, 1.4, -0.4]) pov.setPovLevel(share * 0.22);
  expect(takeCalls()).toEqual(['airport 1', 'airport 2', 'airport 4', 'airport 0']);
  expect(pov.previewPausePov()).toBe(resume);
  remove();

  const heard: boolean[] = [];
  const stop = pov.onPovLivePlaying((playing) => heard.push(playing));
  // The first false equals the initial value and the second true repeats the one before, so only
  // two changes are heard.
  for (const playing of [false, true, true, false]) pov.setPovLivePlaying(playing);
  stop();
  // After unsubscribing, the value still changes, but `heard` does not grow.
  pov.setPovLivePlaying(true);
  expect([heard, pov.isPovLivePlaying()]).toEqual([[true, false], true]);
});
