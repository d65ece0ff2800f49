import type { Device } from '../device';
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
/** Error codes as in browsers: 1 permission denied, 2 unavailable, 3 timed out. */
export type PositionReport = PositionFix | { error: number };

type PositionAt = (time: number) => Omit<PositionFix['coords'], 'accuracy' | 'accuracyAuthorization'> | undefined;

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
  guidance: GuidanceReplay;
  now?: () => number;
};

/**
 * Provides the device's position: from the browser, from a simulated track, or from a simulated traveller on the
 * route of the current guidance.
 */
export function createLocationSource({ page, device, storage, guidance, now = Date.now }: LocationSourceOptions) {
  /** The host's clock, if the page uses it instead of the real time. */
  const { __hostClock: clock } = page as { __hostClock?: { speed: number } };
  // If the host's clock runs faster, positions are reported more often. The route guidance needs them at short
  // intervals of its own time.
  const periodMs = REPORT_INTERVAL_MS / (clock?.speed ?? 1);

  function findTrack(): Track | undefined {
    const { locationSource: id } = device.state;
    if (id !== 'recorded') return TRACKS.find((track) => track.id === id);
    const recorded = storage.getItem(RECORDED_TRACK_KEY);
    return recorded ? JSON.parse(recorded) : undefined;
  }

  function applyPermission(fix: PositionFix): PositionFix {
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
   * Returns the function that calculates the simulated position at a time. Returns undefined if the positions come from
   * the browser.
   */
  function findPlayer(): PositionAt | undefined {
    const variant = REPLAY_VARIANTS.find(({ id }) => id === device.state.locationSource);
    if (variant) return (time) => guidance.placeAt(time, variant.id);
    const track = findTrack();
    return track && ((time) => positionOnTrack(track, (time - device.state.locationSession.startedAt) / 1000));
  }

  function replayPositions(placeAt: PositionAt, report: (position: PositionReport) => void): () => void {
    const step = () => {
      const timestamp = now();
      const place = placeAt(timestamp);
      if (place)
        report(
          applyPermission({
            timestamp,
            coords: { ...place, accuracy: REPLAY_ACCURACY_M, accuracyAuthorization: 'full' },
          }),
        );
    };
    const timer = page.setInterval(step, periodMs);
    step();
    return () => page.clearInterval(timer);
  }

  function watchBrowser(report: (position: PositionReport) => void): () => void {
    const { geolocation } = page.navigator;
    if (!geolocation) {
      report({ error: 2 });
      return () => undefined;
    }
    let coords: PositionFix['coords'] | undefined;
    const repeatPosition = () => coords && report(applyPermission({ timestamp: now(), coords }));
    const watch = geolocation.watchPosition(
      ({ coords: { latitude, longitude, accuracy, speed, heading } }) => {
        coords = { latitude, longitude, accuracy, speed, heading, accuracyAuthorization: 'full' };
        repeatPosition();
      },
      ({ code }) => {
        coords = undefined;
        report({ error: code });
      },
      { enableHighAccuracy: true },
    );
    // browsers report a position only when it changes, phones repeat it regularly
    const timer = page.setInterval(repeatPosition, periodMs);
    return () => {
      geolocation.clearWatch(watch);
      page.clearInterval(timer);
    };
  }

  /** Calls `report` with each new position, until the returned function is called. */
  function watch(report: (position: PositionReport) => void): () => void {
    const { locationSource, locationPermission } = device.state;
    const player = findPlayer();
    const isRefused = locationPermission === 'ask' || locationPermission === 'denied';
    if (isRefused || locationSource === 'off' || (locationSource !== 'browser' && !player)) {
      report({ error: isRefused ? 1 : 2 });
      return () => undefined;
    }
    return player ? replayPositions(player, report) : watchBrowser(report);
  }

  return { watch, followGuidance: guidance.follow };
}
