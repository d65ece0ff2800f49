// Replaces the YouTube player during development. Airport pages use that player for the radio of the control tower.
// This one plays only noise, so that the radio's controls can be tried out without YouTube.

import { type EmbeddedPlayer, PLAYER_STATE, type PlayerEvents } from '../../app/src/audio/tower/service';

const HISS = { loopS: 2, centreHz: 1700, gain: 0.05 };
/**
 * An AudioContext does not report that the browser blocks its sound. If it is not running after this time, the player
 * reports that playing was blocked.
 */
const BLOCKED_AFTER_MS = 1500;

function createRadioNoise() {
  const context = new AudioContext();
  const buffer = context.createBuffer(1, HISS.loopS * context.sampleRate, context.sampleRate);
  const whiteNoise = Float32Array.from({ length: buffer.length }, () => 2 * Math.random() - 1);
  buffer.copyToChannel(whiteNoise, 0);
  const noise = new AudioBufferSourceNode(context, { buffer, loop: true });
  const radioFilter = new BiquadFilterNode(context, { type: 'bandpass', frequency: HISS.centreHz });
  const volume = new GainNode(context, { gain: 0 });
  noise.connect(radioFilter).connect(volume).connect(context.destination);
  noise.start();
  return { context, volume };
}

class StandInPlayer implements EmbeddedPlayer {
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
    this.reportState(PLAYER_STATE.buffering);
    void context.resume().then(() => {
      if (this.wantsToPlay) this.reportState(PLAYER_STATE.playing);
    });
    setTimeout(() => {
      if (this.wantsToPlay && context.state !== 'running') this.events.onAutoplayBlocked();
    }, BLOCKED_AFTER_MS);
  }

  pauseVideo(): void {
    if (!this.wantsToPlay) return;
    this.wantsToPlay = false;
    void this.hiss?.context.suspend();
    this.reportState(PLAYER_STATE.paused);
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

  private reportState(state: number): void {
    setTimeout(() => this.events.onStateChange({ data: state }));
  }
}

Object.assign(window, { YT: { Player: StandInPlayer } });
(window as { onYouTubeIframeAPIReady?: () => void }).onYouTubeIframeAPIReady?.();
