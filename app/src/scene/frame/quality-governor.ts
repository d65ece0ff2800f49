import type { Object3D, WebGLRenderer } from 'three';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { currentRuntime } from '../../runtime/runtime-object';
import type { DisplayMode, DisplaySettings } from '../../runtime/settings/display-settings';
import { type DeviceHardware, deviceLevelOf, type RenderProfile, renderProfileFor } from '../contracts/render-profile';
import { applyShadowProfile } from '../render/shadow-settings';
import { applyDeviceLoadCaps } from './device-load-caps';
import { createDeviceLoadMemory } from './device-load-memory';
import type { FrameScheduler } from './scheduler';

/** Detail of the window event "airport-quality-status". */
export type QualityStatus = RenderProfile & {
  mode: DisplayMode;
  /** Level of detail, 0 (most) to 3 (least). */
  level: number;
  /**
   * Level of the resolution, 0 (highest) to 3. It only goes down if a trial shows that fewer pixels make frames faster.
   */
  resolutionLevel: number;
  /** Share by which the last trial with fewer pixels shortened the frames. */
  resolutionGain: number | null;
};

export type QualityGovernorOptions = {
  renderer: Pick<WebGLRenderer, 'getPixelRatio' | 'setPixelRatio' | 'shadowMap'>;
  scene: Object3D;
  aircraftGroup: Object3D;
  settings: Pick<DisplaySettings, 'subscribe'>;
  pixelRatio?: number;
  coarse?: boolean;
  /** Size of the canvas, CSS pixels. */
  viewport(): { width: number; height: number };
  /**
   * Returns a text that changes with everything that affects frame times, such as the view. Measurements are only
   * compared while it is the same.
   */
  measurementKey(): string;
  hardware?: DeviceHardware;
  document?: Document;
  events?: EventTarget;
  runtime?: () => { native?: boolean; foreground?: boolean } | undefined;
  schedule?: (callback: () => void, ms: number) => unknown;
  cancel?: (timer: never) => void;
  onChange?(status: QualityStatus): void;
};
export type QualityGovernor = ReturnType<typeof createQualityGovernor>;

const START_LEVEL = 2;
const LIGHTEST_LEVEL = 3;
const WINDOW_MS = 1000;
const MAX_GAP_MS = 10_000;
/**
 * Thresholds for judging frame times. `interval` and `cpu` are shares of the time that the target frame rate leaves for
 * a frame.
 */
const SEVERE = { interval: 2, cpu: 1.5 };
const SLOW = { interval: 1.15, cpu: 0.65, longShare: 0.15 };
const GOOD = { interval: 1.08, cpuMs: 7, longShare: 0.03 };
const LONG_FRAME = 1.45;
/** How long a judgement must hold before the level of detail changes. */
const SEVERE_FOR_MS = 1000;
const SLOW_FOR_MS = 2000;
const GOOD_FOR_MS = 60_000;
/** How long frames are ignored after the level has changed, because the change itself slows them down. */
const LIGHTER_PAUSE_MS = 2500;
const RICHER_PAUSE_MS = 10_000;
/** A trial with a lower resolution. It stays only if frames become faster by `minGain`. */
const TRIAL = { ms: 3000, minGain: 0.1, fewerPixels: 0.95, againAfterMs: 120_000, abortedAgainAfterMs: 10_000 };

type Sum = { ms: number; frames: number };

/** Chooses the render profile by the user's display mode, the device's load and the measured frame times. */
export function createQualityGovernor({
  renderer,
  scene,
  aircraftGroup,
  settings,
  pixelRatio = globalThis.devicePixelRatio || 1,
  coarse = matchMedia('(pointer: coarse)').matches,
  viewport,
  measurementKey,
  hardware = navigator as DeviceHardware,
  document = globalThis.document,
  events = window,
  runtime = currentRuntime,
  schedule = setTimeout,
  cancel = clearTimeout,
  onChange = () => undefined,
}: QualityGovernorOptions) {
  const richestLevel = deviceLevelOf({
    hardwareConcurrency: hardware.hardwareConcurrency,
    deviceMemory: hardware.deviceMemory,
    coarse,
  });
  let mode: DisplayMode = 'auto';
  let level = START_LEVEL;
  let resolutionLevel = START_LEVEL;
  let profile: RenderProfile | undefined;
  let scheduler: Pick<FrameScheduler, 'setFPS' | 'hurry'> | undefined;
  /** Only the app reports the device's load. */
  const device = runtime()?.native
    ? createDeviceLoadMemory({ events, schedule, cancel, onChange: applyAnew })
    : undefined;

  // Sums since the last judgement.
  const measured = { ms: 0, cpuMs: 0, frames: 0, longFrames: 0 };
  let slowMs = 0;
  let goodMs = 0;
  let pausedUntil = 0;
  let lastSample: number | undefined;
  let lastKey: string | undefined;

  // State of the trial with a lower resolution.
  let probe: Sum | undefined;
  let trial: (Sum & { previousLevel: number; before: number }) | undefined;
  let probeBlocked = false;
  let nextProbeAt = 0;
  let resolutionGain: number | null = null;

  function compose(): RenderProfile {
    const { width, height } = viewport();
    const screen = { pixelRatio, coarse, width, height };
    const base = renderProfileFor(mode, { ...screen, level });
    if (mode === 'auto') {
      const resolution = renderProfileFor(mode, { ...screen, level: resolutionLevel });
      base.pixelRatio = resolution.pixelRatio;
      base.maxPixels = resolution.maxPixels;
    }
    return device ? applyDeviceLoadCaps(base, { ...device.load, mode }) : base;
  }

  function apply(next: RenderProfile = compose()): void {
    // three.js resizes the canvas even if the ratio is the same, which is slow.
    if (next.pixelRatio !== renderer.getPixelRatio()) renderer.setPixelRatio(next.pixelRatio);
    applyShadowProfile(renderer, scene, next);
    aircraftGroup.userData['effectQuality'] = next.effects;
    profile = next;
    scheduler?.setFPS(next.fps);
    scheduler?.hurry(); // a new size has cleared the canvas
    onChange({ ...next, mode, level, resolutionLevel, resolutionGain });
  }

  function clearWindow(): void {
    measured.ms = measured.cpuMs = measured.frames = measured.longFrames = 0;
  }

  function undoTrial(): void {
    if (!trial) return;
    resolutionLevel = trial.previousLevel;
    trial = undefined;
    apply();
  }

  function abortTrial(now: number): void {
    if (!trial) return;
    undoTrial();
    nextProbeAt = now + TRIAL.abortedAgainAfterMs;
    pausedUntil = now + LIGHTER_PAUSE_MS;
  }

  function reset(): void {
    undoTrial();
    lastSample = undefined;
    clearWindow();
    slowMs = goodMs = 0;
    probe = undefined;
    lastKey = undefined;
  }

  function stepLevel(delta: 1 | -1, now: number): void {
    level += delta;
    resolutionLevel = Math.min(resolutionLevel, level);
    probe = undefined;
    apply();
    slowMs = goodMs = 0;
    clearWindow();
    pausedUntil = now + (delta > 0 ? LIGHTER_PAUSE_MS : RICHER_PAUSE_MS);
  }

  /** Takes the script time and the timestamp of a frame, both in ms. */
  function observe(cpuMs: number, now: number): void {
    if (mode !== 'auto' || !isPageVisible(document)) {
      reset();
      return;
    }
    const key = measurementKey();
    if (key !== lastKey) {
      lastKey = key;
      probe = undefined;
      probeBlocked = false;
      resolutionGain = null;
      clearWindow();
      abortTrial(now);
    }
    const intervalMs = now - (lastSample ?? now);
    lastSample = now;
    if (!(intervalMs > 0 && intervalMs <= MAX_GAP_MS)) {
      abortTrial(now);
      probe = undefined;
      clearWindow();
      slowMs = goodMs = 0;
      return;
    }
    if (now < pausedUntil) return;

    const budgetMs = 1000 / (profile?.targetFPS ?? 60);
    measured.ms += intervalMs;
    measured.cpuMs += Math.max(0, cpuMs);
    measured.frames += 1;
    if (intervalMs > LONG_FRAME * budgetMs) measured.longFrames += 1;
    if (measured.ms >= WINDOW_MS) judge(budgetMs, now);
  }

  function judge(budgetMs: number, now: number): void {
    const { ms, frames } = measured;
    const interval = ms / frames;
    const cpu = measured.cpuMs / frames;
    const longShare = measured.longFrames / frames;
    clearWindow();
    const severe = interval > SEVERE.interval * budgetMs || cpu > SEVERE.cpu * budgetMs;
    const slow = interval > SLOW.interval * budgetMs || cpu > SLOW.cpu * budgetMs || longShare > SLOW.longShare;
    const good = interval < GOOD.interval * budgetMs && cpu < GOOD.cpuMs && longShare < GOOD.longShare;
    slowMs = slow ? slowMs + ms : Math.max(0, slowMs - ms);
    goodMs = good ? goodMs + ms : 0;

    if (trial) {
      trial.ms += ms;
      trial.frames += frames;
      if (trial.ms >= TRIAL.ms) endTrial(trial, now);
    } else if (slowMs >= (severe ? SEVERE_FOR_MS : SLOW_FOR_MS) && level < LIGHTEST_LEVEL) {
      stepLevel(1, now);
    } else if (goodMs >= GOOD_FOR_MS && (resolutionLevel > START_LEVEL || level > richestLevel)) {
      if (resolutionLevel > START_LEVEL) enrichResolution(now);
      else stepLevel(-1, now);
    } else if (slow && canProbe(now)) {
      probe ??= { ms: 0, frames: 0 };
      probe.ms += ms;
      probe.frames += frames;
      if (probe.ms >= TRIAL.ms) beginTrial(probe.ms / probe.frames, now);
    } else {
      probe = undefined;
    }
  }

  function enrichResolution(now: number): void {
    resolutionLevel -= 1;
    probe = undefined;
    slowMs = goodMs = 0;
    apply();
    pausedUntil = now + RICHER_PAUSE_MS;
  }

  const canProbe = (now: number): boolean =>
    level === LIGHTEST_LEVEL && !probeBlocked && resolutionLevel < LIGHTEST_LEVEL && now >= nextProbeAt;

  function beginTrial(before: number, now: number): void {
    probe = undefined;
    slowMs = goodMs = 0;
    const previousLevel = resolutionLevel;
    resolutionLevel += 1;
    const candidate = compose();
    if (candidate.pixelRatio < TRIAL.fewerPixels * profile!.pixelRatio) {
      trial = { previousLevel, before, ms: 0, frames: 0 };
      apply(candidate);
      pausedUntil = now + LIGHTER_PAUSE_MS;
    } else {
      resolutionLevel = previousLevel;
      probeBlocked = true;
      nextProbeAt = now + TRIAL.againAfterMs;
    }
  }

  function endTrial({ ms, frames, before, previousLevel }: NonNullable<typeof trial>, now: number): void {
    resolutionGain = 1 - ms / frames / before;
    const pays = resolutionGain >= TRIAL.minGain;
    probeBlocked = !pays;
    if (!pays) resolutionLevel = previousLevel;
    trial = probe = undefined;
    slowMs = goodMs = 0;
    apply();
    pausedUntil = now + LIGHTER_PAUSE_MS;
    nextProbeAt = now + TRIAL.againAfterMs;
  }

  function followMode(next: DisplayMode): void {
    mode = next;
    level = resolutionLevel = START_LEVEL;
    probe = trial = undefined;
    lastKey = lastSample = undefined;
    resolutionGain = null;
    nextProbeAt = pausedUntil = 0;
    probeBlocked = false;
    slowMs = goodMs = 0;
    clearWindow();
    apply();
  }

  function applyAnew(): void {
    reset();
    apply();
  }

  const life = new AbortController();
  onVisibilityChange(reset, life.signal, document);
  // calls back at once, which sets the first profile
  const unsubscribe = settings.subscribe((state) => followMode(state.mode));

  return {
    get profile(): RenderProfile {
      return profile!;
    },
    bindFrameBudget(bound: Pick<FrameScheduler, 'setFPS' | 'hurry'>): void {
      scheduler = bound;
      bound.setFPS(profile!.fps);
    },
    resize: applyAnew,
    observe,
    dispose(): void {
      life.abort();
      device?.dispose();
      unsubscribe();
    },
  };
}
