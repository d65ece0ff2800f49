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
   * Level of the resolution, 0 (highest) to 3 (lowest). The resolution is lowered only if a trial shows that fewer
   * pixels make frames faster.
   */
  resolutionLevel: number;
  /** How much less time a frame took when fewer pixels were last tried, as a share (0.2 = 20 % less). */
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

const START_REDUCTION = 2;
const MAX_REDUCTION = 3;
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
const REDUCTION_PAUSE_MS = 2500;
const INCREASE_PAUSE_MS = 10_000;
/** A trial with a lower resolution. It stays only if frames become faster by `minGain`. */
const TRIAL = {
  durationMs: 3000,
  minGain: 0.1,
  maxPixelRatioShare: 0.95,
  intervalMs: 120_000,
  retryAfterAbortMs: 10_000,
};

type FrameTimes = { ms: number; frames: number };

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
  const minReduction = deviceLevelOf({
    hardwareConcurrency: hardware.hardwareConcurrency,
    deviceMemory: hardware.deviceMemory,
    coarse,
  });
  let mode: DisplayMode = 'auto';
  // By how much detail and resolution are reduced, 0 (not at all) to 3.
  let detailReduction = START_REDUCTION;
  let resolutionReduction = START_REDUCTION;
  let profile: RenderProfile | undefined;
  let scheduler: Pick<FrameScheduler, 'setFPS' | 'forceNextFrame'> | undefined;
  /** Undefined in browsers, because only the native app reports the device's load. */
  const deviceLoad = runtime()?.native
    ? createDeviceLoadMemory({ events, schedule, cancel, onChange: resetAndApply })
    : undefined;

  // Sums since the last judgement.
  const measured = { ms: 0, cpuMs: 0, frames: 0, longFrames: 0 };
  let slowMs = 0;
  let goodMs = 0;
  let pausedUntil = 0;
  let lastFrameAt: number | undefined;
  let lastMeasurementKey: string | undefined;

  // State of the trial with a lower resolution.
  let baseline: FrameTimes | undefined;
  let trial: (FrameTimes & { previousReduction: number; frameMsBefore: number }) | undefined;
  /** Whether fewer pixels would not make frames faster in the present view. */
  let isTrialPointless = false;
  let nextTrialAt = 0;
  let resolutionGain: number | null = null;

  function createProfile(resolutionLevel = resolutionReduction): RenderProfile {
    const { width, height } = viewport();
    const screen = { pixelRatio, coarse, width, height };
    const base = renderProfileFor(mode, { ...screen, level: detailReduction });
    if (mode === 'auto') {
      const resolution = renderProfileFor(mode, { ...screen, level: resolutionLevel });
      base.pixelRatio = resolution.pixelRatio;
      base.maxPixels = resolution.maxPixels;
    }
    return deviceLoad ? applyDeviceLoadCaps(base, { ...deviceLoad.load, mode }) : base;
  }

  function apply(next: RenderProfile = createProfile()): void {
    // three.js resizes the canvas even if the ratio is the same, which is slow.
    if (next.pixelRatio !== renderer.getPixelRatio()) renderer.setPixelRatio(next.pixelRatio);
    applyShadowProfile(renderer, scene, next);
    aircraftGroup.userData['effectQuality'] = next.effects;
    profile = next;
    scheduler?.setFPS(next.fps);
    scheduler?.forceNextFrame(); // a new size has cleared the canvas
    onChange({ ...next, mode, level: detailReduction, resolutionLevel: resolutionReduction, resolutionGain });
  }

  function clearMeasurement(): void {
    measured.ms = measured.cpuMs = measured.frames = measured.longFrames = 0;
  }

  function undoTrial(): void {
    if (!trial) return;
    resolutionReduction = trial.previousReduction;
    trial = undefined;
    apply();
  }

  function abortTrial(now: number): void {
    if (!trial) return;
    undoTrial();
    nextTrialAt = now + TRIAL.retryAfterAbortMs;
    pausedUntil = now + REDUCTION_PAUSE_MS;
  }

  function reset(): void {
    undoTrial();
    lastFrameAt = undefined;
    clearMeasurement();
    slowMs = goodMs = 0;
    baseline = undefined;
    lastMeasurementKey = undefined;
  }

  function reduceDetail(now: number): void {
    setDetailReduction(detailReduction + 1);
    pausedUntil = now + REDUCTION_PAUSE_MS;
  }

  function increaseDetail(now: number): void {
    setDetailReduction(detailReduction - 1);
    pausedUntil = now + INCREASE_PAUSE_MS;
  }

  function setDetailReduction(newReduction: number): void {
    detailReduction = newReduction;
    resolutionReduction = Math.min(resolutionReduction, detailReduction);
    baseline = undefined;
    apply();
    slowMs = goodMs = 0;
    clearMeasurement();
  }

  /** Takes the script time and the timestamp of a frame, both in ms. */
  function observe(cpuMs: number, now: number): void {
    if (mode !== 'auto' || !isPageVisible(document)) {
      reset();
      return;
    }
    const key = measurementKey();
    if (key !== lastMeasurementKey) {
      lastMeasurementKey = key;
      baseline = undefined;
      isTrialPointless = false;
      resolutionGain = null;
      clearMeasurement();
      abortTrial(now);
    }
    const intervalMs = now - (lastFrameAt ?? now);
    lastFrameAt = now;
    if (!(intervalMs > 0 && intervalMs <= MAX_GAP_MS)) {
      abortTrial(now);
      baseline = undefined;
      clearMeasurement();
      slowMs = goodMs = 0;
      return;
    }
    if (now < pausedUntil) return;

    const budgetMs = 1000 / (profile?.targetFPS ?? 60);
    measured.ms += intervalMs;
    measured.cpuMs += Math.max(0, cpuMs);
    measured.frames += 1;
    if (intervalMs > LONG_FRAME * budgetMs) measured.longFrames += 1;
    if (measured.ms >= WINDOW_MS) judgeFrameTimes(budgetMs, now);
  }

  function judgeFrameTimes(budgetMs: number, now: number): void {
    const { ms, frames } = measured;
    const interval = ms / frames;
    const cpu = measured.cpuMs / frames;
    const longShare = measured.longFrames / frames;
    clearMeasurement();
    const isSevere = interval > SEVERE.interval * budgetMs || cpu > SEVERE.cpu * budgetMs;
    const isSlow = interval > SLOW.interval * budgetMs || cpu > SLOW.cpu * budgetMs || longShare > SLOW.longShare;
    const isGood = interval < GOOD.interval * budgetMs && cpu < GOOD.cpuMs && longShare < GOOD.longShare;
    slowMs = isSlow ? slowMs + ms : Math.max(0, slowMs - ms);
    goodMs = isGood ? goodMs + ms : 0;

    if (trial) {
      trial.ms += ms;
      trial.frames += frames;
      if (trial.ms >= TRIAL.durationMs) endResolutionTrial(trial, now);
    } else if (slowMs >= (isSevere ? SEVERE_FOR_MS : SLOW_FOR_MS) && detailReduction < MAX_REDUCTION) {
      reduceDetail(now);
    } else if (goodMs >= GOOD_FOR_MS && resolutionReduction > START_REDUCTION) {
      increaseResolution(now);
    } else if (goodMs >= GOOD_FOR_MS && detailReduction > minReduction) {
      increaseDetail(now);
    } else if (isSlow && canStartTrial(now)) {
      baseline ??= { ms: 0, frames: 0 };
      baseline.ms += ms;
      baseline.frames += frames;
      if (baseline.ms >= TRIAL.durationMs) tryLowerResolution(baseline.ms / baseline.frames, now);
    } else {
      baseline = undefined;
    }
  }

  function increaseResolution(now: number): void {
    resolutionReduction -= 1;
    baseline = undefined;
    slowMs = goodMs = 0;
    apply();
    pausedUntil = now + INCREASE_PAUSE_MS;
  }

  /** A lower resolution is tried only after everything else has been reduced. */
  function canStartTrial(now: number): boolean {
    const canReduceOnlyResolution = detailReduction === MAX_REDUCTION && resolutionReduction < MAX_REDUCTION;
    return canReduceOnlyResolution && !isTrialPointless && now >= nextTrialAt;
  }

  /** Lowers the resolution for a few seconds, to find out whether frames then take less time than `frameMsBefore`. */
  function tryLowerResolution(frameMsBefore: number, now: number): void {
    baseline = undefined;
    slowMs = goodMs = 0;
    const trialProfile = createProfile(resolutionReduction + 1);
    const hasFarFewerPixels = trialProfile.pixelRatio < TRIAL.maxPixelRatioShare * profile!.pixelRatio;
    if (!hasFarFewerPixels) {
      isTrialPointless = true;
      nextTrialAt = now + TRIAL.intervalMs;
      return;
    }
    trial = { previousReduction: resolutionReduction, frameMsBefore, ms: 0, frames: 0 };
    resolutionReduction += 1;
    apply(trialProfile);
    pausedUntil = now + REDUCTION_PAUSE_MS;
  }

  function endResolutionTrial(
    { ms, frames, frameMsBefore, previousReduction }: NonNullable<typeof trial>,
    now: number,
  ): void {
    const frameMs = ms / frames;
    resolutionGain = 1 - frameMs / frameMsBefore;
    const isWorthwhile = resolutionGain >= TRIAL.minGain;
    isTrialPointless = !isWorthwhile;
    if (!isWorthwhile) resolutionReduction = previousReduction;
    trial = baseline = undefined;
    slowMs = goodMs = 0;
    apply();
    pausedUntil = now + REDUCTION_PAUSE_MS;
    nextTrialAt = now + TRIAL.intervalMs;
  }

  function onModeChange(next: DisplayMode): void {
    mode = next;
    detailReduction = resolutionReduction = START_REDUCTION;
    baseline = trial = undefined;
    lastMeasurementKey = lastFrameAt = undefined;
    resolutionGain = null;
    nextTrialAt = pausedUntil = 0;
    isTrialPointless = false;
    slowMs = goodMs = 0;
    clearMeasurement();
    apply();
  }

  function resetAndApply(): void {
    reset();
    apply();
  }

  const lifetime = new AbortController();
  onVisibilityChange(reset, lifetime.signal, document);
  // calls back at once, which sets the first profile
  const unsubscribe = settings.subscribe((state) => onModeChange(state.mode));

  return {
    get profile(): RenderProfile {
      return profile!;
    },
    bindFrameBudget(bound: Pick<FrameScheduler, 'setFPS' | 'forceNextFrame'>): void {
      scheduler = bound;
      bound.setFPS(profile!.fps);
    },
    resize: resetAndApply,
    observe,
    dispose(): void {
      lifetime.abort();
      deviceLoad?.dispose();
      unsubscribe();
    },
  };
}
