import type { FollowTarget, SceneThing, ThingSource } from '../contracts/thing';
import { type ChosenMotion, createChosen } from './chosen';
import { createDetailCard } from './detail-card';

/** What chooses the things of a layer in its test, with a camera that only remembers. */
export function openTestChoice(sources: readonly ThingSource[]) {
  let followed: SceneThing | null = null;
  const motion: ChosenMotion = {
    get followed() {
      return followed;
    },
    beginFollow(thing) {
      followed = thing ?? null;
    },
    stopFollow() {
      followed = null;
    },
    moveCamera() {},
    nameView() {},
    leaveEmptySky() {},
    asRuntimeChange: (action) => action(),
  };
  const session: { selection: FollowTarget | null } = { selection: null };
  const onClose = () => document.getElementById('detail')?.toggleAttribute('hidden', true);
  return Object.assign(createChosen({ sources, motion, card: createDetailCard(), session, onClose }), {
    session,
    /** What the bar names. */
    followedName: () => followed?.followName(),
  });
}
