import { type AudioSurroundings, createAudioLoader, createClipPlayer } from '../kit/sound/clip-player';
import {
  type ApmAnnouncement,
  type ApmSelection,
  apmAnnouncements,
  findApmAnnouncement,
  isApmClipAudible,
} from './announcements';

type ApmAnnouncerUpdate = {
  now: number;
  routeId: string;
  /** How many seconds earlier this route's cycle starts than that of the first route. */
  offset?: number;
  /** Whether trains run outside the service hours, too. */
  preview?: boolean;
  visible?: boolean;
};

const GAIN = 0.38;
const REMEMBERED_KEYS = 128;

/** Plays the announcements of the selected train or stop. */
export function createApmAnnouncer({
  events = window,
  ...surroundings
}: AudioSurroundings & { events?: EventTarget } = {}) {
  const player = createClipPlayer<ApmAnnouncement>({
    readAudio: createAudioLoader('APM audio unavailable'),
    ...surroundings,
    gain: GAIN,
    maxRememberedKeys: REMEMBERED_KEYS,
    stateAfterFailedLoad: 'blocked',
  });
  let selection: ApmSelection | undefined;
  let lastAnnouncement: ApmAnnouncement | undefined;

  function cancel(): void {
    selection = lastAnnouncement = undefined;
    player.clearSelection();
  }

  function select(next?: ApmSelection): void {
    cancel();
    if (!next) return;
    selection = { ...next };
    const clips = apmAnnouncements.filter((clip) => isApmClipAudible(clip, next));
    player.loadClips(`apm:${next.routeId}:${next.kind === 'train' ? 'train' : next.terminal}`, clips);
  }

  /**
   * Plays the announcement that is due on `routeId`, if this is the selected route. Call it about once a second for
   * each route. `now` is in milliseconds. Returns whether a clip has started.
   */
  function update({
    now,
    routeId,
    offset: cycleOffsetS = 0,
    preview = false,
    visible = true,
  }: ApmAnnouncerUpdate): boolean {
    if (selection?.routeId !== routeId) return false;
    player.updateForView(visible);
    if (!visible || !player.canPlay()) return false;
    const due = findApmAnnouncement(now, cycleOffsetS, { preview });
    if (!due || !isApmClipAudible(due, selection)) return false;
    const key = `${routeId}/${due.key}`;
    if (player.hasPlayed(key)) return false;
    const hasStarted = player.play(due, key, `APM 車內廣播 · ${due.chinese}`);
    if (hasStarted) lastAnnouncement = due;
    return hasStarted;
  }

  function onPageHide(event: Event): void {
    if ((event as PageTransitionEvent).persisted) player.updateForPageVisibility();
    else dispose();
  }

  function dispose(): void {
    events.removeEventListener('pagehide', onPageHide);
    selection = lastAnnouncement = undefined;
    player.dispose();
  }
  events.addEventListener('pagehide', onPageHide);

  return {
    select,
    update,
    cancel,
    pause: player.stop,
    dispose,
    get ready() {
      return player.ready;
    },
    get state() {
      return player.state;
    },
    get current() {
      return player.current;
    },
    get last() {
      return lastAnnouncement;
    },
  };
}

export type ApmAnnouncer = ReturnType<typeof createApmAnnouncer>;
