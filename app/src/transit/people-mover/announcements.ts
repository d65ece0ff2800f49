import { type ApmClip, apmClips } from './announcement-clips';
import { type ApmTiming, CYCLE_S, secondsSinceServiceStart, taipeiDayNumber } from './movement';

/** What the user has selected: a route's train, or a stop in one of the terminals. */
export type ApmSelection = { kind: 'train'; routeId: string } | { kind: 'station'; routeId: string; terminal: 1 | 2 };

const MAX_LATE_START_S = 4;

/** When each clip is played, in seconds from the start of a cycle. */
const PLAYED_AT_S: Record<string, number> = {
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
  at: PLAYED_AT_S[clip.id],
  url: `/static/audio/apm/${clip.id}.mp3?v=2.11.39`,
}));

/**
 * Returns the clip that is due on a route. Its `key` changes with each cycle, so that the caller can avoid playing it
 * twice.
 */
export function findApmAnnouncement(
  timeMs: number,
  cycleOffsetS = 0,
  { preview = false }: ApmTiming = {},
): (ApmAnnouncement & { key: string }) | undefined {
  const seconds = secondsSinceServiceStart(timeMs);
  const isInService = seconds >= 0 || preview;
  if (!isInService) return undefined;
  const cycle = Math.floor((seconds + cycleOffsetS) / CYCLE_S);
  const sinceCycleStartS = seconds + cycleOffsetS - cycle * CYCLE_S;
  const due = apmAnnouncements.find(({ at }) => sinceCycleStartS >= at && sinceCycleStartS < at + MAX_LATE_START_S);
  return due && { ...due, key: `${taipeiDayNumber(timeMs)}/${cycle}/${due.id}` };
}

/**
 * Whether a clip can be heard at the selection. The `terminal` of a departure clip is the one to which the train goes,
 * so the clip is played at the other terminal.
 */
export function isApmClipAudible(clip: ApmClip | undefined, selection: ApmSelection | undefined): boolean {
  if (!clip || !selection) return false;
  if (selection.kind === 'train') return true;
  const { event, terminal: announcedTerminal } = clip;
  const otherTerminal = announcedTerminal === 1 ? 2 : 1;
  const playedAtTerminal = event === 'departure' ? otherTerminal : announcedTerminal;
  return playedAtTerminal === selection.terminal;
}
