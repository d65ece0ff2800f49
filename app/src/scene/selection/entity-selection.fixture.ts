import type { EntitySource, FollowTarget, SceneEntity } from '../contracts/entity';
import { createDetailCard } from './detail-card';
import { createEntitySelection, type SelectionMotion } from './entity-selection';

/** Creates a selection for testing the entities of one layer. Its camera only records what it should follow. */
export function openTestSelection(sources: readonly EntitySource[]) {
  let followed: SceneEntity | null = null;
  const motion: SelectionMotion = {
    get followed() {
      return followed;
    },
    beginFollow(entity) {
      followed = entity;
    },
    stopFollow() {
      followed = null;
    },
    stopAllMovements() {
      followed = null;
    },
    moveCamera() {},
    setViewName() {},
    returnToAirport() {},
    asRuntimeChange: (action) => action(),
  };
  const session: { selection: FollowTarget | null } = { selection: null };
  const onClose = () => document.getElementById('detail')?.toggleAttribute('hidden', true);
  return Object.assign(createEntitySelection({ sources, motion, card: createDetailCard(), session, onClose }), {
    session,
    /** The name that the bar shows for the followed entity. */
    followedName: () => followed?.followName(),
  });
}
