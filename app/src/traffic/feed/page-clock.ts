import { MathUtils } from 'three';

/** A wrong server clock moves the page no further than this from the device's. */
const MAX_OFFSET_S = 15;
/** Servers tell whole seconds, and answers take their time: to follow each of them would stop and start the scene. */
const UNSURE_S = 1.5;

export type PageClock = {
  /** Unix seconds, as the server counts them. */
  now(): number;
  /** Takes the server's time from an answer that has just arrived, so many seconds after it was asked for. */
  follow(serverTime: number, waitedS?: number): void;
};

export function createPageClock(deviceNow = () => Date.now() / 1000): PageClock {
  let offset = 0;
  return {
    now: () => deviceNow() + offset,
    follow(serverTime, waitedS = 0) {
      const next = MathUtils.clamp(serverTime - deviceNow(), -MAX_OFFSET_S, MAX_OFFSET_S);
      // The server may have read its clock at any moment of the wait.
      if (next > offset + UNSURE_S || next + waitedS < offset - UNSURE_S) offset = next;
    },
  };
}
