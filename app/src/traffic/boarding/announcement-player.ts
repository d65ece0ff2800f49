import { isPovLivePlaying, onPovLivePlaying } from '../../audio/pov/state';
import { setText } from '../../runtime/page/page-utilities';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { appFetch } from '../../runtime/requests/app-fetch';
import { currentRuntime } from '../../runtime/runtime-object';
import { getSoundSettings } from '../../runtime/settings/sound-settings-store';
import { readStored, writeStored } from '../../runtime/settings/storage';
import { type BoardingCall, bindAnnouncementPanel } from './announcement-panel';
import { createAnnouncementSound } from './announcement-sound';
import {
  announcementKey,
  announcementPhase,
  announcementStageName,
  buildAnnouncement,
  type CallPhase,
  isAnnouncementEligible,
} from './announcement-text';
import type { BoardingNotice } from './notices';
import { watchVoiceStatus } from './voice-status';

type BoardingAnnouncer = {
  /** Queues the call of a notice that has just become due. */
  enqueue(notice: BoardingNotice): void;
  /** Replaces the known notices. Unless the schedule is fresh, none of them is announced. */
  sync(notices: readonly BoardingNotice[], isScheduleFresh: boolean): void;
};

type BoardingAnnouncerOptions = {
  /** Called when the user taps the flight in the announcement panel. */
  onSelect(key: string, notice?: BoardingNotice): void;
};

type QueuedCall = { key: string; phase: CallPhase };

/** The call that is being announced. */
type ActiveCall = {
  call: BoardingCall;
  entry: QueuedCall;
  request: AbortController;
  voiceEngine: string;
  /** Whether the voice clip begins with the chime. Otherwise the chime is played before the clip. */
  voiceHasChime: boolean;
  voiceUrl?: string;
  started: boolean;
  /** Whether the voice clip is playing. Otherwise it is the chime's turn. */
  speaking: boolean;
  /**
   * Why the sound is paused, if it is. A call that the hidden page has paused resumes when the page becomes visible.
   */
  pausedBy?: 'user' | 'hiddenPage' | undefined;
  releaseLock(): void;
};

const CHIME = '/static/audio/boarding-chime.mp3';
const LOCK_NAME = 'airport-boarding-audio-v1';
const PLAYED_PREFIX = 'airport-played:';
const MAX_REQUEST_MS = 300_000;
const MAX_STALL_MS = 120_000;
const HIDE_DELAY_MS = 6000;
/**
 * Boarding calls wait this long after the live stream of the airport's sound has ended. The stream also stops for a
 * moment when the user chooses another listening place, and a call that began in that moment would be cut off.
 */
const PAUSE_AFTER_LIVE_STREAM_MS = 3000;
const HAVE_CURRENT_DATA = 2; // HTMLMediaElement.HAVE_CURRENT_DATA

const STATUS_TEXTS = {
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

const isSameCall = (left: QueuedCall, right: QueuedCall): boolean =>
  left.key === right.key && left.phase === right.phase;
const toQueuedCall = (notice: BoardingNotice): QueuedCall => ({
  key: announcementKey(notice),
  phase: announcementPhase(notice),
});
const isPageHidden = (): boolean => !isPageVisible();

function resetAudio(audio: HTMLAudioElement | null): void {
  if (!audio) return;
  audio.pause();
  audio.playbackRate = 1;
  audio.removeAttribute('src');
  audio.load(); // releases the audio file, and resets the position for the next one
}

/**
 * Plays boarding calls one at a time: a chime, then the voice. Each phase of a flight is announced only once on this
 * device.
 */
export function createBoardingAnnouncer({ onSelect }: BoardingAnnouncerOptions): BoardingAnnouncer {
  const chime = document.getElementById('boarding-audio') as HTMLAudioElement | null;
  const voice = document.getElementById('boarding-voice') as HTMLAudioElement | null;
  const chimeSource = chime?.getAttribute('src') || CHIME;
  const settings = getSoundSettings();
  const systemSound = createAnnouncementSound();
  const playedMarks = new Set<string>();
  let queue: QueuedCall[] = [];
  const notices = new Map<string, BoardingNotice>();
  let { boarding: enabled, background: playsInBackground } = settings.state;
  let isScheduleFresh = false;
  // The browser refused to play sound. No calls are played until the user switches announcements on again, or a live
  // stream has ended.
  let isSoundBlocked = false;
  let isWaitingForLock = false;
  let current: ActiveCall | undefined;
  let hideTimer: ReturnType<typeof setTimeout> | undefined;
  let stallTimer: ReturnType<typeof setTimeout> | undefined;
  let nextTimer: ReturnType<typeof setTimeout> | undefined;
  let pauseAfterLiveStreamTimer: ReturnType<typeof setTimeout> | undefined;

  const panel = bindAnnouncementPanel({ onFlight: (call) => onSelect(call.key, call), onClose: skipCall });
  const showStatus = (text: string): void => setText(document.getElementById('audio-status'), text);
  const mustBeSilent = (): boolean => isPageHidden() && !playsInBackground;

  // ── Queue ──

  /** Returns the notice of the call. Undefined if the flight is no longer boarding, or is in another phase by now. */
  function findNotice({ key, phase }: QueuedCall): BoardingNotice | undefined {
    const notice = notices.get(key);
    return notice && announcementPhase(notice) === phase ? notice : undefined;
  }

  /** Shows the length of the queue, and marks the flight that is being called. */
  function updateDisplay(): void {
    panel.showQueue(queue.length);
    for (const card of document.querySelectorAll<HTMLElement>('[data-boarding-key]')) {
      const isCalled = current !== undefined && card.dataset['boardingKey'] === current.call.key;
      if (card.classList.contains('announcing') === isCalled) continue;
      card.classList.toggle('announcing', isCalled);
      if (isCalled) card.setAttribute('aria-current', 'true');
      else card.removeAttribute('aria-current');
    }
  }

  function canAnnounce(): boolean {
    if (!enabled || !isScheduleFresh || isSoundBlocked || mustBeSilent()) return false;
    const isLiveStreamPlaying = isPovLivePlaying();
    const hasLiveStreamJustEnded = pauseAfterLiveStreamTimer !== undefined;
    if (isLiveStreamPlaying || hasLiveStreamJustEnded) return false;
    const isAnnouncing = current !== undefined || isWaitingForLock;
    return !isAnnouncing;
  }

  function announceNext(): void {
    if (!canAnnounce()) return;
    for (let entry = queue.shift(); entry; entry = queue.shift()) {
      const notice = findNotice(entry);
      if (!notice || !isAnnouncementEligible(notice)) continue;
      void announceInOneTab({
        call: { ...notice, ...buildAnnouncement(notice) },
        entry,
        request: new AbortController(),
        voiceEngine: '',
        voiceHasChime: false,
        started: false,
        speaking: false,
        releaseLock() {},
      });
      return;
    }
  }

  /** Starts the next call in a new task, after the audio elements have fired the last events of the previous call. */
  function announceNextLater(): void {
    clearTimeout(nextTimer);
    nextTimer = setTimeout(announceNext, 0);
  }

  /**
   * Announces the call if this page gets the lock at once. Otherwise another page is announcing, and this one skips the
   * call.
   */
  async function announceInOneTab(item: ActiveCall): Promise<void> {
    const locks = navigator.locks as LockManager | undefined; // undefined on insecure pages and in older browsers
    if (!locks) return announce(item);
    isWaitingForLock = true;
    try {
      await locks.request(LOCK_NAME, { ifAvailable: true }, (lock) => {
        isWaitingForLock = false;
        const isOtherTabAnnouncing = lock === null;
        if (isOtherTabAnnouncing || !enabled) return undefined;
        return new Promise<void>((resolve) => {
          item.releaseLock = resolve;
          void announce(item);
        });
      });
    } catch (cause) {
      isWaitingForLock = false;
      console.warn('A boarding call got no lock', cause);
    }
  }

  /** Records that this page announces the call. Returns false if this device has announced it before. */
  function claimCall({ key, phase }: QueuedCall): boolean {
    const mark = `${PLAYED_PREFIX}${key}|${phase}`;
    if (playedMarks.has(mark) || readStored(mark) !== null) return false;
    playedMarks.add(mark);
    writeStored(mark, String(Date.now())); // if the device cannot store the mark, `playedMarks` still contains it
    return true;
  }

  // ── Announcing one call ──

  async function announce(item: ActiveCall): Promise<void> {
    const isLiveStreamPlaying = isPovLivePlaying();
    if (!isScheduleFresh || isLiveStreamPlaying) {
      // This has changed while the lock was requested. The call returns to the queue.
      queue.unshift(item.entry);
      item.releaseLock();
      return;
    }
    const mayAnnounce = current === undefined && claimCall(item.entry);
    if (!mayAnnounce) {
      item.releaseLock();
      announceNextLater();
      return;
    }
    current = item;
    clearTimeout(hideTimer);
    panel.show(item.call);
    updateDisplay();
    showStatus(`準備${announcementStageName(item.call.spec)}廣播…`);
    await fetchVoice(item);
    if (current !== item) return;
    if (item.voiceHasChime) playVoice(item);
    else await playChime(item);
  }

  async function fetchVoice(item: ActiveCall): Promise<void> {
    const timeout = setTimeout(() => item.request.abort(), MAX_REQUEST_MS);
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
      item.voiceHasChime = response.headers.get('X-Announcement-Chime') === 'included';
      item.voiceUrl = URL.createObjectURL(audio);
    } catch (cause) {
      // without a voice clip, the chime still plays and the panel shows the text
      if (current === item) console.warn('No voice for a boarding call', cause);
    } finally {
      clearTimeout(timeout);
    }
  }

  async function playChime(item: ActiveCall): Promise<void> {
    showStatus(`提示音 → ${item.call.spec.code} 登機通知`);
    let source = chimeSource;
    try {
      source = (await currentRuntime()?.audioUrl?.(chimeSource)) ?? chimeSource;
    } catch (cause) {
      console.warn('The packaged chime is missing', cause);
    }
    if (current !== item) return;
    if (!chime) {
      playVoice(item);
      return;
    }
    chime.src = source;
    item.started = true;
    startCurrentClip(item, { failureText: STATUS_TEXTS.badChime });
  }

  function playVoice(item: ActiveCall): void {
    if (current !== item) return;
    if (!item.voiceUrl || !voice) {
      endCallAndAnnounceNext(item, STATUS_TEXTS.noVoice);
      return;
    }
    item.started = true;
    item.speaking = true;
    voice.playbackRate = 1;
    voice.src = item.voiceUrl;
    showStatus(speakingText(item));
    startCurrentClip(item, { failureText: STATUS_TEXTS.badVoice });
  }

  const audioOf = (item: ActiveCall): HTMLAudioElement | null => (item.speaking ? voice : chime);

  /** Plays the current clip, or leaves it paused until the page is visible again. */
  function startCurrentClip(item: ActiveCall, { failureText }: { failureText: string }): void {
    updateSystemSound();
    if (mustBeSilent()) {
      item.pausedBy = 'hiddenPage';
      return;
    }
    playCurrentClip(item, (errorName) => {
      const isRefused = errorName === 'NotAllowedError';
      if (isRefused) isSoundBlocked = true;
      failCall(item, isRefused ? STATUS_TEXTS.refused : failureText);
    });
  }

  /** Plays the current clip. Calls `onFailure` if the browser cannot or must not play it. */
  function playCurrentClip(item: ActiveCall, onFailure: (errorName: string | undefined) => void): void {
    const playing = audioOf(item)?.play();
    playing?.catch((error: unknown) => {
      const errorName = (error as Error | undefined)?.name;
      // the clip was paused before it began to play, and the code that paused it has handled this
      const isPausedEarly = errorName === 'AbortError';
      if (current === item && !isPausedEarly) onFailure(errorName);
    });
  }

  function failCall(item: ActiveCall, message: string): void {
    if (current === item) endCallAndAnnounceNext(item, message);
  }

  /** Ends the call, and continues with the next one. `failureText` is set if the call was not played to its end. */
  function endCallAndAnnounceNext(item: ActiveCall, failureText?: string): void {
    endCall(item);
    updateDisplay();
    panel.showEnd(failureText ? '本則廣播已結束' : '播報完成');
    showStatus(failureText ?? (enabled ? STATUS_TEXTS.waiting : STATUS_TEXTS.off));
    clearTimeout(hideTimer);
    hideTimer = setTimeout(panel.hide, HIDE_DELAY_MS);
    announceNextLater();
  }

  /** Ends the call: stops its sounds and its request, and releases its controls, URL and lock. */
  function endCall(item: ActiveCall): void {
    current = undefined; // set first, so that the events fired by stopping the sounds are ignored
    clearTimeout(stallTimer);
    item.request.abort();
    resetAudio(voice);
    if (item.voiceUrl) URL.revokeObjectURL(item.voiceUrl);
    systemSound.releaseMediaControls();
    resetAudio(chime);
    systemSound.restoreAudioSession();
    item.releaseLock();
  }

  function stopAnnouncing({ clearQueue }: { clearQueue: boolean }): void {
    if (clearQueue) queue = [];
    if (current) endCall(current);
    clearTimeout(hideTimer);
    panel.hide({ immediately: true });
    updateDisplay();
  }

  function skipCall(): void {
    stopAnnouncing({ clearQueue: false });
    showStatus(enabled ? STATUS_TEXTS.skipped : STATUS_TEXTS.closed);
    document.getElementById('operations-toggle')?.focus();
    announceNextLater();
  }

  // ── Events of the two audio elements ──

  /** `onEnd` is called when the chime or the voice clip of a call has been played to its end. */
  function bindAudioEvents(audio: HTMLAudioElement | null, onEnd: (item: ActiveCall) => void): void {
    if (!audio) return;
    const isVoice = audio === voice;
    const onCallEvent = (event: string, react: (item: ActiveCall) => void) =>
      audio.addEventListener(event, () => {
        if (current?.started && audioOf(current) === audio) react(current);
      });
    const lacksData = () => audio.readyState < HAVE_CURRENT_DATA;
    const watchForStall = (item: ActiveCall): void => {
      if (!lacksData()) return;
      systemSound.restoreAudioSession(); // changed again when the clip continues
      clearTimeout(stallTimer);
      stallTimer = setTimeout(() => {
        if (lacksData()) failCall(item, STATUS_TEXTS.noData);
      }, MAX_STALL_MS);
    };
    onCallEvent('playing', (item) => {
      clearTimeout(stallTimer);
      updateSystemSound();
      if (isVoice) showStatus(speakingText(item));
    });
    onCallEvent('pause', (item) => {
      if (!audio.ended && !item.pausedBy) failCall(item, STATUS_TEXTS.interrupted);
    });
    onCallEvent('waiting', watchForStall);
    onCallEvent('stalled', watchForStall);
    onCallEvent('error', (item) => failCall(item, isVoice ? STATUS_TEXTS.badVoice : STATUS_TEXTS.badChime));
    onCallEvent('ended', onEnd);
  }

  // ── Background playback and the system's media controls ──

  /** Gives the system's media controls to the call or, without background playback, mixes it with other apps' sound. */
  function updateSystemSound(): void {
    const item = current;
    if (!item) return;
    if (!playsInBackground) {
      systemSound.mixWithOtherApps();
      return;
    }
    systemSound.useMediaControls({
      code: item.call.spec.code,
      playing: !item.pausedBy,
      onPause() {
        if (current !== item) return;
        item.pausedBy ??= 'user';
        audioOf(item)?.pause();
        systemSound.reportPlaying(false);
      },
      onPlay: () => resumeCall(item),
    });
  }

  function resumeCall(item: ActiveCall): void {
    if (current !== item) return;
    item.pausedBy = undefined;
    updateSystemSound();
    playCurrentClip(item, () => failCall(item, STATUS_TEXTS.notResumed));
  }

  function pauseWhileHidden(): void {
    if (!current?.started || current.pausedBy) return;
    current.pausedBy = 'hiddenPage';
    audioOf(current)?.pause();
    systemSound.releaseMediaControls();
  }

  function onVisibility(): void {
    if (mustBeSilent()) pauseWhileHidden();
    else if (current?.pausedBy === 'hiddenPage') resumeCall(current);
    else announceNext();
  }

  function onSettings(state: { boarding: boolean; background: boolean }): void {
    const isEnabledChanged = state.boarding !== enabled;
    const isBackgroundChanged = state.background !== playsInBackground;
    enabled = state.boarding;
    playsInBackground = state.background;
    if (isEnabledChanged) applyEnabledSetting();
    if (isBackgroundChanged) applyBackgroundSetting();
  }

  function applyEnabledSetting(): void {
    if (enabled) {
      isSoundBlocked = false;
      showStatus(STATUS_TEXTS.enabled);
      announceNext();
      return;
    }
    // Keeps the queue. Users whose browser refused sound are told to switch announcements off and on, and then hear
    // the queued calls.
    stopAnnouncing({ clearQueue: false });
    showStatus(STATUS_TEXTS.off);
  }

  function applyBackgroundSetting(): void {
    if (playsInBackground) {
      if (current?.started) updateSystemSound();
      return;
    }
    systemSound.releaseMediaControls();
    if (isPageHidden()) pauseWhileHidden();
  }

  function onLiveStreamChange(isPlaying: boolean): void {
    clearTimeout(pauseAfterLiveStreamTimer);
    pauseAfterLiveStreamTimer = undefined;
    if (isPlaying) {
      stopAnnouncing({ clearQueue: false });
      showStatus(STATUS_TEXTS.live);
      return;
    }
    isSoundBlocked = false; // the browser has let the live stream play, so it may allow boarding calls again
    showStatus(STATUS_TEXTS.liveOver);
    pauseAfterLiveStreamTimer = setTimeout(() => {
      pauseAfterLiveStreamTimer = undefined;
      announceNext();
    }, PAUSE_AFTER_LIVE_STREAM_MS);
  }

  function dispose(): void {
    stopAnnouncing({ clearQueue: true });
    isScheduleFresh = false;
    clearTimeout(nextTimer);
    clearTimeout(pauseAfterLiveStreamTimer);
    unsubscribeFromLiveStream();
    unsubscribeFromSettings();
    voiceStatus?.dispose();
    listeners.abort();
  }

  bindAudioEvents(chime, playVoice);
  bindAudioEvents(voice, (item) => endCallAndAnnounceNext(item));
  const voiceStatus =
    currentRuntime()?.mediaEnabled === false ? undefined : watchVoiceStatus(document.body.dataset['airport'] || 'RCTP');
  showStatus(enabled ? STATUS_TEXTS.restored : STATUS_TEXTS.off);
  const unsubscribeFromSettings = settings.subscribe(onSettings);
  const unsubscribeFromLiveStream = onPovLivePlaying(onLiveStreamChange);
  const listeners = new AbortController();
  onVisibilityChange(onVisibility, listeners.signal);
  window.addEventListener('pagehide', dispose, { once: true });

  return {
    enqueue(notice) {
      if (!enabled || !isAnnouncementEligible(notice)) return;
      const entry = toQueuedCall(notice);
      const knownCalls = current ? [current.entry, ...queue] : queue;
      if (knownCalls.some((known) => isSameCall(known, entry))) return;
      queue.push(entry);
      panel.showQueue(queue.length);
    },
    sync(latestNotices, isFresh) {
      isScheduleFresh = isFresh;
      notices.clear();
      for (const notice of latestNotices) notices.set(announcementKey(notice), notice);
      queue = isFresh ? queue.filter((entry) => isAnnouncementEligible(findNotice(entry))) : [];
      if (current && !current.started) {
        const isStillDue = isScheduleFresh && findNotice(current.entry) !== undefined;
        if (!isStillDue) stopAnnouncing({ clearQueue: !isScheduleFresh });
      }
      updateDisplay();
      announceNext();
    },
  };
}

const ENGINE_TEXTS: readonly [RegExp, string][] = [
  [/^admin-upload$/, '後台廣播音檔 · '],
  [/^prepared\|/, '已上傳模型語音 · '],
  [/macos/, '備援語音 · '],
];

function speakingText({ voiceEngine, call }: ActiveCall): string {
  const kind = voiceEngine.startsWith('segments|') ? '共用片段廣播 · ' : '中英雙語 · ';
  const engine = ENGINE_TEXTS.find(([pattern]) => pattern.test(voiceEngine))?.[1] ?? '本機模型 · ';
  return `${kind}${engine}正在播報 ${call.spec.code}`;
}
