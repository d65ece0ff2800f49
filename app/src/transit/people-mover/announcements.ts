import { type ApmClip, apmClips } from './announcement-clips';
import { type ApmTiming, CYCLE_S, sinceFirstCycle, taipeiDayNumber } from './movement';

/** Where the listener is: on a route's train, or at its stop in a terminal. */
export type ApmSelection = { kind: 'train'; routeId: string } | { kind: 'station'; routeId: string; terminal: 1 | 2 };

const DUE_FOR_S = 4;

/** When in the cycle each clip is spoken, seconds. */
const SPOKEN_AT: Record<string, number> = {
  'arrived-t1': 0,
  'departure-t2': 25,
  'approach-t2': 100,
  'arrived-t2': 120,
  'departure-t1': 145,
  'approach-t1': 220,
};

export type ApmAnnouncement = ApmClip & { at: number; url: string };

export const apmAnnouncements: readonly ApmAnnouncement[] = apmClips.map((clip) => ({
  ...clip,
  at: SPOKEN_AT[clip.id],
  url: `/static/audio/apm/${clip.id}.mp3?v=2.11.39`,
}));

/** The clip that is due on a route; its `key` names this one time that it is. */
export function findApmAnnouncement(
  timeMs: number,
  offsetS = 0,
  { preview = false }: ApmTiming = {},
): (ApmAnnouncement & { key: string }) | undefined {
  const seconds = sinceFirstCycle(timeMs);
  if (seconds < 0 && !preview) return undefined;
  const cycle = Math.floor((seconds + offsetS) / CYCLE_S);
  const phase = seconds + offsetS - cycle * CYCLE_S;
  const due = apmAnnouncements.find(({ at }) => phase >= at && phase < at + DUE_FOR_S);
  return due && { ...due, key: `${taipeiDayNumber(timeMs)}/${cycle}/${due.id}` };
}

/** A departure names where the train goes, so it is heard at the other terminal. */
export function isApmClipAudible(clip: ApmClip | undefined, selection: ApmSelection | undefined): boolean {
  if (!clip || !selection) return false;
  return selection.kind === 'train' || (clip.terminal === selection.terminal) !== (clip.event === 'departure');
}
