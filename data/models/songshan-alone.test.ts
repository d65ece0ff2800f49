/*
 * Builds the airport under two different fake times and compares the matrices of the clock hands,
 * which must not depend on the time of the build.
 */
import { InstancedMesh } from 'three';
import { afterEach, expect, test, vi } from 'vitest';
import type { SongshanData } from '../../app/src/airports/songshan/scene-data';
import { pageNow } from '../../app/src/runtime/requests/page-clock';
import { readGeneratedFile } from '../lib/made-files';
import { buildSongshanWithNeighbours } from './songshan-alone';

afterEach(() => vi.useRealTimers());

test('the clock tower shows the same time in every build, and the page clock runs on afterwards', () => {
  const data = JSON.parse(readGeneratedFile('build/packages/RCSS/airport.json').toString()) as SongshanData;
  const [morning, afternoon] = ['2026-03-01T08:00+08:00', '2026-03-01T15:20+08:00'].map((time) => {
    vi.useFakeTimers({ now: Date.parse(time) });
    const { root } = buildSongshanWithNeighbours({ ...data, roads: [], context: [] });
    // Runs after the build, so it fails if the builder leaves its own fixed time in the page
    // clock.
    expect(pageNow()).toBe(Date.parse(time));
    const hands = root.getObjectByName('Clock hands');
    expect(hands).toBeInstanceOf(InstancedMesh);
    // Copies the typed array into a plain one, so `toEqual` compares the numbers one by one.
    return [...(hands as InstancedMesh).instanceMatrix.array];
  });
  expect(afternoon).toEqual(morning);
});
