import { isPovLivePlaying, onPovLivePlaying } from '../../audio/pov/state';
import { setText } from '../../runtime/page/page-utilities';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { appFetch } from '../../runtime/requests/app-fetch';
import { currentRuntime } from '../../runtime/runtime-object';
import { getSoundSettings } from '../../runtime/settings/sound-settings-store';
import { readStored, writeStored } from '../../runtime/settings/storage';
import { type BoardingCall, bindAnnouncementPanel, stageName } from './announcement-panel';
import { createAnnouncementSound } from './announcement-sound';
import {
  type AnnouncementSpec,
  announcementKey,
  announcementPhase,
  buildAnnouncement,
  isAnnouncementEligible,
} from './announcement-text';
import type { BoardingNotice } from './notices';
import { watchVoiceStatus } from './voice-status';

type BoardingAnnouncer = {
  /** Offers a notice that has just become due. */
  enqueue(notice: BoardingNotice): void;
  /** All notices of this moment, and whether the schedule is good enough to call anybody. */
  sync(notices: readonly BoardingNotice[], active: boolean): void;
};

type BoardingAnnouncerOptions = {
  /** The flight of the call was pressed. */
  onSelect(key: string, notice?: BoardingNotice): void;
};

type Entry = { key: string; phase: AnnouncementSpec['stage'] };

/** The call that has its turn. */
type Item = {
  call: BoardingCall;
  entry: Entry;
  request: AbortController;
  voiceEngine: string;
  /** The chime is part of the voice clip. */
  joined: boolean;
  voiceUrl?: string;
  started: boolean;
  /** The voice clip plays, no longer the chime. */
  speaking: boolean;
  /** By the user, or because the page went to the background. */
  paused: boolean;
  suspended: boolean;
  releaseLock(): void;
};

const CHIME = '/static/audio/boarding-chime.mp3';
const LOCK = 'airport-boarding-audio-v1';
const PLAYED = 'airport-played:';
const REQUEST_MS = 300_000;
const STALL_MS = 120_000;
const SHOWN_AFTER_MS = 6000;
/** With each new place the live sound falls silent for so long. A call in between would be cut, and lost. */
const LIVE_CHANGE_MS = 3000;
const HAVE_CURRENT_DATA = 2; // of a media element's readyState

const SAYS = {
  restored: '已恢復廣播設定，等候下一則新通知',
  enabled: '已啟用，等候下一則新登機通知',
  waiting: '新登機通知將播放提示音與語音',
  off: '登機廣播已關閉',
  skipped: '已略過本則廣播，等候下一則通知',
  closed: '已關閉本則廣播',
  noVoice: '尚無符合此班機的參考音色錄音，請在本機生成並同步；目前顯示播報文字',
  refused: '瀏覽器尚未允許音效，請在設定關閉再開啟「廣播」，以便播放後續通知',
  notResumed: '瀏覽器未能恢復目前廣播',
  interrupted: '廣播被系統中斷，本則已略過；等候下一則通知',
  noData: '音檔載入失敗，本則已略過；等候下一則通知',
  badChime: '提示音檔播放失敗，本則已略過；等候下一則通知',
  badVoice: '廣播音檔播放失敗，本則已略過；等候下一則通知',
  live: '登機廣播已接入目前 POV 聲音直播',
  liveOver: '已恢復一般登機廣播',
};

const isSame = (left: Entry, right: Entry): boolean => left.key === right.key && left.phase === right.phase;
const entryOf = (notice: BoardingNotice): Entry => ({ key: announcementKey(notice), phase: announcementPhase(notice) });
const isAway = (): boolean => !isPageVisible();

function reset(audio: HTMLAudioElement | null): void {
  if (!audio) return;
  audio.pause();
  audio.playbackRate = 1;
  audio.removeAttribute('src');
  audio.load(); // lets go of the file, and begins the next one at its start
}

/** Calls flights over the page's two sounds: one at a time, and each phase of a flight once on this device. */
export function createBoardingAnnouncer({ onSelect }: BoardingAnnouncerOptions): BoardingAnnouncer {
  const chime = document.getElementById('boarding-audio') as HTMLAudioElement | null;
  const voice = document.getElementById('boarding-voice') as HTMLAudioElement | null;
  const chimeSource = chime?.getAttribute('src') || CHIME;
  const settings = getSoundSettings();
  const sound = createAnnouncementSound();
  const played = new Set<string>();
  const queue: Entry[] = [];
  const notices = new Map<string, BoardingNotice>();
  let { boarding: enabled, background } = settings.state;
  let active = false;
  let blocked = false; // until the user has touched the switch
  let lockPending = false;
  let current: Item | undefined;
  let hideTimer: ReturnType<typeof setTimeout> | undefined;
  let stallTimer: ReturnType<typeof setTimeout> | undefined;
  let nextTimer: ReturnType<typeof setTimeout> | undefined;
  let liveTimer: ReturnType<typeof setTimeout> | undefined;

  const panel = bindAnnouncementPanel({ onFlight: (call) => onSelect(call.key, call), onClose: closeCall });
  const say = (text: string): void => setText(document.getElementById('audio-status'), text);
  const isSilenced = (): boolean => !background && isAway();

  // ── The queue ──

  const isDue = ({ key, phase }: Entry): boolean => {
    const notice = notices.get(key);
    return notice !== undefined && announcementPhase(notice) === phase && isAnnouncementEligible(notice);
  };

  function refresh(): void {
    panel.showQueue(queue.length);
    for (const card of document.querySelectorAll<HTMLElement>('[data-boarding-key]')) {
      const isCalled = current !== undefined && card.dataset['boardingKey'] === current.call.key;
      if (card.classList.contains('announcing') === isCalled) continue;
      card.classList.toggle('announcing', isCalled);
      if (isCalled) card.setAttribute('aria-current', 'true');
      else card.removeAttribute('aria-current');
    }
  }

  function tryNext(): void {
    if (isPovLivePlaying() || liveTimer || isSilenced()) return;
    if (!enabled || blocked || current || lockPending || !active) return;
    for (let entry = queue.shift(); entry; entry = queue.shift()) {
      const notice = notices.get(entry.key);
      if (!notice || !isDue(entry)) continue;
      void takeTurn({
        call: { ...notice, ...buildAnnouncement(notice) },
        entry,
        request: new AbortController(),
        voiceEngine: '',
        joined: false,
        started: false,
        speaking: false,
        paused: false,
        suspended: false,
        releaseLock() {},
      });
      return;
    }
  }

  /** After the sounds of the last call have reported their end. */
  function tryNextSoon(): void {
    clearTimeout(nextTimer);
    nextTimer = setTimeout(tryNext, 0);
  }

  /** Of several pages only the one that gets the lock at once speaks; the others leave the call out. */
  async function takeTurn(item: Item): Promise<void> {
    const locks = navigator.locks as LockManager | undefined; // missing on insecure pages and older systems
    if (!locks) return play(item);
    lockPending = true;
    try {
      await locks.request(LOCK, { ifAvailable: true }, (lock) => {
        lockPending = false;
        if (!lock || !enabled) return undefined;
        return new Promise<void>((resolve) => {
          item.releaseLock = resolve;
          void play(item);
        });
      });
    } catch (cause) {
      console.warn('A boarding call got no lock', cause);
    } finally {
      lockPending = false;
    }
  }

  /** False when this device has heard the call already. */
  function markPlayed({ key, phase }: Entry): boolean {
    const mark = `${PLAYED}${key}|${phase}`;
    if (played.has(mark) || readStored(mark) !== null) return false;
    played.add(mark);
    writeStored(mark, String(Date.now())); // without storage, this page still remembers
    return true;
  }

  // ── One call ──

  async function play(item: Item): Promise<void> {
    if (!active || isPovLivePlaying()) {
      queue.unshift(item.entry); // things changed while the lock was asked for: the call waits
      item.releaseLock();
      return;
    }
    if (current || !markPlayed(item.entry)) {
      item.releaseLock();
      tryNextSoon();
      return;
    }
    current = item;
    clearTimeout(hideTimer);
    panel.show(item.call);
    refresh();
    say(`準備${stageName(item.call)}廣播…`);
    await fetchVoice(item);
    if (current !== item) return;
    if (item.joined) speak(item);
    else await ring(item);
  }

  async function fetchVoice(item: Item): Promise<void> {
    const timeout = setTimeout(() => item.request.abort(), REQUEST_MS);
    try {
      const response = await appFetch('/api/announcement', {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify({ ...item.call.spec, include_chime: true }),
        signal: item.request.signal,
      });
      if (!response.ok) return;
      const audio = await response.blob();
      if (current !== item) return;
      item.voiceEngine = response.headers.get('X-Voice-Engine') ?? '';
      item.joined = response.headers.get('X-Announcement-Chime') === 'included';
      item.voiceUrl = URL.createObjectURL(audio);
    } catch (cause) {
      // the chime still plays, and the panel shows the text
      if (current === item) console.warn('No voice for a boarding call', cause);
    } finally {
      clearTimeout(timeout);
    }
  }

  async function ring(item: Item): Promise<void> {
    say(`提示音 → ${item.call.spec.code} 登機通知`);
    let source = chimeSource;
    try {
      source = (await currentRuntime()?.audioUrl?.(chimeSource)) ?? chimeSource;
    } catch (cause) {
      console.warn('The packaged chime is missing', cause);
    }
    if (current !== item) return;
    if (!chime) {
      speak(item);
      return;
    }
    chime.src = source;
    item.started = true;
    start(item, SAYS.badChime);
  }

  function speak(item: Item): void {
    if (current !== item) return;
    if (!item.voiceUrl || !voice) {
      finish(item, SAYS.noVoice);
      return;
    }
    item.started = true;
    item.speaking = true;
    voice.playbackRate = 1;
    voice.src = item.voiceUrl;
    say(speakingText(item));
    start(item, SAYS.badVoice);
  }

  const soundOf = (item: Item): HTMLAudioElement | null => (item.speaking ? voice : chime);

  /** Begins the clip that is due, or leaves it until the page is back. */
  function start(item: Item, broken: string): void {
    controlSound();
    if (isSilenced()) item.suspended = item.paused = true;
    else playSound(item, SAYS.refused, broken);
  }

  function playSound(item: Item, refused: string, broken: string): void {
    const playing = soundOf(item)?.play();
    playing?.catch((error: unknown) => {
      const name = (error as Error | undefined)?.name;
      if (name === 'AbortError') return; // paused meanwhile, which whoever did it has dealt with
      if (name === 'NotAllowedError') fail(item, refused, refused === SAYS.refused);
      else fail(item, broken);
    });
  }

  function fail(item: Item, message: string, isBlocked = false): void {
    if (current !== item) return;
    if (isBlocked) blocked = true;
    finish(item, message);
  }

  function finish(item: Item, message = ''): void {
    silence(item);
    refresh();
    panel.end(message ? '本則廣播已結束' : '播報完成');
    say(message || (enabled ? SAYS.waiting : SAYS.off));
    clearTimeout(hideTimer);
    hideTimer = setTimeout(panel.hide, SHOWN_AFTER_MS);
    tryNextSoon();
  }

  /** Nothing of the call is left: no sound, controls, address or lock. */
  function silence(item: Item | undefined): void {
    current = undefined; // first: what the sounds report from here on is nobody's
    clearTimeout(stallTimer);
    item?.request.abort();
    reset(voice);
    if (item?.voiceUrl) URL.revokeObjectURL(item.voiceUrl);
    sound.release();
    reset(chime);
    sound.restore();
    item?.releaseLock();
  }

  function stop({ clearQueue }: { clearQueue: boolean }): void {
    if (clearQueue) queue.length = 0;
    if (current) silence(current);
    clearTimeout(hideTimer);
    panel.hide(true);
    refresh();
  }

  function closeCall(): void {
    stop({ clearQueue: false });
    say(enabled ? SAYS.skipped : SAYS.closed);
    document.getElementById('operations-toggle')?.focus();
    tryNextSoon();
  }

  // ── What the two sounds report ──

  function bindSound(audio: HTMLAudioElement | null, isVoice: boolean, onEnd: (item: Item) => void): void {
    const heard = (event: string, react: (item: Item) => void) =>
      audio?.addEventListener(event, () => {
        if (current?.started && current.speaking === isVoice) react(current);
      });
    const watchStall = (item: Item): void => {
      if (!audio || audio.readyState >= HAVE_CURRENT_DATA) return;
      sound.restore();
      clearTimeout(stallTimer);
      stallTimer = setTimeout(() => {
        if (audio.readyState < HAVE_CURRENT_DATA) fail(item, SAYS.noData);
      }, STALL_MS);
    };
    heard('playing', (item) => {
      clearTimeout(stallTimer);
      controlSound();
      if (isVoice) say(speakingText(item));
    });
    heard('pause', (item) => {
      if (!audio?.ended && !item.paused) fail(item, SAYS.interrupted);
    });
    heard('waiting', watchStall);
    heard('stalled', watchStall);
    heard('error', (item) => fail(item, isVoice ? SAYS.badVoice : SAYS.badChime));
    heard('ended', onEnd);
  }

  // ── Background and the system's controls ──

  function controlSound(): void {
    const item = current;
    if (!item) return;
    if (!background) {
      sound.mix();
      return;
    }
    sound.control({
      code: item.call.spec.code,
      playing: !item.paused,
      onPause() {
        if (current !== item) return;
        item.paused = true;
        soundOf(item)?.pause();
        sound.report(false);
      },
      onPlay: () => resume(item),
    });
  }

  function resume(item: Item): void {
    if (current !== item) return;
    item.paused = item.suspended = false;
    controlSound();
    playSound(item, SAYS.notResumed, SAYS.notResumed);
  }

  function suspend(): void {
    if (!current?.started || current.paused) return;
    current.suspended = current.paused = true;
    soundOf(current)?.pause();
    sound.release();
  }

  function onVisibility(): void {
    if (isSilenced()) suspend();
    else if (current?.suspended) resume(current);
    else tryNext();
  }

  function onSettings(state: { boarding: boolean; background: boolean }): void {
    const was = { enabled, background };
    ({ boarding: enabled, background } = state);
    if (enabled && !was.enabled) {
      blocked = false;
      say(SAYS.enabled);
      tryNext();
    } else if (!enabled && was.enabled) {
      stop({ clearQueue: false }); // off and on again is how refused calls get heard
      say(SAYS.off);
    }
    if (background && !was.background && current?.started) controlSound();
    if (!background && was.background) {
      sound.release();
      if (isAway()) suspend();
    }
  }

  function onLive(playing: boolean): void {
    clearTimeout(liveTimer);
    liveTimer = undefined;
    if (playing) {
      stop({ clearQueue: false });
      say(SAYS.live);
      return;
    }
    blocked = false;
    say(SAYS.liveOver);
    liveTimer = setTimeout(() => {
      liveTimer = undefined;
      tryNext();
    }, LIVE_CHANGE_MS);
  }

  function dispose(): void {
    stop({ clearQueue: true });
    active = false;
    clearTimeout(nextTimer);
    clearTimeout(liveTimer);
    stopLive();
    stopSettings();
    voiceStatus?.dispose();
    life.abort();
  }

  bindSound(chime, false, speak);
  bindSound(voice, true, (item) => finish(item));
  const voiceStatus =
    currentRuntime()?.mediaEnabled === false ? undefined : watchVoiceStatus(document.body.dataset['airport'] || 'RCTP');
  say(enabled ? SAYS.restored : SAYS.off);
  const stopSettings = settings.subscribe(onSettings);
  const stopLive = onPovLivePlaying(onLive);
  const life = new AbortController();
  onVisibilityChange(onVisibility, life.signal);
  window.addEventListener('pagehide', dispose, { once: true });

  return {
    enqueue(notice) {
      if (!enabled || !isAnnouncementEligible(notice)) return;
      const entry = entryOf(notice);
      if (queue.some((queued) => isSame(queued, entry)) || (current && isSame(current.entry, entry))) return;
      queue.push(entry);
      panel.showQueue(queue.length);
    },
    sync(boards, isActive) {
      active = isActive;
      notices.clear();
      for (const notice of boards) notices.set(announcementKey(notice), notice);
      for (let index = queue.length - 1; index >= 0; index--) {
        if (!active || !isDue(queue[index]!)) queue.splice(index, 1);
      }
      if (current && !current.started) {
        const notice = notices.get(current.entry.key);
        const isStillCalled = notice !== undefined && announcementPhase(notice) === current.entry.phase;
        if (!active || !isStillCalled) stop({ clearQueue: !active });
      }
      refresh();
      tryNext();
    },
  };
}

const ENGINES: readonly [RegExp, string][] = [
  [/^admin-upload$/, '後台廣播音檔 · '],
  [/^prepared\|/, '已上傳模型語音 · '],
  [/macos/, '備援語音 · '],
];

function speakingText({ voiceEngine, call }: Item): string {
  const kind = voiceEngine.startsWith('segments|') ? '共用片段廣播 · ' : '中英雙語 · ';
  const engine = ENGINES.find(([pattern]) => pattern.test(voiceEngine))?.[1] ?? '本機模型 · ';
  return `${kind}${engine}正在播報 ${call.spec.code}`;
}
