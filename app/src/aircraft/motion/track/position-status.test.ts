/*
 * Pins the order in which status rules win, the wording of simulated phases and the line that
 * credits position sources. Each table row supplies the arguments of one call and the result
 * expected from it. Several status rows satisfy more than one rule at once, so reordering the
 * checks in `positionStatusOf` makes them fail.
 */
import { expect, test } from 'vitest';
import { POSITION_SOURCES } from '../../../core/sources';
import { simulationPhaseText } from '../phase-text';
import { positionSourceLine, positionStatusOf } from './position-status';

/**
 * Title, aircraft, options and the expected part of the status.
 */
type Case = [string, Parameters<typeof positionStatusOf>[0], Parameters<typeof positionStatusOf>[1], object];

/**
 * `modelLanding` alone makes the status simulated; the bracketed ending of the phase must vanish
 * from the shown text.
 */
const landing = { modelLanding: true, phase: '最後進場（模型推估）' };
// Some rows sit at limits: an age of 12.7 is floored to 12 and -3 is raised to 0, while 4 km/h
// still counts as standing because the comparison is strict.
test.each<Case>([
  [
    'lost beats everything',
    { renderState: landing },
    { lost: true, age: 12.7, goAround: '疑似復飛' },
    { kind: 'last', phase: '最後位置 · 非即時 · 12 秒前' },
  ],
  [
    'an age below zero',
    { position_kind: 'last_observed' },
    { age: -3 },
    { kind: 'last', phase: '最後位置 · 非即時 · 0 秒前' },
  ],
  [
    'a go-around beats a modelled landing',
    { renderState: landing },
    { goAround: '疑似復飛' },
    { kind: 'observed', phase: '疑似復飛', tag: '觀測趨勢待確認' },
  ],
  [
    'a predicted go-around',
    { predicted: true },
    { goAround: '疑似復飛' },
    { kind: 'prediction', phase: '位置推估 · 疑似復飛' },
  ],
  [
    'a model beats a prediction',
    { renderState: { ...landing, predicted: true } },
    {},
    { kind: 'model', phase: '模擬 · 最後進場', tag: '降落／滑行模擬', simulation: true },
  ],
  [
    'a modelled take-off without words',
    { renderState: { modelTakeoff: true } },
    {},
    { phase: '模擬 · 起飛', tag: '起飛模擬' },
  ],
  ['a ground continuation', {}, { model: true }, { phase: '模擬 · 地面動作', tag: '地面模擬' }],
  [
    'a prediction',
    { renderState: { predicted: true }, vertical_rate: -300 },
    {},
    { kind: 'prediction', phase: '位置推估 · 下降', tag: '位置推估 · 非新觀測' },
  ],
  ['nothing new', { renderState: { waiting: true } }, {}, { kind: 'waiting', phase: '等待新觀測' }],
  ['found elsewhere', { renderState: { recoveryUnaligned: true } }, { recovered: true }, { phase: '觀測位置標記' }],
  ['found again', {}, { recovered: true }, { phase: '地面觀測已恢復' }],
  [
    'at 4 km/h it stands',
    { on_ground: true, speed_kmh: 4 },
    {},
    { phase: '地面停留', tag: '即時位置觀測', simulation: false },
  ],
  ['above it moves', { on_ground: true, speed_kmh: 4.1 }, {}, { phase: '地面移動' }],
  ['it rolls, and no speed came', { on_ground: true, renderState: { speed: 75 } }, {}, { phase: '地面移動' }],
  ['it climbs', { vertical_rate: 251 }, {}, { phase: '爬升' }],
  ['no rate at all', undefined, undefined, { kind: 'observed', phase: '空中' }],
])('%s', (_case, aircraft, options, expected) => {
  // `toMatchObject` ignores fields that a row leaves out, so a row without `kind` does not check
  // it. Undefined arguments select the defaults, empty objects.
  expect(positionStatusOf(aircraft, options)).toMatchObject(expected);
});

// Full-width and ASCII brackets are both covered, as are a text that must stay unchanged and an
// empty one that needs default words.
test.each([
  ['滑行（模型估算）', '模擬 · 滑行'],
  ['滑行 (模型銜接)', '模擬 · 滑行'],
  ['地面模擬中', '地面模擬中'],
  ['', '模擬 · 模型動作'],
])('the modelled phase "%s" is shown as "%s"', (text, shown) => {
  expect(simulationPhaseText(text)).toBe(shown);
});

const aggregator = POSITION_SOURCES.aggregator.name;
const live = (source: string) => ({ source, status: 'live' });
// Names are trimmed before duplicates go, so ' A ' and 'A' give one A. A `sources` list takes
// precedence over `source` even if none of its entries is active. The backup mark needs the
// aggregator to be the sole name, so adding A removes it.
test.each([
  [{ sources: [live(' A '), live('A'), { source: 'B', status: 'delayed' }] }, '航機位置：A＋B ↗'],
  [{ sources: [{ source: 'A', status: 'unavailable' }], source: 'A' }, '航機位置：暫無有效來源 ↗'],
  [{ source: aggregator, fallback_active: true }, `航機位置：${aggregator} 備援 ↗`],
  [{ sources: [live(aggregator), live('A')], fallback_active: true }, `航機位置：${aggregator}＋A ↗`],
  [undefined, '航機位置：暫無有效來源 ↗'],
])('the source line of %o', (feed, line) => {
  expect(positionSourceLine(feed)).toBe(line);
});
