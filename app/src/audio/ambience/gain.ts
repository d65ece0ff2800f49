/**
 * Routes an audio element through a gain node that starts silent, and fades it towards requested
 * volumes. `fadeTo` can be called every frame, because it drops targets close to the last accepted
 * one.
 */
const MIN_CHANGE = 0.003;
const FADE_TIME_CONSTANT_S = 0.3;

/** Controls the volume with a gain node, because iOS ignores `audio.volume`. */
export function createGain(audio: HTMLAudioElement, context: AudioContext) {
  const gainNode = context.createGain();
  gainNode.gain.value = 0;
  gainNode.connect(context.destination);
  const source = context.createMediaElementSource(audio);
  source.connect(gainNode);
  let lastTarget: number | undefined;
  const logFailure = (cause: unknown) => console.warn('The audio context could not be suspended or closed', cause);

  return {
    get isRunning() {
      return context.state === 'running';
    },
    fadeTo(target: number): void {
      // Compared with the last accepted target, not the last request, so a slow drift in tiny
      // steps still gets through once it adds up to 0.003.
      if (lastTarget !== undefined && Math.abs(target - lastTarget) < MIN_CHANGE) return;
      lastTarget = target;
      gainNode.gain.setTargetAtTime(target, context.currentTime, FADE_TIME_CONSTANT_S);
    },
    resume: () => context.resume(),
    suspend(): void {
      if (context.state === 'running') context.suspend().catch(logFailure);
    },
    dispose(): void {
      source.disconnect();
      gainNode.disconnect();
      context.close().catch(logFailure);
    },
  };
}
