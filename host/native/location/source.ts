import { type Device, isLocationAllowed } from '../device';
import type { GuidanceReplay } from './guidance-replay';
import { positionOnTrack, REPLAY_VARIANTS, TRACKS, type Track } from './tracks';

export type PositionFix = {
  coords: {
    latitude: number;
    longitude: number;
    accuracy: number;
    speed: number | null;
    heading: number | null;
    accuracyAuthorization: 'full' | 'reduced';
  };
  timestamp: number;
};
export type PositionReport = PositionFix | { error: number };

/** Error codes in reports, as in `GeolocationPositionError`. Browsers can also report its code 3, a timeout. */
export const PERMISSION_DENIED = 1;
const POSITION_UNAVAILABLE = 2;

/** Returns the simulated position at a time in epoch milliseconds, or undefined while there is no signal. */
type PositionAt = (time: number) => Omit<PositionFix['coords'], 'accuracy' | 'accuracyAuthorization'> | undefined;

type ReportPosition = (position: PositionReport) => void;

export type LocationSource = ReturnType<typeof createLocationSource>;

export const RECORDED_TRACK_KEY = 'host:track';

const REPORT_INTERVAL_MS = 1000;
const REPLAY_ACCURACY_M = 8;
/**
 * If the user only allows the approximate location, positions are rounded to this grid and reported with this accuracy.
 */
const APPROXIMATE = { accuracyM: 2000, gridDeg: 0.02 };

type LocationSourceOptions = {
  page: Window;
  device: Device;
  storage: Storage;
  guidanceReplay: GuidanceReplay;
  now?: () => number;
};

/**
 * Provides the device's position: from the browser, from a simulated track, or from a simulated traveller on the
 * route of the current guidance.
 */
export function createLocationSource({ page, device, storage, guidanceReplay, now = Date.now }: LocationSourceOptions) {
  // The host sets `__hostClock` on pages that use its simulated clock instead of the real time. The route guidance
  // needs a position for each second of that clock, so if the clock runs faster, positions are reported more often.
  const { __hostClock: hostClock } = page as { __hostClock?: { speed: number } };
  const reportIntervalMs = REPORT_INTERVAL_MS / (hostClock?.speed ?? 1);

  /**
   * Returns a fix as exact as the user allows: rounded, and without speed, if only the approximate location is allowed.
   */
  function limitPrecision(fix: PositionFix): PositionFix {
    if (device.state.locationPermission !== 'approximate') return fix;
    const roundToGrid = (degrees: number) => Math.round(degrees / APPROXIMATE.gridDeg) * APPROXIMATE.gridDeg;
    const { latitude, longitude } = fix.coords;
    return {
      timestamp: fix.timestamp,
      coords: {
        latitude: roundToGrid(latitude),
        longitude: roundToGrid(longitude),
        accuracy: APPROXIMATE.accuracyM,
        speed: null,
        heading: null,
        accuracyAuthorization: 'reduced',
      },
    };
  }

  /**
   * Returns the track that the user has chosen in the panel: one from `TRACKS`, or one loaded from a file. Returns
   * undefined if the positions have another source.
   */
  function findChosenTrack(): Track | undefined {
    const { locationSource } = device.state;
    if (locationSource !== 'recorded') return TRACKS.find(({ id }) => id === locationSource);
    const recordedTrack = storage.getItem(RECORDED_TRACK_KEY);
    return recordedTrack ? JSON.parse(recordedTrack) : undefined;
  }

  /**
   * Returns the function that calculates the simulated positions: on the route of the route guidance, or on the chosen
   * track. Returns undefined if the user has chosen neither in the panel.
   */
  function findSimulatedPositionAt(): PositionAt | undefined {
    const replayVariant = REPLAY_VARIANTS.find(({ id }) => id === device.state.locationSource);
    if (replayVariant) return (time) => guidanceReplay.positionAt(time, replayVariant.id);
    const track = findChosenTrack();
    if (!track) return undefined;
    return (time) => {
      const secondsOnTrack = (time - device.state.locationSession.startedAt) / 1000;
      return positionOnTrack(track, secondsOnTrack);
    };
  }

  function watchSimulation(positionAt: PositionAt, report: ReportPosition): () => void {
    const reportPosition = () => {
      const timestamp = now();
      const position = positionAt(timestamp);
      if (!position) return;
      const coords = { ...position, accuracy: REPLAY_ACCURACY_M, accuracyAuthorization: 'full' } as const;
      report(limitPrecision({ timestamp, coords }));
    };
    const timer = page.setInterval(reportPosition, reportIntervalMs);
    reportPosition();
    return () => page.clearInterval(timer);
  }

  function watchBrowserPosition(report: ReportPosition): () => void {
    const { geolocation } = page.navigator;
    if (!geolocation) return startFailedWatch(POSITION_UNAVAILABLE, report);
    let latestCoords: PositionFix['coords'] | undefined;
    const reportLatestPosition = () => {
      if (latestCoords) report(limitPrecision({ timestamp: now(), coords: latestCoords }));
    };
    const watchId = geolocation.watchPosition(
      ({ coords: { latitude, longitude, accuracy, speed, heading } }) => {
        latestCoords = { latitude, longitude, accuracy, speed, heading, accuracyAuthorization: 'full' };
        reportLatestPosition();
      },
      ({ code }) => {
        latestCoords = undefined;
        report({ error: code });
      },
      { enableHighAccuracy: true },
    );
    // browsers report a position only when it changes, phones repeat it regularly
    const timer = page.setInterval(reportLatestPosition, reportIntervalMs);
    return () => {
      geolocation.clearWatch(watchId);
      page.clearInterval(timer);
    };
  }

  /** Calls `report` with each new position, until the returned function is called. */
  function watch(report: ReportPosition): () => void {
    if (!isLocationAllowed(device.state)) return startFailedWatch(PERMISSION_DENIED, report);
    if (device.state.locationSource === 'browser') return watchBrowserPosition(report);
    const positionAt = findSimulatedPositionAt();
    return positionAt ? watchSimulation(positionAt, report) : startFailedWatch(POSITION_UNAVAILABLE, report);
  }

  return { watch, startOrEndReplay: guidanceReplay.followGuidance };
}

/** Reports an error, and then nothing more. The returned function does nothing, because there is no watch to stop. */
function startFailedWatch(error: number, report: ReportPosition): () => void {
  report({ error });
  return () => undefined;
}
