import type { Vector3 } from 'three';
import { findThing, type ThingKey } from '../contracts/thing';
import type { SceneContext, SceneLayers } from '../start/scene-context';

type FollowRule = {
  target(id: string): ThingKey;
  position(layers: SceneLayers, id: string): Vector3 | null | undefined;
  distanceM: number;
  /** Without a position, follow and wait for it; otherwise nothing happens. */
  waits?: boolean;
  /** The card stays as it is: only the camera's target changes. */
  keepsCard?: boolean;
};

/** The buttons "follow" of the layers' detail cards. */
const RULES = {
  traffic: {
    target: (id) => ({ kind: 'flight', id }),
    position: ({ traffic }, id) => traffic?.followPosition(id) && traffic.flights.get(id)?.object.position,
    distanceM: 350,
    keepsCard: true,
  },
  apronContext: {
    target: (id) => ({ kind: id === 'RUNWAY-DEMO' ? 'runway-demo' : 'context-aircraft', id }),
    position: (layers, id) => layers.apronContext?.followPosition?.(id)?.position,
    distanceM: 350,
    waits: true,
  },
  apronEstimates: {
    target: (id) => ({ kind: 'scheduled-apron', id }),
    position: (layers, id) => layers.apronEstimates?.followPosition(id),
    distanceM: 250,
    waits: true,
  },
} satisfies Record<string, FollowRule>;

export type FollowingLayer = keyof typeof RULES;

/** What a layer is told about the camera that may follow one of its things, and how it asks for that. */
export function followCallbacks({ follow, motion, things, layers, session }: SceneContext, layer: FollowingLayer) {
  const { target, position, distanceM, waits, keepsCard }: FollowRule = RULES[layer];

  function isFollowing(id = ''): boolean {
    const { kind, id: targetId } = target(id);
    return follow.isFollowing(kind, targetId);
  }

  /** Starts to follow, or stops when it already does. */
  function onFollow(id = ''): void {
    if (isFollowing(id)) {
      motion.stopFollow();
      return;
    }
    const place = position(layers, id);
    if (!place && !waits) return;
    const thing = findThing(things, target(id))!;
    if (keepsCard) {
      follow.start(thing);
      session.towerPlayer?.refresh();
    } else {
      motion.beginFollow(thing);
    }
    if (place) motion.moveCamera(place.toArray(), distanceM, true);
    motion.updateFollowStatus();
  }

  /** The followed thing is gone. */
  function onUnavailable(id = ''): void {
    if (isFollowing(id)) motion.stopFollow();
  }

  return { isFollowing, onFollow, onUnavailable };
}
