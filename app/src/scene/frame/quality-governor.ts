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
  /** Share of the frame time that the last trial with a lower resolution saved (0.2 = 20 %). Null without a trial. */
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
 * Thresholds for judging frame times. `interval` (time between two frames) and `cpu` (script time of a frame) are
 * multiples of the time that the target frame rate leaves for a frame. `longShare` is a share of all frames.
 */
const SEVERE = { interval: 2, cpu: 1.5 };
const SLOW = { interval: 1.15, cpu: 0.65, longShare: 0.15 };
const GOOD = { interval: 1.08, cpuMs: 7, longShare: 0.03 };
const LONG_FRAME = 1.45;
/** How long frame times must stay severe, slow or good before the level of detail changes. */
const SEVERE_FOR_MS = 1000;
const SLOW_FOR_MS = 2000;
const GOOD_FOR_MS = 60_000;
/**
 * How long frame times are not measured after detail or resolution were reduced or increased, because the change itself
 * slows frames down.
 */
const MEASURING_PAUSE_MS = { afterReduction: 2500, afterIncrease: 10_000 };
/** A trial with a lower resolution. It stays only if frames become faster by `minGain`. */
const RESOLUTION_TRIAL = {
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
  coarse: hasCoarsePointer = matchMedia('(pointer: coarse)').matches,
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
    coarse: hasCoarsePointer,
  });
  let mode: DisplayMode = 'auto';
  // Steps by which the detail and the resolution are reduced, from 0 (not at all) to 3.
  let detailReduction = START_REDUCTION;
  let resolutionReduction = START_REDUCTION;
  let profile: RenderProfile | undefined;
  let scheduler: Pick<FrameScheduler, 'setFPS' | 'forceNextFrame'> | undefined;
  /** Undefined in browsers, because only the native app reports the device's load. */
  const deviceLoad = runtime()?.native
    ? createDeviceLoadMemory({ events, schedule, cancel, onChange: restartMeasuringAndApplyProfile })
    : undefined;

  /** Totals since `judgeFrameTimes` was last called. */
  const measured = { ms: 0, cpuMs: 0, frames: 0, longFrames: 0 };
  let slowMs = 0;
  let goodMs = 0;
  let measuringPausedUntil = 0;
  let lastFrameAt: number | undefined;
  let lastMeasurementKey: string | undefined;

  let timesBeforeTrial: FrameTimes | undefined;
  let resolutionTrial: (FrameTimes & { previousReduction: number; frameMsBefore: number }) | undefined;
  /** True once a lower resolution has proved useless in the present view. */
  let isLowerResolutionUseless = false;
  let nextTrialAt = 0;
  let resolutionGain: number | null = null;

  function createProfile(newResolutionReduction = resolutionReduction): RenderProfile {
    const { width, height } = viewport();
    const screen = { pixelRatio, coarse: hasCoarsePointer, width, height };
    const newProfile = renderProfileFor(mode, { ...screen, level: detailReduction });
    if (mode === 'auto') {
      const resolutionProfile = renderProfileFor(mode, { ...screen, level: newResolutionReduction });
      newProfile.pixelRatio = resolutionProfile.pixelRatio;
      newProfile.maxPixels = resolutionProfile.maxPixels;
    }
    return deviceLoad ? applyDeviceLoadCaps(newProfile, { ...deviceLoad.load, mode }) : newProfile;
  }

  function applyProfile(newProfile: RenderProfile = createProfile()): void {
    // three.js resizes the canvas even if the ratio is the same, which is slow.
    if (newProfile.pixelRatio !== renderer.getPixelRatio()) renderer.setPixelRatio(newProfile.pixelRatio);
    applyShadowProfile(renderer, scene, newProfile);
    aircraftGroup.userData['effectQuality'] = newProfile.effects;
    profile = newProfile;
    scheduler?.setFPS(newProfile.fps);
    scheduler?.forceNextFrame(); // a new size has cleared the canvas
    onChange({ ...newProfile, mode, level: detailReduction, resolutionLevel: resolutionReduction, resolutionGain });
  }

  function clearMeasurement(): void {
    measured.ms = measured.cpuMs = measured.frames = measured.longFrames = 0;
  }

  /** Forgets how fast frames were until now, because this says nothing about the following ones. */
  function forgetFrameTimes(): void {
    clearMeasurement();
    slowMs = goodMs = 0;
    timesBeforeTrial = undefined;
  }

  function undoResolutionTrial(): void {
    if (!resolutionTrial) return;
    resolutionReduction = resolutionTrial.previousReduction;
    resolutionTrial = undefined;
    applyProfile();
  }

  function abortResolutionTrial(now: number): void {
    if (!resolutionTrial) return;
    undoResolutionTrial();
    nextTrialAt = now + RESOLUTION_TRIAL.retryAfterAbortMs;
    measuringPausedUntil = now + MEASURING_PAUSE_MS.afterReduction;
  }

  function restartMeasuring(): void {
    undoResolutionTrial();
    forgetFrameTimes();
    lastFrameAt = undefined;
    lastMeasurementKey = undefined;
  }

  function reduceDetail(now: number): void {
    setDetailReduction(detailReduction + 1);
    measuringPausedUntil = now + MEASURING_PAUSE_MS.afterReduction;
  }

  function increaseDetail(now: number): void {
    setDetailReduction(detailReduction - 1);
    measuringPausedUntil = now + MEASURING_PAUSE_MS.afterIncrease;
  }

  /** The resolution is never reduced by more steps than the detail. */
  function setDetailReduction(newReduction: number): void {
    detailReduction = newReduction;
    resolutionReduction = Math.min(resolutionReduction, detailReduction);
    applyProfile();
    forgetFrameTimes();
  }

  /** Takes the script time and the timestamp of a frame, both in ms. */
  function observe(cpuMs: number, now: number): void {
    if (mode !== 'auto' || !isPageVisible(document)) {
      restartMeasuring();
      return;
    }
    const key = measurementKey();
    if (key !== lastMeasurementKey) {
      lastMeasurementKey = key;
      timesBeforeTrial = undefined;
      isLowerResolutionUseless = false;
      resolutionGain = null;
      clearMeasurement();
      abortResolutionTrial(now);
    }
    const intervalMs = now - (lastFrameAt ?? now);
    lastFrameAt = now;
    const isIntervalValid = intervalMs > 0 && intervalMs <= MAX_GAP_MS;
    if (!isIntervalValid) {
      abortResolutionTrial(now);
      forgetFrameTimes();
      return;
    }
    if (now < measuringPausedUntil) return;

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

    if (resolutionTrial) {
      resolutionTrial.ms += ms;
      resolutionTrial.frames += frames;
      if (resolutionTrial.ms >= RESOLUTION_TRIAL.durationMs) endResolutionTrial(resolutionTrial, now);
    } else if (slowMs >= (isSevere ? SEVERE_FOR_MS : SLOW_FOR_MS) && detailReduction < MAX_REDUCTION) {
      reduceDetail(now);
    } else if (goodMs >= GOOD_FOR_MS && resolutionReduction > START_REDUCTION) {
      increaseResolution(now);
    } else if (goodMs >= GOOD_FOR_MS && detailReduction > minReduction) {
      increaseDetail(now);
    } else if (isSlow && canStartResolutionTrial(now)) {
      timesBeforeTrial ??= { ms: 0, frames: 0 };
      timesBeforeTrial.ms += ms;
      timesBeforeTrial.frames += frames;
      if (timesBeforeTrial.ms >= RESOLUTION_TRIAL.durationMs)
        tryLowerResolution(timesBeforeTrial.ms / timesBeforeTrial.frames, now);
    } else {
      timesBeforeTrial = undefined;
    }
  }

  function increaseResolution(now: number): void {
    resolutionReduction -= 1;
    forgetFrameTimes();
    applyProfile();
    measuringPausedUntil = now + MEASURING_PAUSE_MS.afterIncrease;
  }

  /** A lower resolution is tried only after everything else has been reduced. */
  function canStartResolutionTrial(now: number): boolean {
    const canReduceOnlyResolution = detailReduction === MAX_REDUCTION && resolutionReduction < MAX_REDUCTION;
    return canReduceOnlyResolution && !isLowerResolutionUseless && now >= nextTrialAt;
  }

  /** Lowers the resolution for a few seconds, to find out whether frames then take less time than `frameMsBefore`. */
  function tryLowerResolution(frameMsBefore: number, now: number): void {
    forgetFrameTimes();
    const trialProfile = createProfile(resolutionReduction + 1);
    const hasFarFewerPixels = trialProfile.pixelRatio < RESOLUTION_TRIAL.maxPixelRatioShare * profile!.pixelRatio;
    if (!hasFarFewerPixels) {
      isLowerResolutionUseless = true;
      nextTrialAt = now + RESOLUTION_TRIAL.intervalMs;
      return;
    }
    resolutionTrial = { previousReduction: resolutionReduction, frameMsBefore, ms: 0, frames: 0 };
    resolutionReduction += 1;
    applyProfile(trialProfile);
    measuringPausedUntil = now + MEASURING_PAUSE_MS.afterReduction;
  }

  function endResolutionTrial(
    { ms, frames, frameMsBefore, previousReduction }: NonNullable<typeof resolutionTrial>,
    now: number,
  ): void {
    const frameMs = ms / frames;
    resolutionGain = 1 - frameMs / frameMsBefore;
    const isWorthwhile = resolutionGain >= RESOLUTION_TRIAL.minGain;
    isLowerResolutionUseless = !isWorthwhile;
    if (!isWorthwhile) resolutionReduction = previousReduction;
    resolutionTrial = undefined;
    forgetFrameTimes();
    applyProfile();
    measuringPausedUntil = now + MEASURING_PAUSE_MS.afterReduction;
    nextTrialAt = now + RESOLUTION_TRIAL.intervalMs;
  }

  function restartInMode(newMode: DisplayMode): void {
    mode = newMode;
    detailReduction = resolutionReduction = START_REDUCTION;
    resolutionTrial = undefined;
    forgetFrameTimes();
    lastMeasurementKey = lastFrameAt = undefined;
    resolutionGain = null;
    nextTrialAt = measuringPausedUntil = 0;
    isLowerResolutionUseless = false;
    applyProfile();
  }

  function restartMeasuringAndApplyProfile(): void {
    restartMeasuring();
    applyProfile();
  }

  const lifetime = new AbortController();
  onVisibilityChange(restartMeasuring, lifetime.signal, document);
  // calls back at once, which sets the first profile
  const unsubscribe = settings.subscribe((state) => restartInMode(state.mode));

  return {
    get profile(): RenderProfile {
      return profile!;
    },
    bindFrameBudget(bound: Pick<FrameScheduler, 'setFPS' | 'forceNextFrame'>): void {
      scheduler = bound;
      bound.setFPS(profile!.fps);
    },
    resize: restartMeasuringAndApplyProfile,
    observe,
    dispose(): void {
      lifetime.abort();
      deviceLoad?.dispose();
      unsubscribe();
    },
  };
}
