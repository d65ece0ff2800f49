// Replaces the video service's player during development, so that the card with the control tower's radio can be tried
// out. It plays only noise.

import type { EmbeddedPlayer, PlayerEvents } from '../../app/src/audio/tower/service';

// States that the player reports, by the numbers of the video service's player.
const REPORT = { playing: 1, paused: 2, buffering: 3 };
const HISS = { loopS: 2, centreHz: 1700, gain: 0.05 };
/**
 * An AudioContext does not report that the browser blocks its sound. If it is not running after this time, the player
 * reports that playing was blocked.
 */
const REFUSED_AFTER_MS = 1500;

function createRadioNoise() {
  const context = new AudioContext();
  const buffer = context.createBuffer(1, HISS.loopS * context.sampleRate, context.sampleRate);
  buffer.copyToChannel(
    Float32Array.from({ length: buffer.length }, () => 2 * Math.random() - 1),
    0,
  );
  const source = new AudioBufferSourceNode(context, { buffer, loop: true });
  const volume = new GainNode(context, { gain: 0 });
  const radio = new BiquadFilterNode(context, { type: 'bandpass', frequency: HISS.centreHz });
  source.connect(radio).connect(volume).connect(context.destination);
  source.start();
  return { context, volume };
}

class TrialPlayer implements EmbeddedPlayer {
  private readonly events: PlayerEvents;
  private readonly createdAt = performance.now();
  private hiss: ReturnType<typeof createRadioNoise> | undefined;
  private muted: boolean;
  private wantsToPlay = false;

  constructor(frame: HTMLIFrameElement, { events }: { events: PlayerEvents }) {
    this.events = events;
    this.muted = new URL(frame.src).searchParams.get('mute') === '1';
    setTimeout(() => events.onReady({ target: this }));
  }

  getDuration = () => (performance.now() - this.createdAt) / 1000;
  seekTo(): void {} // nothing to do: the noise is the same at any time
  isMuted = () => this.muted;
  mute = () => this.setMuted(true);
  unMute = () => this.setMuted(false);

  playVideo(): void {
    this.hiss ??= createRadioNoise();
    const { context } = this.hiss;
    this.wantsToPlay = true;
    this.setMuted(this.muted);
    this.report(REPORT.buffering);
    void context.resume().then(() => this.wantsToPlay && this.report(REPORT.playing));
    setTimeout(
      () => this.wantsToPlay && context.state !== 'running' && this.events.onAutoplayBlocked(),
      REFUSED_AFTER_MS,
    );
  }

  pauseVideo(): void {
    if (!this.wantsToPlay) return;
    this.wantsToPlay = false;
    void this.hiss?.context.suspend();
    this.report(REPORT.paused);
  }

  destroy(): void {
    this.wantsToPlay = false;
    void this.hiss?.context.close();
    this.hiss = undefined;
  }

  private setMuted(muted: boolean): void {
    this.muted = muted;
    if (this.hiss) this.hiss.volume.gain.value = muted ? 0 : HISS.gain;
  }

  private report(data: number): void {
    setTimeout(() => this.events.onStateChange({ data }));
  }
}

Object.assign(window, { YT: { Player: TrialPlayer } });
(window as { onYouTubeIframeAPIReady?: () => void }).onYouTubeIframeAPIReady?.();
