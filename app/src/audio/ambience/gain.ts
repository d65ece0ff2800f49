const SMALLEST_STEP = 0.003;
const SETTLE_S = 0.3;

/** Controls the volume of an audio element with a gain node, because iOS ignores the volume of the element. */
export function createGain(audio: HTMLAudioElement, context: AudioContext) {
  const node = context.createGain();
  node.gain.value = 0;
  node.connect(context.destination);
  const source = context.createMediaElementSource(audio);
  source.connect(node);
  let last = -1;
  const passOver = (cause: unknown) => console.warn('The audio graph did not follow', cause);

  return {
    get isRunning() {
      return context.state === 'running';
    },
    glideTo(target: number): void {
      if (Math.abs(target - last) < SMALLEST_STEP) return;
      last = target;
      node.gain.setTargetAtTime(target, context.currentTime, SETTLE_S);
    },
    resume: () => context.resume(),
    suspend(): void {
      if (context.state === 'running') context.suspend().catch(passOver);
    },
    dispose(): void {
      source.disconnect();
      node.disconnect();
      context.close().catch(passOver);
    },
  };
}
